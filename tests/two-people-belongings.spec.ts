/** Two people, one device: everything that the first can leave beyond her words, all at once, and none of it stays. */

import { PERSON_KEYS } from '@/net/storage-keys'
import { furnishLists } from '../cloud/demo/lists'
import { databasesOf, signIn, tracesOf } from './support/account'
import { chip, endSession, file, pick, picture, watchAddresses } from './support/files'
import { type Cloud, type Device, expect, test } from './support/journey'
import { plugMicrophone } from './support/microphone'
import { level } from './support/output-recorder'
import { spokenReply } from './support/voice-frames'

/**
 * Whatever holds one of these strings after the session has ended counts as a leftover. The blank
 * in 'secret ' matters: it matches 'secret report' and 'secret notes.txt' but not 'secret.ts',
 * which therefore has an entry of its own. New test data needs one of these strings in it, or the
 * search passes it by.
 */
const SECRETS = ['secret ', 'secret.ts', '/voice/', '/uploads/', '/relay-files/', 'blob:', 'Web site', 'home-server']
/**
 * Picks out the cached addresses that may not stay. The name must stand between two slashes:
 * /uploads/a.png matches, /menu.js does not.
 */
const MEDIA = /\/(voice|uploads|relay-files|me|auth)\//

/** Each key, and what it opens. They are pressed through whatever is open already. */
const AT_HOME = [
  ['#cosmos-projects', '#projects:has-text("Web site")'],
  ['#cosmos-settings', '#setpg'],
  ['#mycompEntry', '#mycomp'],
  ['#metab-apis', '#myapis:has-text("home-server")'],
  ['#metab-feedback', '#feedback'],
] as const
/**
 * Bob later gets slice(3, 5) of this list, which is #chat-head-settings and #histsearch, so a pair
 * put in before them shifts what is opened for him. The first and the last pair name texts that
 * receive() brings, and would wait in vain without it.
 */
const IN_THE_CHAT = [
  ['#helperstrip:not([hidden])', '#hsheet:has-text("secret task")'],
  ['.wk-dl', '#wkdiff'],
  ['#ringbtn', '#usheet'],
  ['#chat-head-settings', '#agentset'],
  ['#histsearch', '.hsearch'],
  ['#log img[alt="secret shown.png"]', '#viewer'],
] as const

async function openAll({ page }: Device, doors: readonly (readonly [key: string, room: string])[]): Promise<void> {
  for (const [key, room] of doors) {
    // A dispatched event reaches the element even when an open sheet covers it, where a real click
    // would wait for it to be uncovered. For the same reason the room needs to be attached, not
    // visible.
    await page.locator(key).dispatchEvent('click')
    await page.locator(room).waitFor({ state: 'attached' })
  }
}

function cached({ page }: Device): Promise<string[]> {
  return page.evaluate(async () => {
    const shelves = await Promise.all((await caches.keys()).map(async (name) => (await caches.open(name)).keys()))
    return shelves.flat().map(({ url }) => url)
  })
}

/** What came to her from the service. */
async function receive(cloud: Cloud, phone: Device): Promise<void> {
  const brain = 'agent:atlas'
  cloud.say(brain, { text: 'secret report', work: { steps: [{ t: 'Edit', a: 'secret.ts', u: 'u1' }] } })
  cloud.show(brain, picture('secret shown.png'))
  cloud.show(brain, file('secret notes.txt', 'text/plain'))
  cloud.say('agent:nova', 'secret unseen')
  cloud.background({ agentId: 'atlas', kind: 'cmd', name: 'secret task' })
  cloud.faults.send({ type: 'agent_message', messageId: 'm', from: 'Atlas', to: 'Nova', subject: 'secret mail' })
  const reply = spokenReply(cloud, 1, { brain })
  reply.say('secret aloud', level(0.2, 200))
  reply.end('secret aloud')
  // Both stores are awaited before the session ends. Otherwise the search at the end could find
  // nothing simply because nothing had been written yet.
  await expect.poll(() => phone.stored('tamsel_vmeta')).toContain('/voice/')
  await expect.poll(() => phone.stored('tamsel_feed')).toContain('secret mail')
}

/** What has not left her device: a sent file and a recording without an answer, and a file in the tray. */
async function leaveUnsent(cloud: Cloud, phone: Device): Promise<void> {
  // The hold has to stand before the file is picked. It covers the file and the recording alike,
  // so both still lack their answer when the session ends.
  cloud.faults.hold(['user_file', 'audio_start', 'bytes', 'audio_end'], undefined, cloud.me)
  await pick(phone, picture('secret sent.png'))
  await phone.say('secret caption')
  await expect.poll(() => phone.stored('ew_outbox_v1')).toContain('secret caption')
  await phone.call('voice', 'record', 1)
  await expect.poll(() => databasesOf(phone)).toHaveLength(1)
  await pick(phone, picture('secret picked.png'))
  await phone.page.locator('.attachcell').waitFor()
}

test('no store, cache, recording or sheet outlasts its person', async ({ cloud, device, expectedErrors }) => {
  // On a slow machine the recording has the time to turn red.
  expectedErrors.push(/voice_send_no_ack/)
  cloud.freeze()
  furnishLists(cloud.me)
  const phone = await device({ worker: true })
  const { page } = phone
  await page.emulateMedia({ reducedMotion: 'reduce' })
  await page.waitForFunction(() => navigator.serviceWorker.controller)
  const [mic, addresses] = [await plugMicrophone(phone), await watchAddresses(page)]
  // Without a graphics card, nine blurred masks over each other would bring the page to a halt.
  await page.addStyleTag({ content: '* { backdrop-filter: none !important }' })
  await phone.open('agent:atlas')
  await receive(cloud, phone)
  await leaveUnsent(cloud, phone)

  await phone.composer.focus()
  // Space is held from here until after the session has ended. The microphone count has to fall
  // from 1 to 0 without the key being released.
  await page.keyboard.down('Space')
  await expect.poll(mic.open).toBe(1)
  await chip(phone, 'secret notes.txt').dispatchEvent('click')
  await page.locator('#filepreview.on').waitFor()
  await openAll(phone, [...IN_THE_CHAT, ...AT_HOME])
  await page.locator('#feedback textarea').fill('secret complaint', { force: true })
  void cloud.ask('secret question')
  await page.locator('#askhuman', { hasText: 'secret question' }).waitFor({ state: 'attached' })
  expect([await page.locator('.cdpick').count(), await mic.open()]).toEqual([9, 1])

  await endSession(cloud, phone)
  await expect.poll(() => Promise.all([mic.open(), databasesOf(phone)])).toEqual([0, []])
  expect(await page.locator('.cdpick, #viewer, #filepreview.on, #askhuman:visible').count()).toBe(0)
  expect(await tracesOf(phone, SECRETS)).toEqual([])
  expect((await cached(phone)).filter((url) => MEDIA.test(url))).toEqual([])
  const left = await Promise.all(PERSON_KEYS.map(([key]) => phone.stored(key)))
  // An absent key, an empty value and '{}' count as nothing left, so a store that writes itself
  // back without content passes: null and '{}' drop out, '{"a":1}' would stay and fail the test.
  expect(left.filter((value) => value && value !== '{}')).toEqual([])
  expect(await addresses()).toBe(0)

  // What the blocks keep in memory shows when the next person opens the same rooms.
  const bob = cloud.account()
  await page.keyboard.up('Space')
  await page.locator('.acct-row:visible').getByText('Forget').click()
  await signIn(phone, bob.email)
  await phone.row('agent:atlas').dispatchEvent('click')
  await openAll(phone, IN_THE_CHAT.slice(3, 5))
  // Bob's rooms need not hold Ann's things, so the text condition is cut off:
  // '#projects:has-text("Web site")' becomes '#projects'. With it the wait would demand the very
  // words that must be gone.
  await openAll(
    phone,
    AT_HOME.map(([key, room]) => [key, room.replace(/:has-text.*/, '')] as const),
  )
  expect(await tracesOf(phone, SECRETS)).toEqual([])
  const sentForBob = cloud.journal.of('up').flatMap(({ uid, frame }) => (uid === bob.uid ? String(frame.type) : []))
  expect(sentForBob.filter((type) => /user_file|audio|bytes|decision/.test(type))).toEqual([])
})
