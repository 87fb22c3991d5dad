/** The `test` of journeys about sound: a phone in the assistant's chat, with an ear at its loudspeaker. */

import type { Locator } from 'playwright-core'
import { asRecord, parseJson } from '@/util/read'
import { test as base, type Device } from './journey'
import { type Ear, recordOutput } from './output-recorder'

export const test = base.extend<{ ear: Ear }>({
  async ear({ phone }, use) {
    const ear = await recordOutput(phone)
    await phone.open('assistant')
    await use(ear)
  },
})

/** The bar of the voice message with these words. */
export function bar(device: Device, words: string): Locator {
  return device.bubble(words).locator('.voice')
}

/** Each bar on screen as its state and its length: "unheard 2″". */
export function bars({ page }: Device): Promise<string[]> {
  return page
    .locator('#log .voice')
    .evaluateAll((all) => all.map((el) => `${el.className.replace('voice', '')} ${el.textContent}`.trim()))
}

/** What the device remembers of the message that begins with this file. */
export async function remembered(device: Device, path = ''): Promise<unknown> {
  return asRecord(parseJson(await device.stored('tamsel_vmeta')))[path]
}

/** From now on, collects what the toast and the error line say: both pass by themselves. */
export async function watchNotices({ page }: Device): Promise<() => Promise<string[]>> {
  const said = await page.evaluateHandle(() => {
    const texts: string[] = []
    const watch = new MutationObserver((changes) => {
      for (const { addedNodes } of changes) for (const node of addedNodes) texts.push(node.textContent ?? '')
    })
    for (const el of document.querySelectorAll('#toast, #status-error')) watch.observe(el, { childList: true })
    return texts
  })
  return () => said.jsonValue()
}
