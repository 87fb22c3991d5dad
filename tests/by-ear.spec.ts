/** A day by keyboard alone. What is on screen is known only from what a screen reader is told. */

import { asRecord, asText } from '@/util/read'
import { caller } from './support/call'
import { picture } from './support/files'
import { type Device, expect, test } from './support/journey'
import { level, recordOutput } from './support/output-recorder'
import { voiceFile } from './support/voice-frames'

/**
 * `readerOf` appends just these states, in this order. `focused` is read from the same list but
 * never spoken, since it would end each string that `focused()` returns.
 */
const STATES = ['disabled', 'pressed']
/**
 * Bounds `walk`: if the target is never reached, the presses stop after 40 and the assertion
 * fails, instead of going round the page for ever.
 */
const MOST_STOPS = 40

interface Heard {
  role: string
  name: string
  description: string
  states: string[]
}

test('a question is answered, a call held, a voice message heard and a line deleted', async ({ device, cloud }) => {
  cloud.say('assistant', { r: 'me', text: 'The door code is 4711' })
  const desktop = await caller(device, { size: 'desktop' })
  cloud.say('assistant', { kind: 'voice', text: 'Good morning.', urls: [voiceFile(cloud, level(0.2, 300))] })
  const { keyboard } = desktop.page
  const ear = await recordOutput(desktop)
  const { focused, told, walk } = await readerOf(desktop)

  // Not awaited here, because the promise settles only once the dialog is answered further down.
  // Awaiting it now would block the very key presses that answer it.
  const answered = cloud.ask('Run `rm -rf ~/old` on Studio?')
  await expect.poll(() => told('alertdialog')).toMatch(/^alertdialog, Needs you, Run `rm -rf .* Tap \[Deny\]/)
  await expect.poll(() => told('button', 'Deny')).toBe('button, Deny')
  // `walk` presses before it looks, so this moves on even if Deny already has the focus and comes
  // round to it again. That pins down the starting point for the single Tab to Allow.
  await walk('Shift+Tab', 'button, Deny')
  await keyboard.press('Tab')
  await expect.poll(focused).toBe('button, Allow')
  await keyboard.press('Enter')
  expect(await answered).toBe(true)
  // An empty string means that no such node is left in the tree, so this waits for the dialog to
  // be gone.
  await expect.poll(() => told('alertdialog')).toBe('')

  await walk('Tab', 'button, Back to conversations')
  await keyboard.press('Enter')
  await expect.poll(focused).toMatch(/^button, Cloud Assistant/)
  await keyboard.press('Enter')
  await expect.poll(focused).toBe('button, Start call')
  await keyboard.press('Enter')
  await expect.poll(focused).toBe('button, ● End call (in call)')
  await keyboard.press('Enter')
  await expect.poll(focused).toBe('button, Start call')
  await expect.poll(desktop.mic.open).toBe(0)

  await walk('Shift+Tab', 'button, Play voice message, New reply')
  await keyboard.press('Enter')
  // Each entry is a level and a length in milliseconds, so one entry of 0.2 and 300 means that the
  // message made above sounded once and whole.
  await expect.poll(ear.heard).toEqual([[0.2, 300]])
  await expect.poll(focused).toBe('button, Play voice message, 1 second')

  await walk('ArrowUp', 'group, Me The door code is 4711, Message actions')
  await keyboard.press('Enter')
  await expect.poll(focused).toBe('menuitem, Copy')
  await walk('ArrowRight', 'menuitem, Delete')
  await keyboard.press('Enter')
  // Leaves out the first letter so that both "Delete" and "delete" match.
  await expect.poll(() => told('alertdialog')).toContain('elete')
  await walk('Tab', 'button, Delete')
  await keyboard.press('Enter')
  await expect.poll(() => told('group', '4711')).toBe('')
  // `focused()` passes over the page itself. An empty answer would mean that the focus was lost
  // together with the deleted line.
  expect(await focused()).not.toBe('')
})

test("a screen reader's click, which has no length, begins to talk in a call, and the next one sends", async ({
  device,
  cloud,
}) => {
  const phone = await caller(device)
  const bar = phone.page.locator('#pttbar')
  await phone.startCall()
  await phone.page.click('#pickuptoggle')
  // A dispatched click comes without pointerdown or pointerup, so nothing is held. The bar
  // therefore has to work as a switch: this click begins and the one after the speech sends.
  await bar.dispatchEvent('click')
  await expect.poll(() => bar.getAttribute('aria-label')).toMatch(/^Release to send/)
  await phone.mic.speak()
  await bar.dispatchEvent('click')
  await cloud.until('stt')
  await expect.poll(() => bar.getAttribute('aria-label')).toBe('Hold to talk')
  await expect.poll(phone.mic.open).toBe(0)
})

test('a picture is told by its name, and so is what comes without having been asked for', async ({ device, cloud }) => {
  const desktop = await device({ size: 'desktop' })
  await desktop.open('assistant')
  // Always started before the action in the same `Promise.all`, so that an announcement that is
  // soon taken away again is still caught. It waits for `attached` because such text need not be
  // visible.
  const told = (words: string) =>
    desktop.page.locator('#announcer > *', { hasText: words }).waitFor({ state: 'attached' })
  cloud.script((turn) => turn.sendFile(picture('flower.png')))
  await Promise.all([told('flower.png'), desktop.say('What does it look like?')])
  await Promise.all([told('garden.png'), cloud.show('assistant', picture('garden.png'))])
  await Promise.all([told('Atlas is done'), cloud.say('assistant', { text: 'Atlas is done', proactive: true })])
})

test('a new view, a first chat and what a search has found are told', async ({ device, cloud }) => {
  const { page } = await device({ size: 'desktop', account: null })
  await page.press('#authForgot', 'Enter')
  await page.locator('h2:focus', { hasText: 'Reset password' }).waitFor()
  await page.press('#authResetBack', 'Enter')
  await page.press('#authToggle', 'Enter')
  await page.fill('#authEmail', 'new@uvra.test')
  await page.fill('#authPw', 'correct horse')
  await page.press('#authPw', 'Enter')
  await page.locator('#authCode:focus').waitFor()
  // The newest mail holds the code. It is read after the code field has received the focus, when
  // the form has already been sent.
  await page.fill('#authCode', cloud.mail.at(-1)?.code ?? '')
  await page.press('#authCode', 'Enter')
  await page.locator('#backtolist:focus').waitFor()

  const desktop = await device({ size: 'desktop' })
  // Both messages contain the word searched for below, which gives the expected count of 2.
  for (const key of ['brass', 'iron']) cloud.say('assistant', `The ${key} key.`)
  await desktop.open('assistant')
  await desktop.page.press('#histsearch', 'Enter')
  await desktop.page.getByRole('searchbox').fill('key')
  await desktop.page.locator('#announcer > *', { hasText: 'Results: 2' }).waitFor({ state: 'attached' })
})

test('the keyboard keeps its place when its key waits for an answer, and when it goes', async ({ device, cloud }) => {
  const stranger = (await device({ size: 'desktop', account: null })).page
  await stranger.fill('#authEmail', cloud.me.email)
  await stranger.fill('#authPw', 'wrong')
  await stranger.press('#authSubmit', 'Enter')
  await stranger.getByText('Incorrect email or password').waitFor()
  await stranger.locator('#authSubmit:focus').waitFor()

  const desktop = await device({ size: 'desktop' })
  await desktop.open('assistant')
  await desktop.say('work')
  // With `disabled: false` the locator matches only once the button can be used, so Enter is not
  // spent on one that is still disabled.
  const stop = desktop.page.getByRole('button', { name: 'Stop it', disabled: false })
  await stop.press('Enter')
  await desktop.bubble('Nova has stopped.').waitFor()
  // The button that had the focus may go when the work stops. The focus then has to be on
  // something inside the log.
  await desktop.page.locator('#log :focus').waitFor()

  for (let n = 1; n <= 50; n++) cloud.say('assistant', `Line ${n}.`)
  await desktop.bubble('Line 50.').waitFor()
  // Wheel events go to whatever lies under the pointer, so it is first moved over the log. Fifty
  // lines give enough to scroll for the jump button to show.
  await desktop.page.mouse.move(600, 400)
  await desktop.page.mouse.wheel(0, -2000)
  await desktop.page.locator('#jumpbtm.show').press('Enter')
  await desktop.page.locator('.bubble:focus', { hasText: 'Line 50.' }).waitFor()
})

/** Reads the browser's own accessibility tree, which is all that a screen reader has. */
async function readerOf({ page }: Device) {
  // The accessibility tree comes over the DevTools protocol, so this helper needs a Chromium
  // browser.
  const tools = await page.context().newCDPSession(page)

  // Fetches the whole tree anew at each call, which lets `expect.poll` see changes. The last match
  // in tree order wins, and no match gives an empty string.
  async function find(test: (heard: Heard) => boolean): Promise<string> {
    const { nodes } = await tools.send('Accessibility.getFullAXTree')
    const heard = nodes
      .filter(({ ignored }) => !ignored)
      .map(({ role, name, description, properties = [] }) => ({
        role: textOf(role),
        name: textOf(name),
        description: textOf(description),
        states: properties.filter(({ value }) => String(value.value) === 'true').map((on): string => on.name),
      }))
    // The page itself has the focus, too.
    const found = heard.findLast((one) => one.role !== 'RootWebArea' && test(one))
    if (!found) return ''
    const { role, name, description, states } = found
    // Empty parts drop out together with their comma: a Deny button without description or state
    // becomes "button, Deny", and a pressed one "button, Deny, pressed".
    return [role, name, description, ...STATES.filter((state) => states.includes(state))].filter(Boolean).join(', ')
  }

  const focused = () => find(({ states }) => states.includes('focused'))
  return {
    /** What has the focus: its role, name, description and states. */
    focused,
    told: (role: string, words = '') => find((heard) => heard.role === role && heard.name.includes(words)),
    // Collects each stop, so that a failed walk prints the whole path it took and not just that
    // the target was missed.
    async walk(key: string, to: string): Promise<void> {
      const passed: string[] = []
      while (passed.at(-1) !== to && passed.length < MOST_STOPS) {
        await page.keyboard.press(key)
        passed.push(await focused())
      }
      expect(passed).toContain(to)
    },
  }
}

/**
 * The protocol wraps each text in an object with a `value`. Trimming turns blank text into an
 * empty string, which `find` then leaves out.
 */
function textOf(field: unknown): string {
  return asText(asRecord(field).value).trim()
}
