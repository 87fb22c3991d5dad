/** A thread that is busy, and the lines that wait behind its turn. */

import type { Cloud, Device } from './journey'

export const TURN_MS = 60_000
/** A turn, and the breath that the service takes before the next. */
export const NEXT_TURN_MS = TURN_MS + 1000

export const fateOf = (device: Device, line: string) => device.bubble(line).locator('.mf-say, .qmark').allTextContents()
export const press = (device: Device, line: string, name: string) =>
  device.bubble(line).getByRole('button', { name }).click()

/** "wait" keeps its thread busy until the test lets time pass; every other line is answered at once. */
export function echo(cloud: Cloud): void {
  cloud.script(async (turn) => {
    if (turn.text !== 'wait') return turn.say(`re: ${turn.text}`)
    turn.say('Working.', { interim: 1 })
    await turn.pause(TURN_MS)
    turn.say(['Done.', ...(await turn.linesMeanwhile())].join(' + '))
  })
}

export async function busyThread(cloud: Cloud, device: Device, thread = 'assistant'): Promise<void> {
  echo(cloud)
  await device.open(thread)
  await device.say('wait')
  await device.bubble('Working.').waitFor()
}

export async function queue(device: Device, line: string): Promise<void> {
  await device.say(line)
  await device.bubble(line).locator('.msgfate.queued').waitFor()
}

export async function clearConversation({ page }: Device): Promise<void> {
  await page.locator('#newsession').click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'New topic' }).click()
}
