/** One tap is one tap: under real fingers, the second half of a double tap does nothing. */

import type { Page } from 'playwright-core'
import { openSettings } from './support/account'
import { caller } from './support/call'
import { handOn } from './support/hand'
import { expect, test } from './support/journey'
import { echo } from './support/queue'

/** From the end of the first half to the beginning of the second. */
const QUICK_MS = 240

/**
 * Reads the state of each switch in the document, on view or not, in document order. Two readings
 * are equal only if no switch between them was added, removed or flipped, which is how a stray tap
 * gives itself away.
 */
const switches = (page: Page) =>
  page.locator('[role="switch"]').evaluateAll((all) => all.map(({ ariaChecked }) => ariaChecked))

test('many quick taps on the call key start one call, and a double tap ends it', async ({ device }) => {
  const phone = await caller(device)
  const hand = await handOn(phone.page)
  // Five gaps make six taps. If they all counted, they would start and end calls by turns.
  await hand.tap(phone.button, ...Array(5).fill(QUICK_MS))
  await phone.page.locator('#talkbar.live').waitFor()
  await hand.tap(phone.button, QUICK_MS)
  await phone.expectIdle()
  // The count covers the whole test, so a second half that started a new call after the hang-up
  // would show here as a second request for the microphone.
  expect(await phone.mic.asked()).toHaveLength(1)
})

test('whoever hammers on the key to hang up has hung up, and calls nobody', async ({ device }) => {
  const phone = await caller(device)
  const hand = await handOn(phone.page)
  // The call is already running when the taps begin, so the first tap ends it and the others land
  // on a key that could start the next call.
  await phone.startCall()
  await hand.tap(phone.button, ...Array(5).fill(QUICK_MS))
  await phone.expectIdle()
  expect(await phone.mic.asked()).toHaveLength(1)
})

test('a double tap on "Send" does not stop the answer, a tap after it does', async ({ cloud, phone }) => {
  echo(cloud)
  const hand = await handOn(phone.page)
  await phone.open('assistant')
  await phone.composer.fill('wait')
  // The same element sends and stops, so the second half of a double tap lands on the key that
  // stops.
  const key = phone.page.locator('#send')
  await hand.tap(key, QUICK_MS)
  await phone.bubble('Working.').waitFor()
  await hand.tap(key)
  await cloud.until('reply_end')
  // Exactly one: the second half must not have sent a frame, and the single tap afterwards must
  // have.
  expect(cloud.journal.frames('barge_in')).toHaveLength(1)
})

test('whoever hammers on "Send" also stops the answer', async ({ cloud, phone }) => {
  echo(cloud)
  const hand = await handOn(phone.page)
  await phone.open('assistant')
  await phone.composer.fill('wait')
  // Ten taps: the run as a whole has to get through as one stop, and the taps after it must not
  // send a second.
  await hand.tap(phone.page.locator('#send'), ...Array(9).fill(QUICK_MS))
  await cloud.until('reply_end')
  expect(cloud.journal.frames('barge_in')).toHaveLength(1)
})

test('hammering on "New topic" asks, and does not answer', async ({ phone }) => {
  const hand = await handOn(phone.page)
  await phone.open('assistant')
  await phone.say('hello')
  await phone.bubble('hello').waitFor()
  // The later taps come when the question may already be up; one that reached its buttons would
  // answer it, and the wait below would find no dialog.
  await hand.tap(phone.page.locator('#newsession'), ...Array(4).fill(QUICK_MS))
  await phone.page.getByRole('alertdialog').waitFor()
})

test('many quick taps on "Forget this provider\'s key" delete nothing, another does', async ({ cloud, phone }) => {
  const { page } = phone
  Object.assign(cloud.me.keyMasks, { claude: '…good' })
  cloud.me.byoKey = { set: true, provider: 'claude', model: 'claude-opus-4-5', saved: ['claude'] }
  // The stored key was put into the cloud's data behind the page's back, so the page has to load
  // again before the settings can show it.
  await phone.reload()
  await phone.connected()
  await openSettings(phone)
  await page.click('#setpg-quota')
  await page.click('#brainbyo')
  const hand = await handOn(page)
  const key = page.locator('#brainforget')
  await hand.tap(key, ...Array(5).fill(QUICK_MS))
  // Both facts in one comparison: the key has got as far as asking, and no frame has left.
  expect([await key.textContent(), cloud.journal.frames('byo_key')]).toEqual(['Tap again to really delete it', []])
  await hand.tap(key)
  await cloud.until('byo_key')
})

test('a double tap on a choice makes it, and does nothing to what lay behind the menu', async ({ phone }) => {
  const { page } = phone
  const hand = await handOn(page)
  await openSettings(phone)
  const before = await switches(page)
  // Two languages in turn, so that each round changes the value and its poll can't pass on what
  // the round before left there.
  for (const name of ['한국어', 'English']) {
    await page.locator('#langDisplay .slot').click()
    await hand.tap(page.locator('.langopt', { hasText: name }), QUICK_MS)
    await expect.poll(() => page.locator('#langDisplay .setpg-val').textContent()).toBe(name)
  }
  expect(await switches(page)).toEqual(before)

  await page.click('#metab-back-chat')
  await phone.open('agent:atlas')
  await page.click('#chat-head-settings')
  await page.locator('#setmodelbtn').click()
  // Taken anew, since the settings of an agent are another screen than the one compared above.
  const spoken = await switches(page)
  await hand.tap(page.locator('.mdlrow', { hasText: 'Sonnet 4.5' }), QUICK_MS)
  await expect.poll(() => page.locator('#setmodelbtn').textContent()).toContain('Sonnet 4.5')
  expect(await switches(page)).toEqual(spoken)
})

test('a key that is held down presses once', async ({ phone }) => {
  const { page } = phone
  await openSettings(phone)
  const row = page.locator('#langDisplay .slot')
  await row.focus()
  // A second down without an up between them is what Playwright sends as an auto-repeat. The two
  // words only name the rounds.
  for (const _ of ['press', 'repeat']) await page.keyboard.down('Enter')
  await page.keyboard.up('Enter')
  // A repeat that counted as another press would have closed the menu again.
  expect(await row.getAttribute('aria-expanded')).toBe('true')
})
