/** Real service workers and real builds in turn: the start without a line, releases and rollbacks. */

import { cp, readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { Locator } from 'playwright-core'
import { beforeAll, inject } from 'vitest'
import catalogue from '@/i18n/src'
import { SHELLS_ONLY } from '../tools/release'
import { chip, file, pick } from './support/files'
import { type Cloud, type Device, expect, installed, test } from './support/journey'
import {
  buildReleases,
  cacheNames,
  offered,
  running,
  stored,
  untilLater,
  WATCHDOG_MS,
  workerChanges,
} from './support/releases'

/**
 * Filled by `beforeAll`, so it can be called inside a test but not while the tests are being
 * declared.
 */
let built: (name: string) => string

// Vitest runs a function that `beforeAll` returns once the tests of the file are over, so
// returning `remove` is what clears the builds away.
beforeAll(async () => {
  const releases = await buildReleases()
  built = releases.built
  return releases.remove
})

const requests = (cloud: Cloud, path: string) => cloud.journal.of('request').filter((one) => one.path === path)

/** The browser's own switch does not reach every request of a worker, so the service falls silent too. */
async function cutOff(cloud: Cloud, device: Device): Promise<void> {
  // The function that would end the fault is dropped, so the line stays dead to the end of the
  // test. Whatever the test needs has to be on the device before this call.
  cloud.faults.http(/./, { hang: true })
  await device.setOffline(true)
}

test('after one visit the app starts without a line, in Russian, and every room opens', async ({ cloud, device }) => {
  // Both are put into the chat before the phone opens it, so that they belong to the history it
  // stores. The two polls below wait for that history and for the worker's files; cutting the line
  // sooner would make the start a race.
  cloud.show('assistant', file('notes.txt', 'text/plain'))
  cloud.say('assistant', 'See you in the tunnel')
  const phone = await installed(device({ worker: true }))
  const { page } = phone
  await expect.poll(() => phone.stored('tamsel_hist')).toContain('tunnel')
  await expect.poll(() => stored(phone, 'echowell-v1')).toContain('/vendor/vad-weights.bin')
  // Paths that a first visit must not store. Scripts under `/assets/` are let through even if
  // their name matches: `/assets/auth-1.js` would pass, `/terms.html` would be listed and fail the
  // test.
  const leftOut = /\.html$|auth|notices|cosmos-|three|vendor\/pdf|version\.json|sw\.js/
  expect(
    (await stored(phone, 'echowell-v1')).filter((path) => leftOut.test(path) && !/^\/assets\/.*\.js$/.test(path)),
  ).toEqual([])

  // Written before the line is cut and read by the next start, so the Russian texts too must come
  // from what is stored.
  await page.evaluate(() => localStorage.setItem('ew_lang', 'ru'))
  // The browser's own cache must not stand in for the worker's.
  await (await phone.context.newCDPSession(page)).send('Network.clearBrowserCache')
  await cutOff(cloud, phone)
  await phone.visit('/?b=assistant')

  // Opens one room and closes it again. A lower-case Cyrillic letter proves that the room has its
  // content and its language, not just an empty frame. Waiting for it to be hidden keeps it from
  // covering the key that the next call clicks.
  async function opens(key: string | Locator, room: string, button: 'left' | 'right' = 'left') {
    await (typeof key === 'string' ? page.locator(key) : key).click({ button })
    await page.locator(room, { hasText: /[а-я]/ }).waitFor()
    await page.keyboard.press('Escape')
    await page.locator(room).waitFor({ state: 'hidden' })
  }
  await opens('#histsearch', '.cdpsheet')
  await opens(phone.bubble('See you in the tunnel'), '.msgmenu', 'right')
  await opens('#compose-plus', '[data-action="file"]')
  await opens(chip(phone, 'notes.txt'), '#filepreview')
  await opens('#brainnamebtn', '#agentset')
  await phone.backToList()
  await opens('#cosmos-projects', '#projects')
  // Clicked directly and not through `opens`, because the settings have to stay open: the keys
  // that follow lie in them, and each Escape may close just the room above.
  await page.click('#cosmos-settings')
  await opens('#metab-apis', '#myapis')
  await opens('#metab-feedback', '#feedback')
  await opens('#acctDeleteBtn', '.cfmsheet')
  // The terms are not among the stored files, so here the right result is the Russian message
  // about the network.
  await page.click('#setpg-terms')
  await page.locator('#toast', { hasText: catalogue['auth.err.network'].ru }).waitFor({ state: 'attached' })
  await page.click('#acctSwitchAdd')
  await page.locator('#authgate .authview.on', { hasText: /[а-я]/ }).waitFor()

  // Some rooms only the service can lead to. Every script of the build runs, and is there for a second try too.
  const scripts = (await readdir(join(inject('buildDir'), 'dist/assets'))).filter(
    (name) => name.endsWith('.js') && !SHELLS_ONLY.test(`/assets/${name}`),
  )
  // The query makes each address differ from the stored one, as a second try does, and the worker
  // must still find the file. The set has one member only if all answers agree: a single missing
  // header adds `null`, and a page sent in place of a script adds its own type.
  const answers = await page.evaluate(
    (names) =>
      Promise.all(names.map(async (name) => (await fetch(`/assets/${name}?try=1`)).headers.get('content-type'))),
    scripts,
  )
  expect(new Set(answers)).toEqual(new Set(['text/javascript; charset=utf-8']))
  // Passed as a string, so that the browser itself does the import. One that throws rejects and
  // fails the test; the empty `then` keeps the module from being sent back as a result.
  for (const name of scripts) await page.evaluate(`import('/assets/${name}').then(() => {})`)
})

test('a tab that is open during a release keeps its own rooms; once two others have started it offers a reload', async ({
  cloud,
  device,
}) => {
  // Without a dashboard no room is fetched ahead.
  cloud.faults.refuse()
  const first = await device({ worker: true, fakeClock: true, path: null })
  await first.visit()
  await installed(first)
  await expect.poll(() => stored(first, 'echowell-v1')).toContain('/vendor/vad-weights.bin')
  const second = await first.newTab()
  await second.page.locator('[data-blocks]').waitFor({ state: 'attached' })
  // Without this the browser's HTTP cache could supply an old room, and the test would pass even
  // if the worker had lost it.
  const forget = async () => (await first.context.newCDPSession(first.page)).send('Network.clearBrowserCache')

  cloud.faults.release(built('v2'))
  await workerChanges(first)
  await forget()
  // The first time this tab needs the settings. The host already serves v2, so the v1 room has to
  // come from the cache of v1, which must outlive the change of workers.
  await first.page.locator('#cosmos-settings').click()
  expect(await first.page.locator('#setpg-ver').textContent()).toContain('v1')
  await expect.poll(() => stored(first, 'echowell-v2')).toContain('/vendor/vad-weights.bin')
  // The weights are now in the cache of v2 as well, yet the host was asked for them once in all:
  // the second installation took them over from the first.
  expect(requests(cloud, '/vendor/vad-weights.bin')).toHaveLength(1)

  // The last that started is never given up, so the second release has to.
  await first.page.clock.fastForward(WATCHDOG_MS)
  await first.reload()
  // Reads the marker that names the cache of the release that last started well. Releasing v3
  // before it says `echowell-v2` would leave v1 as the one to keep.
  const started = () => first.page.evaluate(async () => (await caches.match('/__ew_started__'))?.text())
  await untilLater(first, async () => (await started()) === 'echowell-v2')
  cloud.faults.release(built('v3'))
  await workerChanges(first)
  await forget()
  // v2 has started and v3 is the newest, so v1 is gone. The second tab still runs v1, and its
  // settings can now be had neither from a cache nor from the host; it has to say so and offer the
  // way to v3.
  expect(await cacheNames(first)).toEqual(['echowell-rollback', 'echowell-v2', 'echowell-v3'])
  await second.page.locator('#cosmos-settings').click()
  await second.page.locator('.setpg-failed').waitFor()
  await second.page.locator('#otabtn').click()
  await expect.poll(() => running(second)).toBe('v3')
})

test('"Switch" deletes nothing without a line, and with one it keeps what waits to be sent, and the draft', async ({
  cloud,
  device,
}) => {
  const phone = await installed(device({ worker: true, fakeClock: true }))
  const { page } = phone
  await phone.open('assistant')
  cloud.faults.release(built('v2'))
  await offered(phone)
  expect(await page.locator('#otabar').innerText()).toContain('A new version is ready · tap to switch')
  // A tap that is meant for a long draft or for the composer's menu never lands on the bar.
  await phone.composer.fill('A long draft\n'.repeat(8))
  // A trial click checks that the point would receive the click, without clicking. The point is
  // the top left corner of the tall field, where a bar lying over it would be in the way.
  await phone.composer.click({ position: { x: 8, y: 8 }, trial: true })
  await phone.composer.fill('')
  await page.click('#compose-plus')
  await page.getByRole('menuitem').last().click({ trial: true })
  await page.keyboard.press('Escape')

  // Refusal lasts until `admit()`, beyond the switch. The message therefore cannot go out from v1,
  // and its arrival at the end shows that v2 found it in storage.
  const admit = cloud.faults.refuse()
  await phone.setOffline(true)
  await phone.say('Written before the update')
  await page.locator('#otabtn').click()
  await page.getByText('Could not switch · tap to try again').waitFor()
  // The page under `/` must outlast the failed switch, or the next start without a line would have
  // nothing to show.
  expect(await stored(phone, 'echowell-v1')).toContain('/')

  await phone.setOffline(false)
  await phone.composer.fill('a draft')
  await pick(phone, file('a.txt', 'text/plain'))
  await page.getByText('Could not switch · tap to try again').click()
  await phone.backToList()
  await page.locator('#cosmos-settings').click()
  const question = page.getByRole('alertdialog', { name: 'Switch now?' })
  // The button asks first: Cancel has to leave v1 running, and the same button must then ask
  // again.
  await page.locator('#setpg-update').click()
  await question.getByRole('button', { name: 'Cancel' }).click()
  expect(await running(phone)).toBe('v1')
  await workerChanges(phone)
  await page.locator('#setpg-update').click()
  await question.getByRole('button', { name: 'Switch' }).click()
  await expect.poll(() => running(phone)).toBe('v2')
  await expect.poll(() => phone.composer.inputValue()).toBe('a draft')
  admit()
  await cloud.until('input_ack')
  // Exactly one: none would mean that the switch lost the message, two that it was sent again
  // after it had arrived.
  expect(cloud.texts('assistant').filter((text) => text.includes('before the update'))).toHaveLength(1)
})

test('a release whose root throws is rolled back, reported once, not offered, and left for the next', async ({
  cloud,
  device,
  expectedErrors,
}) => {
  expectedErrors.push(/A broken release/, /boot_stall/, /web_rollback/)
  const phone = await installed(device({ worker: true, fakeClock: true }))
  // The stall of the broken page may be reported as a crash too, so only reasons that begin with
  // `web_rollback` count.
  const reports = () => cloud.journal.of('crash').filter(({ report }) => /^web_rollback/.test(String(report.reason)))

  cloud.faults.release(built('v2'), { broken: true })
  // This reload still shows v1 while v2 is being installed. The one after the change of workers
  // starts v2, whose root throws, so no version is running until the phone has gone back.
  await phone.reload()
  await expect.poll(() => running(phone)).toBe('v1')
  await workerChanges(phone)
  await phone.reload()
  expect(await running(phone)).toBeUndefined()
  await untilLater(phone, async () => (await running(phone)) === 'v1')
  await untilLater(phone, async () => reports().length > 0)

  await phone.reload()
  await phone.connected()
  await phone.page.clock.fastForward(WATCHDOG_MS)
  // The host still serves v2, but a release that failed here counts as no news.
  await expect.poll(() => phone.page.evaluate(() => window.otaCheck?.(false))).toBe('latest')
  // `toMatchObject` compares the length of arrays too, so a second report, say from the reload
  // above, would fail here.
  expect(reports()).toMatchObject([{ report: { reason: expect.stringContaining('echowell-v2 -> echowell-v1') } }])

  cloud.faults.release(built('v3'))
  await workerChanges(phone)
  // The first start after v3 has come in clears the memory of the rollback; the second takes the
  // release.
  await phone.reload()
  await untilLater(phone, async () => (await phone.stored('ew_rollback_from')) === null)
  await phone.reload()
  await expect.poll(() => running(phone)).toBe('v3')
})

test('a broken page behind which the mend has come in goes forward, not back', async ({
  cloud,
  device,
  expectedErrors,
}) => {
  expectedErrors.push(/A broken release/, /boot_stall/)
  const phone = await installed(device({ worker: true, fakeClock: true }))
  cloud.faults.release(built('v2'), { broken: true })
  await workerChanges(phone)
  // With the clock standing still the watchdog cannot act, and the broken page stays up while v3
  // is installed. `pauseAt` moves only forward, hence a time well ahead.
  await phone.page.clock.pauseAt(Date.now() + 600_000)
  await phone.reload()
  expect(await running(phone)).toBeUndefined()

  cloud.faults.release(built('v3'))
  await workerChanges(phone)
  await phone.page.clock.resume()
  await untilLater(phone, async () => (await running(phone)) === 'v3')
  expect(await phone.stored('ew_rollback_from')).toBeNull()
})

test('releases that lack one file leave the last whole one for the tunnel, and run on the line', async ({
  cloud,
  device,
}) => {
  const phone = await installed(device({ worker: true }))
  cloud.faults.http(/^\/assets\/settings-page-/, { status: 404 })
  cloud.faults.release(built('v2'))
  await workerChanges(phone)
  // A release gets its `/` only when it is whole. Without that entry a start with no line passes
  // v2 over and takes v1.
  expect(await stored(phone, 'echowell-v2')).not.toContain('/')

  await phone.setOffline(true)
  await phone.reload()
  await phone.row('assistant').waitFor()
  await expect.poll(() => running(phone)).toBe('v1')

  cloud.faults.release(built('v3'))
  await phone.setOffline(false)
  await workerChanges(phone)
  // v2 gave way to v3, but v1 stays as the last whole release. The pattern leaves out
  // `echowell-rollback`, which has no digit after a "v".
  expect((await cacheNames(phone)).filter((name) => /v\d/.test(name))).toEqual(['echowell-v1', 'echowell-v3'])
  await phone.reload()
  await phone.connected()
  await expect.poll(() => running(phone)).toBe('v3')
  await expect.poll(() => stored(phone, 'echowell-v3')).toContain('/')
})

test('a release arrives whole from a host that compares date and size, with and without a worker', async ({
  cloud,
  device,
}) => {
  cloud.faults.compareSizes()
  // One after the other: a page that is left open takes the release by itself.
  for (const worker of [true, false]) {
    const phone = await device({ worker, fakeClock: true })
    await phone.connected()
    if (worker) await phone.page.evaluate(async () => void (await navigator.serviceWorker.ready))
    // An open page could find the release just before it goes, and a tab is offered each only once.
    await phone.visit('about:blank')
    const end = cloud.faults.release(built('v2'))
    // What the browser finds by itself is no news.
    await phone.visit()
    await phone.connected()
    expect(await running(phone)).toBe('v1')
    await offered(phone)
    await phone.page.click('#otabtn')
    await expect.poll(() => running(phone)).toBe('v2')
    await phone.reload()
    await expect.poll(() => running(phone)).toBe('v2')
    // Puts the first build back on the host, so that the round without a worker starts from v1 as
    // well.
    end()
  }
})

test('a host’s notice, answered with status 200, never takes the place of a file', async ({ cloud, device }) => {
  const phone = await installed(device({ worker: true }))
  const end = cloud.faults.http('/', { html: 'We will be back soon.' })
  // The host now answers `/` with the notice, so connecting proves that the app came from the
  // cache. The installation of v2 meets the same notice and must not store it as its page.
  await phone.reload()
  await phone.connected()
  cloud.faults.release(built('v2'))
  await workerChanges(phone)
  expect(await stored(phone, 'echowell-v2')).not.toContain('/')
  end()
  await phone.setOffline(true)
  await phone.reload()
  await phone.row('assistant').waitFor()
  await phone.setOffline(false)
  await phone.reload()
  await expect.poll(() => running(phone)).toBe('v2')
  // What the installation could not have follows with the first start.
  await expect.poll(() => stored(phone, 'echowell-v2')).toContain('/vendor/vad-weights.bin')
})

test('another build of the same version comes whole, with its changed vendor file', async ({ cloud, device }) => {
  const phone = await installed(device({ worker: true }))
  const { page } = phone
  // Both builds call themselves v1, so `running` cannot tell them apart. The address of the root
  // script can.
  const root = () => page.locator('script[type="module"]').getAttribute('src')
  const before = await root()

  // The files of the second release, under the number of the first.
  const rebuilt = built('again')
  await cp(built('v2'), rebuilt, { recursive: true })
  // Replaces the version only where it is a whole string: "v2" in double quotes or backticks
  // becomes "v1", while a longer string that contains v2 is left alone.
  for (const file of ['sw.js', 'version.json'].map((name) => join(rebuilt, name))) {
    await writeFile(file, (await readFile(file, 'utf8')).replace(/(["`])v2\1/g, '"v1"'))
  }
  // The new files are out but the new worker cannot be fetched, so the old worker faces a foreign
  // build under its own version. Two reloads are needed: the first could store the new page, the
  // second would show it.
  const holdWorker = cloud.faults.http('/sw.js', { status: 503 })
  cloud.faults.release(rebuilt)
  for (const _ of ['refreshes in the background', 'would show what that stored']) {
    await phone.reload()
    await phone.connected()
    expect(await root()).toBe(before)
  }

  // Both builds share the cache name `echowell-v1`. A planted old file shows that the installation
  // overwrites what it finds there; with the line cut, the text read below can come only from the
  // device.
  await page.evaluate(async () => (await caches.open('echowell-v1')).put('/vendor/vad-worker.js', new Response('old')))
  holdWorker()
  await workerChanges(phone)
  await cutOff(cloud, phone)
  await phone.reload()
  await phone.row('assistant').waitFor()
  expect(await root()).not.toBe(before)
  const detector = await page.evaluate(async () => (await fetch('/vendor/vad-worker.js')).text())
  expect(detector).toBe(await readFile(join(rebuilt, 'vendor/vad-worker.js'), 'utf8'))
})
