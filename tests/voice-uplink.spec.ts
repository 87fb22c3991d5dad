/** What the user says reaches the cloud once, in order and in its own thread, whatever the line does. */

import { signIn, signOut, tracesOf } from './support/account'
import { caller } from './support/call'
import { pick, picture } from './support/files'
import { type Cloud, type Device, expect, test } from './support/journey'
import { watchNotices } from './support/listener'

const RETRY = 'Not sent · tap to resend'

const record = (device: Device, seconds: number) => device.call('voice', 'record', seconds)
const own = ({ page }: Device) => page.locator('#log .bubble.me')
const marked = (device: Device, mark: string) => own(device).filter({ hasText: mark })
const spokenIn = (cloud: Cloud, thread: string) =>
  cloud.me.entries.filter(({ r, brain }) => r === 'me' && brain === thread).map(({ text, durSec }) => [text, durSec])

/** Replies are not what these journeys are about. */
function answerNothing(cloud: Cloud): void {
  cloud.script(() => {})
}

async function expectToPlay(device: Device): Promise<void> {
  const bar = own(device).locator('.voice')
  // Playing passes by itself, so the page keeps a note of it.
  await bar.evaluate((el) => {
    const note = () => el.matches('.playing') && el.setAttribute('data-played', '')
    new MutationObserver(note).observe(el, { attributeFilter: ['class'] })
  })
  await bar.locator('.vplay').click()
  await own(device).locator('[data-played]').waitFor()
}

test('spoken offline: it waits, outlives a reload, and goes first, to the thread it was spoken in', async ({
  cloud,
  phone,
}) => {
  answerNothing(cloud)
  cloud.hear('spoken first')
  await phone.open('assistant')
  const comeBack = cloud.faults.refuse(Number.POSITIVE_INFINITY)
  cloud.faults.drop()
  await phone.page.locator('#condot:not(.connected)').waitFor({ state: 'attached' })
  await record(phone, 3)
  await phone.open('agent:nova')
  await expect.poll(() => phone.stored('ew_outbox_v1')).toContain('"unsent"')
  await phone.say('typed later')
  expect(await phone.bubbles()).toEqual(['typed later'])
  await expect.poll(() => phone.call('voice', 'countOnDisk')).toBe(1)

  await phone.reload()
  await phone.open('assistant')
  await marked(phone, 'Waiting to send').waitFor()
  await expectToPlay(phone)

  await phone.setOffline(true)
  comeBack()
  await phone.setOffline(false)
  await expect.poll(phone.bubbles).toEqual(['spoken first'])
  expect(spokenIn(cloud, 'assistant')).toEqual([['spoken first', 3]])
  const sent = cloud.journal.of('up').map(({ frame }) => frame.type)
  expect(sent.filter((type) => type === 'text' || type === 'audio_start')).toEqual(['audio_start', 'text'])
  await expect.poll(() => phone.stored('ew_outbox_v1')).toBeNull()
})

test('a sentence of a call waits for the lines and recordings before it', async ({ cloud, phone }) => {
  answerNothing(cloud)
  for (const words of ['recorded', 'said in the call']) cloud.hear(words)
  await phone.open('assistant')
  expect(await phone.call('voice', 'countOnDisk')).toBe(0)
  await phone.setOffline(true)
  await phone.say('typed')
  await record(phone, 1)
  await expect.poll(() => marked(phone, 'Waiting to send').count()).toBe(2)
  const goOn = cloud.faults.hold('history')
  await phone.setOffline(false)
  await cloud.until('ready')
  await phone.call('voice', 'beginSentence')
  const sent = phone.call('voice', 'endSentence')
  goOn()
  expect(await sent).toBe(true)
  await expect.poll(() => cloud.texts('assistant')).toEqual(['typed', 'recorded', 'said in the call'])
})

test('typed or spoken, what waits for five minutes turns red; a tap sends each once', async ({ cloud, device }) => {
  const phone = await device({ fakeClock: true })
  answerNothing(cloud)
  cloud.hear('spoken')
  await phone.open('assistant')
  // Which also fetches the room that records.
  expect(await phone.call('voice', 'countOnDisk')).toBe(0)
  await phone.setOffline(true)
  await phone.say('typed')
  await record(phone, 1)
  await expect.poll(() => marked(phone, 'Waiting to send').count()).toBe(2)
  await phone.page.clock.fastForward(5.5 * 60_000)
  await expect.poll(() => marked(phone, RETRY).count()).toBe(2)

  for (const line of [0, 1]) {
    await own(phone).nth(line).getByRole('button', { name: RETRY }).click()
    await own(phone).nth(line).getByText('Waiting to send').waitFor()
  }
  await phone.setOffline(false)
  await expect.poll(phone.bubbles).toEqual(['typed', 'spoken'])
  await expect.poll(() => phone.stored('ew_outbox_v1')).toBeNull()
  expect(cloud.texts('assistant')).toEqual(['typed', 'spoken'])
  const inputs = cloud.journal.of('up').filter(({ frame }) => frame.type === 'text' || frame.type === 'audio_start')
  expect(inputs).toHaveLength(2)
})

test('nothing is spoken into a line that is open, but not accepted', async ({ cloud, phone }) => {
  answerNothing(cloud)
  cloud.hear('patient')
  await phone.open('assistant')
  const accept = cloud.faults.hold('ready')
  await phone.setOffline(true)
  await phone.setOffline(false)
  await expect.poll(() => cloud.journal.of('connect').length).toBeGreaterThan(1)
  await record(phone, 1)
  await marked(phone, 'Waiting to send').waitFor()
  expect(cloud.journal.frames('audio_start')).toEqual([])

  await phone.setOffline(true)
  accept()
  await phone.setOffline(false)
  await phone.bubble('patient').waitFor()
})

test('without an acknowledgement it turns red; a late transcript or a retry mends that, and it counts once', async ({
  cloud,
  device,
  expectedErrors,
}) => {
  expectedErrors.push(/voice_send_no_ack/, /voice_send_error_frame/)
  const phone = await device({ fakeClock: true })
  answerNothing(cloud)
  cloud.freeze()
  cloud.hear('late', null, 'again')
  await phone.open('assistant')

  cloud.faults.lose('input_ack', 2)
  await record(phone, 1)
  await cloud.until('audio_end')
  await phone.page.clock.runFor(8000)
  await marked(phone, RETRY).waitFor()
  await cloud.skip(400)
  await expect.poll(phone.bubbles).toEqual(['late'])
  expect(await marked(phone, RETRY).count()).toBe(0)

  // The recogniser fails on the next one. Its retry carries the quote that was taken when it was spoken.
  cloud.say('assistant', 'Pardon?')
  await phone.bubble('Pardon?').click({ button: 'right' })
  await phone.page.getByRole('menuitem', { name: 'Quote' }).click()
  await record(phone, 2)
  await cloud.until('audio_end')
  await cloud.skip(400)
  await phone.page.getByRole('button', { name: RETRY }).click()
  await cloud.until('audio_end')
  await cloud.skip(400)
  await expect.poll(phone.bubbles).toEqual(['late', 'Pardon?', 'again'])
  const [, first, retry] = cloud.journal.frames('audio_start')
  expect(retry).toMatchObject({ clientMessageId: first?.clientMessageId, quote: { text: 'Pardon?' } })
  expect(await own(phone).locator('.qblk').count()).toBe(1)
  await expect.poll(() => cloud.journal.of('crash').length).toBe(2)
})

test('after a change of line the history decides: what it holds is settled, what it should hold is red', async ({
  cloud,
  device,
  expectedErrors,
}) => {
  expectedErrors.push(/voice_send_no_ack/)
  const phone = await device({ fakeClock: true })
  answerNothing(cloud)
  cloud.hear('arrived')
  await phone.open('assistant')
  for (const frame of ['stt', 'history'] as const) cloud.faults.lose(frame, 1)
  await record(phone, 1)
  await cloud.until('reply_end')

  // This one is acknowledged, and never transcribed.
  cloud.freeze()
  await record(phone, 2)
  await cloud.until('audio_end')
  await cloud.until('audio_end')
  await expect.poll(() => phone.stored('ew_outbox_v1')).toBeNull()
  await phone.page.clock.runFor(15_000)
  expect(await marked(phone, RETRY).count()).toBe(0)

  cloud.faults.drop()
  await marked(phone, RETRY).waitFor()
  await expect.poll(phone.bubbles).toEqual(['arrived', ''])
  expect(cloud.journal.frames('audio_start')).toHaveLength(2)
})

test('a line cut in mid-sentence: red, kept through a redraw, and resent whole behind the sentence under way', async ({
  cloud,
  phone,
  expectedErrors,
}) => {
  expectedErrors.push(/voice_send_fail/)
  answerNothing(cloud)
  await phone.open('agent:nova')
  await phone.call('voice', 'beginSentence')
  const cut = await cloud.until('audio_start')
  await phone.setOffline(true)
  await phone.setOffline(false)
  await phone.connected()
  expect(await phone.call('voice', 'endSentence')).toBe(false)

  await phone.open('assistant')
  expect(await own(phone).count()).toBe(0)
  await phone.open('agent:nova')
  await expectToPlay(phone)

  cloud.hear('heard', 'heard')
  await phone.call('voice', 'beginSentence')
  await cloud.until('audio_start')
  await phone.page.getByRole('button', { name: RETRY }).click()
  await phone.page.getByRole('button', { name: 'Resending…' }).waitFor()
  await phone.open('assistant')
  expect(await phone.call('voice', 'endSentence')).toBe(true)

  const retry = await cloud.until('audio_start')
  expect(retry).toMatchObject({ clientMessageId: cut.clientMessageId, brain: 'agent:nova' })
  expect(retry).not.toHaveProperty('utteranceGroupId')
  await expect.poll(() => spokenIn(cloud, 'agent:nova').join(' ')).toBe('heard,2 heard,2')
  await phone.open('agent:nova')
  await expect.poll(phone.bubbles).toEqual(['heard', 'heard'])
})

test('a reload loses neither words that wait for their files nor a sentence that was cut; a tap sends them', async ({
  cloud,
  phone,
  expectedErrors,
}) => {
  expectedErrors.push(/voice_send_fail/)
  answerNothing(cloud)
  cloud.hear('cut', 'waiting')
  await phone.open('assistant')
  await phone.call('voice', 'beginSentence')
  await cloud.until('audio_start')
  await phone.setOffline(true)
  await phone.setOffline(false)
  await phone.connected()
  await phone.call('voice', 'endSentence')

  await phone.page.setInputFiles('#file', { name: 'slow.txt', mimeType: 'text/plain', buffer: Buffer.from('slow') })
  await phone.page.locator('.attachcell').waitFor()
  cloud.faults.http('/upload', { hang: true })
  await record(phone, 3)
  await expect.poll(() => phone.call('voice', 'countOnDisk')).toBe(2)

  await phone.reload()
  await phone.open('assistant')
  await phone.say('typed later')
  await cloud.until('reply_end')
  await expect.poll(phone.bubbles).toEqual(['', '', 'typed later'])
  for (const words of ['cut', 'waiting']) {
    await phone.page.getByRole('button', { name: RETRY }).first().click()
    await phone.bubble(words).locator('.transcript').waitFor()
  }
  await expect.poll(() => spokenIn(cloud, 'assistant').slice(1).join(' ')).toBe('cut,2 waiting,3')
  await expect.poll(() => phone.stored('ew_outbox_v1')).toBeNull()
})

test('a recording without speech whose acknowledgement was lost keeps nothing waiting', async ({ cloud, phone }) => {
  answerNothing(cloud)
  await phone.open('assistant')
  await phone.say('first')
  await cloud.until('input_ack')
  cloud.faults.lose('input_ack', 1)
  await phone.call('voice', 'recordSilence')
  await cloud.until('noinput')
  await expect.poll(phone.bubbles).toEqual(['first'])

  await phone.setOffline(true)
  await phone.say('second')
  await phone.setOffline(false)
  await cloud.until('text', ({ text }) => text === 'second')
})

test('a call goes on over a cut line, and the sentence that was cut can be sent again', async ({
  cloud,
  device,
  expectedErrors,
}) => {
  expectedErrors.push(/voice_send_/)
  answerNothing(cloud)
  cloud.hear('the next one', 'the cut one')
  const phone = await caller(device)
  await phone.startCall()
  await Promise.all([phone.mic.speak(), cloud.until('audio_start').then(() => cloud.faults.drop())])
  await marked(phone, RETRY).waitFor()
  await phone.connected()
  await phone.mic.speak()
  await phone.bubble('the next one').waitFor()

  await phone.button.click()
  await phone.expectIdle()
  await phone.page.getByRole('button', { name: RETRY }).click()
  await expect.poll(phone.bubbles).toEqual(['the next one', 'the cut one'])
  expect(spokenIn(cloud, 'assistant')[1]?.[1]).toBeGreaterThan(2.4)
})

test('two sentences with a short pause become one message, which plays both', async ({ cloud, phone }) => {
  answerNothing(cloud)
  cloud.hear('Call Ada', 'at noon')
  await phone.open('assistant')
  for (const last of [false, true]) {
    await phone.call('voice', 'beginSentence')
    await phone.call('voice', 'endSentence', last)
  }
  await expect.poll(phone.bubbles).toEqual(['Call Ada at noon'])
  await expectToPlay(phone)
  expect([await own(phone).locator('.dur').textContent(), await phone.page.locator('#log .time').count()]).toEqual([
    '4″',
    1,
  ])
})

test('the end of what was said waits for the line, and the answer does not wait for the cloud to give up', async ({
  cloud,
  phone,
}) => {
  answerNothing(cloud)
  cloud.hear('Call Ada')
  await phone.open('assistant')
  await phone.call('voice', 'beginSentence')
  await phone.call('voice', 'endSentence', false)
  await cloud.until('voice_held')
  const comeBack = cloud.faults.refuse()
  cloud.faults.drop()
  await phone.page.locator('#condot:not(.connected)').waitFor({ state: 'attached' })
  await phone.call('voice', 'fallSilent')
  // Only the frame itself ends the wait now.
  cloud.freeze()
  comeBack()
  await cloud.until('utterance_group_end')
  await cloud.skip(1000)
  await expect.poll(phone.bubbles).toEqual(['Call Ada'])
})

test('on a slow line a long message arrives, in peace and once, and so does what is written behind it', async ({
  cloud,
  device,
}) => {
  const phone = await device({ fakeClock: true })
  answerNothing(cloud)
  cloud.hear('a long story')
  await phone.open('assistant')
  cloud.freeze()
  cloud.faults.slowLine(8000)
  await record(phone, 20)
  await phone.say('typed behind it')
  // The sound takes 80 s.
  for (let at = 0; at < 100; at += 2) {
    await Promise.all([cloud.skip(2000), phone.page.clock.runFor(2000)])
    expect(await marked(phone, RETRY).count()).toBe(0)
  }
  await expect.poll(async () => (await phone.bubbles()).sort()).toEqual(['a long story', 'typed behind it'])
  expect([cloud.journal.frames('audio_start').length, cloud.journal.of('connect').length]).toEqual([1, 1])
})

test('a message that its line took along says that it waits, and goes with the next', async ({ cloud, phone }) => {
  answerNothing(cloud)
  cloud.hear('once more')
  await phone.open('assistant')
  await phone.say('hello')
  await cloud.until('input_ack')
  const cut = cloud.faults.halfOpen()
  await record(phone, 1)
  await expect.poll(() => phone.stored('ew_outbox_v1')).toMatch(/"kind":"voice".*"state":"sent"/)
  const comeBack = cloud.faults.refuse()
  cut()
  await marked(phone, 'Waiting to send').waitFor()
  comeBack()
  await expect.poll(phone.bubbles).toEqual(['hello', 'once more'])
  expect(await marked(phone, 'Waiting to send').count()).toBe(0)
})

test('the tray rides along; what fails comes back, and later words do not overtake', async ({ cloud, phone }) => {
  const { page } = phone
  const file = (name: string) => ({ name, mimeType: 'text/plain', buffer: Buffer.from(name) })
  answerNothing(cloud)
  cloud.hear('with files', 'without')
  await phone.open('assistant')
  await page.setInputFiles('#file', [file('huge.txt'), file('notes.txt')])
  await expect.poll(() => page.locator('.attachcell').count()).toBe(2)

  cloud.faults.http('/upload', { status: 413, times: 1 })
  const goOn = cloud.faults.http('/upload', { hang: true })
  await record(phone, 1)
  await record(phone, 2)
  await expect.poll(phone.toast).toBe('Uploading 2 of 2…')
  expect([await page.locator('.attachcell').count(), cloud.journal.frames('audio_start')]).toEqual([0, []])

  const notices = await watchNotices(phone)
  goOn()
  await expect.poll(notices).toContainEqual(expect.stringContaining("1 didn't upload (over 25MB)"))
  await expect.poll(async () => (await phone.bubbles()).slice(1)).toEqual(['with files', 'without'])
  const [first, second] = cloud.journal.frames('audio_start')
  expect(first).toMatchObject({ files: [{ name: 'notes.txt' }], filesFailed: 1, filesFailedWhy: 'too_big' })
  expect(second).not.toHaveProperty('files')
  expect(await page.locator('.attachcell').allTextContents()).toEqual([expect.stringContaining('huge.txt')])
  expect(await own(phone).first().textContent()).toContain('notes.txt')

  await phone.reload()
  await phone.open('assistant')
  await expect.poll(() => own(phone).count()).toBe(3)
})

test('words that wait for their files go with their person, not to the next', async ({ cloud, phone }) => {
  const other = cloud.account()
  await phone.open('assistant')
  await phone.page.setInputFiles('#file', { name: 'diary.txt', mimeType: 'text/plain', buffer: Buffer.from('Dear') })
  await phone.page.locator('.attachcell').waitFor()
  const goOn = cloud.faults.http('/upload', { hang: true })
  await record(phone, 1)
  await signOut(phone)
  await signIn(phone, other.email)
  goOn()

  await phone.open('assistant')
  expect([await own(phone).count(), await tracesOf(phone, ['diary.txt'])]).toEqual([0, []])

  // Nor does anything leave before the new person has agreed.
  await record(phone, 2)
  await marked(phone, 'Waiting to send').waitFor()
  expect(cloud.journal.frames('audio_start')).toEqual([])
  await phone.say('Hello')
  await phone.page.click('#consent_agree')
  expect(await cloud.until('bytes')).toMatchObject({ length: 64_000 })
})

test.for(['asleep', 'open', 'closed', 'closed until the line is back'])(
  'typed or spoken, what waits for a day in a page that is %s stays there in red, and a tap sends it',
  async (state, { cloud, device }) => {
    const phone = await device({ fakeClock: true })
    answerNothing(cloud)
    cloud.hear('spoken')
    await phone.open('assistant')
    expect(await phone.call('voice', 'countOnDisk')).toBe(0)
    const comeBack = cloud.faults.refuse()
    cloud.faults.drop()
    await phone.page.locator('#condot:not(.connected)').waitFor({ state: 'attached' })
    await phone.say('typed')
    await record(phone, 1)
    await expect.poll(() => marked(phone, 'Waiting to send').count()).toBe(2)
    await expect.poll(() => phone.call('voice', 'countOnDisk')).toBe(1)

    if (state === 'open') await phone.page.clock.fastForward(5.5 * 60_000)
    const isClosed = state.startsWith('closed')
    if (isClosed) await phone.visit('about:blank')
    await phone.page.clock.fastForward(25 * 60 * 60_000)
    if (state === 'closed until the line is back') comeBack()
    if (isClosed) {
      await phone.visit()
      await phone.open('assistant')
    }
    await expect.poll(() => marked(phone, RETRY).count()).toBe(2)
    comeBack()
    await phone.reload()
    await phone.connected()
    await phone.open('assistant')
    await expect.poll(() => marked(phone, RETRY).count()).toBe(2)
    // What has gone out stands below what has not.
    for (const left of [1, 0]) {
      await phone.page.getByRole('button', { name: RETRY }).first().click()
      await expect.poll(() => marked(phone, RETRY).count()).toBe(left)
    }
    await expect.poll(phone.bubbles).toEqual(['typed', 'spoken'])
  },
)

test('what waits behind files that are called off without a line is tried once, and goes with the next', async ({
  cloud,
  phone,
}) => {
  const bugs: string[] = []
  phone.page.on('console', (message) => message.text().startsWith('[outbox]') && bugs.push(message.text()))
  answerNothing(cloud)
  cloud.hear('spoken')
  await phone.open('assistant')
  await pick(phone, picture('a.png'))
  cloud.faults.http('/upload', { hang: true, times: 1 })
  await phone.say('typed')
  await phone.bubble('typed').getByRole('progressbar').waitFor()
  await pick(phone, picture('b.png'))
  await record(phone, 1)
  await marked(phone, 'Waiting to send').waitFor()
  await phone.setOffline(true)
  await phone.bubble('typed').getByRole('button', { name: 'Cancel' }).click()
  await phone.bubble('typed').waitFor({ state: 'detached' })
  await phone.setOffline(false)
  expect(await cloud.until('audio_start')).toMatchObject({ files: [{ name: 'b.png' }] })
  await expect.poll(phone.bubbles).toEqual(['', 'spoken'])
  expect(bugs).toEqual([])
})
