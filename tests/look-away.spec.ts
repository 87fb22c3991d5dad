/** People glance at an agent, lock the phone, answer from the desktop, and come back: the screen tells the truth. */

import { sentencesOf } from '../cloud/voice-out'
import { proposeStopAll } from '../cloud/work/stop-all'
import { type Cloud, type Device, expect, test } from './support/journey'

/**
 * comeBack is told the thread because some departures leave it and have to open it again; those
 * that stay in it ignore the argument.
 */
interface Departure {
  leave(phone: Device): Promise<unknown>
  comeBack(phone: Device, thread: string): Promise<unknown>
}

/**
 * Order matters: the second test takes the first four rows, in which the page's script lives on,
 * and leaves out the reload.
 */
const DEPARTURES: [where: string, Departure][] = [
  ['the list', { leave: toList, comeBack: toThread }],
  ['another thread', { leave: (phone) => toList(phone).then(() => toThread(phone, 'agent:juno')), comeBack: toThread }],
  ['another app', { leave: (phone) => setVisible(phone, false), comeBack: (phone) => setVisible(phone, true) }],
  ['a tunnel', { leave: (phone) => phone.setOffline(true), comeBack: leaveTunnel }],
  ['a reload', { leave: (phone) => phone.reload(), comeBack: toThread }],
]

/** What stands at the end of the thread, and what is asked above it. */
const inSight = async (device: Device) => [
  ...(await device.bubbles()),
  ...(await device.page.locator('.als-p, .awl-tx, .ah-line').allTextContents()),
]

/**
 * The devices are polled one after the other, which works because the cloud is frozen and nothing
 * moves on between them.
 */
async function bothShow(devices: Device[], expected: string[]): Promise<void> {
  for (const device of devices) await expect.poll(() => inSight(device)).toEqual(expected)
}

test.for(DEPARTURES)(
  'after %s an agent’s work reads as if one had never left',
  async ([, away], { cloud, phone, desktop }) => {
    const both = [phone, desktop]
    // Narrated at 100 ms a word, the nine words of the first take 900 ms and the six of the second
    // 600. After 300 ms three words stand there, after 500 five, after 700 seven. At 1300 ms the
    // first is whole and the second has four words.
    const [plan, next] = ['First I read the old form and its tests.', 'Then I write the new one.']
    cloud.freeze()
    for (const device of both) await watch(cloud, device, 'agent:atlas')
    cloud.chore('agent:atlas', 'Form', async (turn) => {
      turn.use({ name: 'Bash', label: 'Running ls', input: { cmd: 'ls' } })
      for (const text of [plan, next]) {
        await turn.narrate(text, text.split(' ').length * 100)
        turn.say(text, { interim: 1 })
      }
      // The second sentence ends at 1500 ms and the turn at 2500, so the last look, at 1800, must
      // still find it thinking.
      await turn.pause(1000)
    })
    // The promise stays open until somebody answers; it is awaited only after the desktop has
    // allowed it.
    const allowed = cloud.ask('May I?')
    await cloud.skip(300)
    await bothShow(both, ['First I read', 'Running a command', 'May I?'])

    await away.leave(phone)
    await cloud.skip(200)
    await away.comeBack(phone, 'agent:atlas')
    await bothShow(both, ['First I read the old', 'Running a command', 'May I?'])
    await cloud.skip(200)
    await bothShow(both, ['First I read the old form and', 'Running a command', 'May I?'])

    await away.leave(phone)
    // Answered while the phone is away: on its return the question must be gone there too, and no
    // toast may speak of it.
    await desktop.page.getByRole('button', { name: 'Allow' }).click()
    expect(await allowed).toBe(true)
    await cloud.skip(500)
    await away.comeBack(phone, 'agent:atlas')
    await cloud.skip(100)
    await bothShow(both, [plan, 'Then I write the', 'Thinking…'])
    await cloud.skip(500)
    await bothShow(both, [plan, next, 'Thinking…'])
    expect(await phone.toast()).toBe('')
  },
)

test.for(DEPARTURES.slice(0, 4))(
  'after %s the assistant’s thread is whole',
  async ([, away], { cloud, phone, desktop }) => {
    const both = [phone, desktop]
    const spoken = 'One thing first. Then another. And that is all.'
    cloud.background({ agentId: 'juno', kind: 'team', name: 'Figures' })
    cloud.freeze()
    for (const device of both) await watch(cloud, device, 'assistant')
    cloud.script((turn) => turn.speak({ sentences: sentencesOf(spoken) }))
    await phone.say('Speak')
    // The phone may leave only once the reply has begun, otherwise it would miss nothing of it.
    await cloud.until('reply_start')
    await cloud.skip(100)
    proposeStopAll(cloud.me)
    await desktop.page.getByRole('heading', { name: 'Stop 1 tasks?' }).waitFor()

    await away.leave(phone)
    // Ten seconds go by while the phone is away, so the end of the speech has to be made up on its
    // return.
    await cloud.skip(10_000)
    await away.comeBack(phone, 'assistant')
    for (const device of both) {
      await device.bubble('And that is all.').waitFor()
      await device.page.getByRole('heading', { name: 'Stop 1 tasks?' }).waitFor()
    }

    await away.leave(phone)
    await desktop.page.getByRole('button', { name: 'Confirm stop' }).click()
    await desktop.page.getByText('Stopped 1 tasks').waitFor()
    await away.comeBack(phone, 'assistant')
    await phone.page.getByText('Stopped 1 tasks').waitFor()
    cloud.say('assistant', 'What else?')
    await phone.bubble('What else?').waitFor()
    // Reversed, the first two entries are the bottom of the thread: the new message, and right
    // above it the card. This proves that the card kept its place and did not move to the end.
    const [last, card] = await phone.page
      .locator('#log > :is(.bubble, .stop-all-card)')
      .allTextContents()
      .then((texts) => texts.reverse())
    expect(last).toContain('What else?')
    expect(card).toContain('Stopped 1 tasks')
  },
)

/**
 * The cloud has to know which thread a device is looking at before anything happens in it, hence
 * the wait for the presence frame.
 */
async function watch(cloud: Cloud, device: Device, thread: string): Promise<void> {
  await device.open(thread)
  await cloud.until('client_presence', ({ view }) => view === thread)
}

/** Also from under a question that covers the keys. */
async function toList({ page }: Device): Promise<void> {
  // A dispatched event skips Playwright's check that the button can be hit, which would wait in
  // vain while something covers it.
  await page.locator('#backtolist').dispatchEvent('click')
}

async function toThread(phone: Device, thread: string): Promise<void> {
  await phone.connected()
  await phone.row(thread).dispatchEvent('click')
}

async function leaveTunnel(phone: Device): Promise<void> {
  await phone.setOffline(false)
  await phone.connected()
}

/**
 * The page is never really hidden; the two properties are overridden and the event is sent by
 * hand. They must stay configurable, because coming back defines them a second time, which would
 * throw otherwise.
 */
function setVisible({ page }: Device, visible: boolean): Promise<void> {
  return page.evaluate((visible) => {
    Object.defineProperty(document, 'hidden', { value: !visible, configurable: true })
    Object.defineProperty(document, 'visibilityState', { value: visible ? 'visible' : 'hidden', configurable: true })
    document.dispatchEvent(new Event('visibilitychange'))
  }, visible)
}
