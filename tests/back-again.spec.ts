/** A tab comes back to where it was, and what is written there goes to whom the page says. */

import { type Device, expect, hold, test, textOf } from './support/journey'
import { busyThread } from './support/queue'

const ATLAS = 'agent:atlas'
/**
 * Matches the app bundle by its path, whatever stands between "app-" and the final ".js", so
 * holding it back leaves the page's other scripts alone.
 */
const APP_SCRIPT = /\/assets\/app-.*\.js$/

/**
 * Reads the attribute once without retrying, so the screen must have settled before this is
 * called.
 */
const screenOf = ({ page }: Device) => page.getAttribute('body', 'data-screen')
const recipient = ({ composer }: Device) => composer.getAttribute('aria-label')

test('every tab is led back to its own chat, with the half-written line', async ({ phone, cloud }) => {
  // The address names agent:nova, but Atlas is opened straight after. The reload below expects
  // Atlas, so the chat that was last open has to win over the one the tab started with.
  await phone.visit('/?b=agent%3Anova')
  await phone.open(ATLAS)
  await phone.composer.fill('Half a thou')
  const other = await phone.newTab()
  await other.open('agent:juno')
  const third = await phone.newTab()
  await third.open('assistant')

  // Who is there is known from the last time.
  const release = cloud.faults.hold('dashboard')
  // The dashboard stays held through the whole loop, so these names have to appear without a fresh
  // one.
  for (const [tab, name, words] of [
    [phone, 'Atlas · site', 'Half a thou'],
    [other, 'Juno · books', ''],
    [third, 'Cloud Assistant', ''],
  ] as const) {
    await tab.reload()
    await tab.connected()
    await textOf(tab, '#brainname').toBe(name)
    expect([await screenOf(tab), await tab.composer.inputValue()]).toEqual(['chat', words])
  }

  release()
  await phone.backToList()
  await phone.reload()
  await phone.connected()
  // The list stays the screen after the reload, yet the field below it still belongs to Atlas and
  // keeps the draft.
  expect([await screenOf(phone), await recipient(phone), await phone.composer.inputValue()]).toEqual([
    'list',
    'Message Atlas · site',
    'Half a thou',
  ])
})

test('what is written right after a reload goes to the chat that was open, and the field says so', async ({
  phone,
  cloud,
}) => {
  await phone.open(ATLAS)
  const held = hold()
  await phone.page.route(APP_SCRIPT, (route) => held.over.then(() => route.continue()))
  // The default wait is for the load event, which the held script would delay until the test timed
  // out. "commit" returns as soon as the new document begins.
  await phone.page.reload({ waitUntil: 'commit' })
  await phone.page.locator('#vtoggle').click()
  expect(await phone.composer.getAttribute('placeholder')).toBe('Message Atlas · site')
  await phone.say('Run the tests again')
  held.end()
  // The line was sent while the bundle was still held, so it has to survive until the app starts
  // and then go to Atlas, with nothing landing in the assistant's thread.
  await expect.poll(() => cloud.texts(ATLAS)).toContain('Run the tests again')
  await textOf(phone, '#brainname').toBe('Atlas · site')
  expect(cloud.texts('assistant')).toEqual([])
})

test('words for an agent that has gone stay in the field', async ({ phone, cloud }) => {
  await phone.open('agent:juno')
  await phone.composer.fill('Count the books')
  cloud.change((account) => account.computers.pop())
  await phone.page.locator('#brainname.agentoff').waitFor()
  expect(await phone.page.textContent('#brainname')).toBe('Juno · books')
  await phone.backToList()
  expect(await recipient(phone)).toBe('Message Juno · books')
  // An init script takes effect from the next navigation on, so it has to be registered before the
  // reload.
  await phone.context.addInitScript(answerLate)
  await phone.reload()
  await phone.row(ATLAS).waitFor()
  // The row above can show while the lock query is still being delayed, so the words may come
  // later and are polled for.
  await expect.poll(() => phone.composer.inputValue()).toBe('Count the books')
  expect([await screenOf(phone), await recipient(phone)]).toEqual(['list', 'Message Cloud Assistant'])
})

test('under the list the field names its agent, and no key stops one', async ({ phone, cloud }) => {
  await busyThread(cloud, phone)
  const key = phone.page.locator('#send')
  await expect.poll(() => key.getAttribute('data-mode')).toBe('stop')
  await phone.backToList()
  // The assistant's turn is still running: the key turns to "send" only because the list is
  // showing, and the last line finds "stop" again in the chat.
  await expect.poll(() => key.getAttribute('data-mode')).toBe('send')
  expect(await recipient(phone)).toBe('Message Cloud Assistant')
  await phone.open(ATLAS)
  expect(await recipient(phone)).toBe('Type a message…')
  await phone.open('assistant')
  await expect.poll(() => key.getAttribute('data-mode')).toBe('stop')
})

/** Runs in the page: who is there is known before the last page's words are. */
function answerLate(): void {
  // Bound because the browser's method fails without its own receiver, and saved first because the
  // replacement below would otherwise call itself. The function runs in the page, so it can use no
  // name from this module.
  const query = navigator.locks.query.bind(navigator.locks)
  navigator.locks.query = () => new Promise((resolve) => setTimeout(() => resolve(query()), 2000))
}
