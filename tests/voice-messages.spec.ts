/** Voice messages of the history: tap, stop, seek, the unread chain, and sound that cannot be had. */

import { flatten } from '@/util/pcm'
import { requestsTo, signIn, signOut } from './support/account'
import { type Cloud, expect, hold, textOf } from './support/journey'
import { bar, bars, remembered, test, watchNotices } from './support/listener'
import { level, recordOutput } from './support/output-recorder'
import { spokenReply, voiceFile } from './support/voice-frames'

function said(cloud: Cloud, text: string, ...sounds: (Float32Array | string)[]): string[] {
  const urls = sounds.map((sound) => voiceFile(cloud, sound))
  cloud.say('assistant', { kind: 'voice', text, urls })
  return urls
}

/** Runs in the page. */
function setHidden(value: boolean): void {
  Object.defineProperty(document, 'hidden', { value, configurable: true })
  document.dispatchEvent(new Event('visibilitychange'))
}

test('a tap on an unheard reply plays it and the unheard ones below, then what was held back', async ({
  cloud,
  phone,
  ear,
}) => {
  said(cloud, 'Above.', level(0.1, 200))
  const [first = ''] = said(cloud, 'Tapped.', level(0.2, 300), level(0.3, 200))
  cloud.say('assistant', { r: 'me', kind: 'voice', text: 'Mine.', url: voiceFile(cloud, level(0.9, 200)), durSec: 75 })
  cloud.say('agent:nova', { kind: 'voice', text: 'Elsewhere.', urls: [voiceFile(cloud, level(0.8, 200))] })
  cloud.say('assistant', { kind: 'voice', text: 'Expired.', urls: ['/voice/none.wav'] })
  const [last = ''] = said(cloud, 'Below.', level(0.4, 200))
  await expect.poll(() => bars(phone)).toEqual(['unheard …', 'unheard …', '75″', 'unheard …', 'unheard …'])
  expect(requestsTo(cloud, first)).toBe(0)
  const tells = (words: string) => bar(phone, words).locator('.dur').getAttribute('aria-label')
  expect([await tells('Above.'), await tells('Mine.')]).toEqual(['New reply', '75 seconds'])

  const release = cloud.faults.http(last, { hang: true })
  await bar(phone, 'Tapped.').click()
  await expect.poll(() => requestsTo(cloud, last)).toBe(1)
  const streaming = spokenReply(cloud, 1)
  const finished = spokenReply(cloud, 2)
  streaming.say('Streaming.', level(0.6, 200))
  finished.say('Finished.', level(0.5, 200))
  finished.end()
  await phone.bubble('Finished.').locator('.md').waitFor()
  release()

  await expect.poll(ear.heard).toEqual([
    [0.2, 300],
    [0.3, 200],
    [0.4, 200],
    [0.5, 200],
    [0.6, 200],
  ])
  await expect.poll(() => bars(phone)).toEqual(['unheard …', '1″', '75″', '…', '1″', '1″', '1″'])
  expect([requestsTo(cloud, '/voice/none.wav'), await phone.page.locator('.transcript.open').count()]).toEqual([1, 0])
})

test('on a new device a tap on an old reply plays that one alone; what comes later is unheard', async ({
  cloud,
  device,
}) => {
  said(cloud, 'Old.', level(0.1, 200))
  said(cloud, 'Older than the device.', level(0.2, 200))
  const phone = await device()
  const ear = await recordOutput(phone)
  await phone.open('assistant')
  said(cloud, 'New.', level(0.3, 200))
  await expect.poll(() => bars(phone)).toEqual(['…', '…', 'unheard …'])
  await bar(phone, 'Old.').click()
  await expect.poll(ear.heard).toEqual([[0.1, 200]])
  await phone.reload()
  await phone.open('assistant')
  await expect.poll(() => bars(phone)).toEqual(['1″', '…', 'unheard …'])
})

test('the first spoken reply after a sign-in is unheard, also when it comes while the app is closed', async ({
  cloud,
  device,
}) => {
  const phone = await device({ account: null })
  await signIn(phone, cloud.me.email)
  await expect.poll(() => phone.stored('tamsel_vsince')).not.toBeNull()
  await phone.page.goto('about:blank')
  said(cloud, 'Overnight.', level(0.1, 200))
  await phone.visit('/')
  await phone.open('assistant')
  await expect.poll(() => bars(phone)).toEqual(['unheard …'])
})

test('without a line a message is not called expired, and plays once there is one', async ({ cloud, device }) => {
  const phone = await device({ fakeClock: true })
  const ear = await recordOutput(phone)
  const notices = await watchNotices(phone)
  await phone.open('assistant')
  said(cloud, 'Still there.', level(0.2, 300))
  said(cloud, 'And this.', level(0.3, 300))
  await bar(phone, 'And this.').waitFor()
  await phone.setOffline(true)
  await bar(phone, 'Still there.').click()
  await expect
    .poll(async () => {
      await phone.page.clock.fastForward(3200)
      return notices()
    })
    .toContain("The voice message didn't load")
  expect([await phone.page.isVisible('.transcript.open'), (await notices()).join()]).toEqual([
    true,
    expect.not.stringContaining('expired'),
  ])

  // Nobody has asked for the next one alone.
  expect(await phone.page.locator('.voice[aria-busy]').count()).toBe(0)

  await phone.setOffline(false)
  await bar(phone, 'Still there.').click()
  await expect.poll(ear.heard).toEqual([
    [0.2, 300],
    [0.3, 300],
  ])
})

test('a second tap ends the chain; a drag seeks; the keyboard plays and stops', async ({ cloud, phone, ear }) => {
  const levels = async () => (await ear.heard()).map(([value]) => value)
  const lastLevel = async () => (await levels()).at(-1)
  said(cloud, 'Long.', flatten([level(0.1, 50_000), level(0.2, 50_000)]))
  said(cloud, 'Next.', level(0.3, 200))
  const long = bar(phone, 'Long.')
  const filled = () => long.locator('.sp-fill').evaluate((fill) => Number.parseFloat(fill.style.width))
  await long.click()
  await expect.poll(filled).toBeGreaterThan(0)
  await phone.page.getByRole('button', { name: 'Play voice message', pressed: true }).waitFor()
  await long.click()
  await expect.poll(ear.sounding).toBe(false)
  expect([await bars(phone), await filled()]).toEqual([['100″', 'unheard …'], 0])

  await ear.forget()
  const { x = 0, y = 0, width = 0 } = (await long.locator('.sp').boundingBox()) ?? {}
  await phone.page.mouse.move(x + 5, y + 10)
  await phone.page.mouse.down()
  await phone.page.mouse.move(x + width * 0.6, y + 60, { steps: 4 })
  await phone.page.mouse.up()
  await expect.poll(levels).toEqual([0.2])
  expect(await filled()).toBeGreaterThanOrEqual(59)

  await long.press('Space')
  await expect.poll(ear.sounding).toBe(false)
  await long.press('Enter')
  await expect.poll(levels).toEqual([0.2, 0.1])
  for (let step = 0; step < 10; step++) await long.press('ArrowRight')
  await expect.poll(lastLevel).toBe(0.2)
  for (let step = 0; step < 10; step++) await long.press('ArrowLeft')
  await expect.poll(lastLevel).toBe(0.1)

  // A live reply waits for a replay, and is not held back by a chain that was stopped.
  await long.click()
  spokenReply(cloud, 1).say('Live.', level(0.4, 200))
  await expect.poll(lastLevel).toBe(0.4)
})

test('a tap counts although the sound has not come yet', async ({ cloud, device }) => {
  said(cloud, 'Early.', level(0.1, 300))
  const phone = await device({ path: null })
  const code = hold()
  await phone.page.route(/\/assets\/playback-/, (route) => code.over.then(() => route.continue()))
  await phone.visit()
  const ear = await recordOutput(phone)
  await phone.open('assistant')
  for (const key of ['Enter', 'Space', 'Enter']) await bar(phone, 'Early.').press(key)
  await textOf(phone, '#toast').toBe('Loading…')
  code.end()
  await expect.poll(ear.heard).toEqual([[0.1, 300]])
})

test('the latest tap counts, whichever message loads first', async ({ cloud, phone, ear }) => {
  const [slow = ''] = said(cloud, 'Slow.', level(0.1, 200))
  const [wanted = ''] = said(cloud, 'Wanted.', level(0.2, 200))
  said(cloud, 'Below.', level(0.3, 200))
  const releases = [slow, wanted].map((path) => cloud.faults.http(path, { hang: true }))
  for (const [words, path] of [
    ['Slow.', slow],
    ['Wanted.', wanted],
  ] as const) {
    await bar(phone, words).click()
    await expect.poll(() => requestsTo(cloud, path)).toBe(1)
  }
  releases[0]?.()
  await expect.poll(() => bar(phone, 'Slow.').getAttribute('aria-busy')).toBe(null)
  releases[1]?.()
  await expect.poll(ear.heard).toEqual([[0.2, 200]])
  expect(await bars(phone)).toEqual(['unheard 1″', '1″', 'unheard …'])
})

test('a message without sound says why, and counts as heard only when there is none to be had', async ({
  cloud,
  device,
}) => {
  const phone = await device({ fakeClock: true })
  const notices = await watchNotices(phone)
  await phone.open('assistant')
  cloud.say('assistant', { kind: 'voice', text: 'Gone.', urls: ['/voice/gone.wav'] })
  cloud.say('assistant', { kind: 'voice', text: 'Never stored.' })
  await bar(phone, 'Gone.').click()
  await expect.poll(notices).toContain('This voice message expired, text shown instead')
  await bar(phone, 'Never stored.').click()
  await expect.poll(notices).toContain('This voice message has no stored audio, text shown instead')
  expect(await phone.page.locator('.transcript.open').count()).toBe(2)
  expect(await remembered(phone, '/voice/gone.wav')).toEqual({ r: 1 })

  const [noise = ''] = said(cloud, '', 'this does not decode')
  await bar(phone, 'No transcript for this one').click()
  await expect
    .poll(async () => {
      await phone.page.clock.fastForward(3200)
      return notices()
    })
    .toContain("The voice message didn't load")
  expect([requestsTo(cloud, noise), await bars(phone)]).toEqual([7, ['…', '…', 'unheard …']])
})

test('a file that is still being written is asked for again; a missing part does not shorten the message', async ({
  cloud,
  phone,
  ear,
}) => {
  const [first = '', second] = said(cloud, 'Two parts.', level(0.1, 300), level(0.2, 1500))
  const mend = cloud.faults.media({ empty: first, missing: second })
  await bar(phone, 'Two parts.').click()
  await expect.poll(ear.heard).toEqual([[0.1, 300]])
  await expect.poll(() => bars(phone)).toEqual(['…'])

  mend()
  await bar(phone, 'Two parts.').click()
  await expect.poll(ear.heard).toEqual([
    [0.1, 300],
    [0.1, 300],
    [0.2, 1500],
  ])
  await expect.poll(() => remembered(phone, first)).toEqual({ r: 1, d: 2 })
})

test('a page that stays hidden keeps no decoded speech, and fetches it again for a tap', async ({ cloud, device }) => {
  const phone = await device({ fakeClock: true })
  const ear = await recordOutput(phone)
  await phone.open('assistant')
  const [file = ''] = said(cloud, 'Heard.', level(0.1, 200))
  for (const [minutesAway, requests] of [
    [0, 1],
    [1, 1],
    [6, 2],
  ] as const) {
    await phone.page.evaluate(setHidden, true)
    await phone.page.clock.fastForward(minutesAway * 60_000)
    await phone.page.evaluate(setHidden, false)
    await ear.forget()
    await bar(phone, 'Heard.').click()
    await expect.poll(ear.heard).toEqual([[0.1, 200]])
    expect(requestsTo(cloud, file)).toBe(requests)
  }
})

test('a hidden page falls silent; the next person inherits no sound, mark or book', async ({ cloud, phone, ear }) => {
  said(cloud, 'Long.', level(0.1, 100_000))
  await bar(phone, 'Long.').click()
  await expect.poll(ear.sounding).toBe(true)
  await phone.page.evaluate(setHidden, true)
  await expect.poll(ear.sounding).toBe(false)
  await phone.page.evaluate(setHidden, false)

  spokenReply(cloud, 1, { brain: 'agent:nova' }).say('A secret.', level(0.2, 200))
  spokenReply(cloud, 2).say('Private.', level(0.3, 100_000))
  await expect.poll(ear.sounding).toBe(true)
  await signOut(phone)
  await expect.poll(ear.sounding).toBe(false)
  expect([await phone.bubbles(), await phone.stored('tamsel_vmeta')]).toEqual([[], null])

  const next = cloud.account()
  await signIn(phone, next.email)
  await phone.connected()
  await expect
    .poll(() => {
      // "Connected" may still be said of the line before.
      spokenReply(cloud, 1, { brain: 'agent:nova' }).end('Hello.')
      return phone.stored('tamsel_hist')
    })
    .toContain('Hello.')
  expect(await phone.stored('tamsel_hist')).not.toContain('/voice/')
})
