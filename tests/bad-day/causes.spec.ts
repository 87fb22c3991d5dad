/** What bad days have brought to light, each boiled down to the few steps that cause it. */

import { file, pick } from '../support/files'
import { type Cloud, type Device, expect, hold, stopClock, test } from '../support/journey'
import { level } from '../support/output-recorder'
import { spokenReply, voiceFile } from '../support/voice-frames'

/**
 * Sixty seconds is far longer than the steps of a test take, so a "wait" turn ends only when the
 * test stops it or skips the cloud's time.
 */
const TURN_MS = 60_000
/** A turn, and the breath that the service takes before the next. */
const NEXT_TURN_MS = TURN_MS + 1000

/**
 * Counts every sign of unfinished work on the page, so 0 means that nothing looks busy. It looks
 * once without waiting, which is why the tests poll it.
 */
const busyMarks = ({ page }: Device) =>
  page.locator('#status:not(:empty), #thinkline.show, .tk-live, .msgfate, .sendwait, #send[data-mode=stop]').count()

/** "wait" keeps its thread busy until the test lets time pass; every other line is answered at once. */
async function busyThread(cloud: Cloud, device: Device, thread = 'assistant'): Promise<void> {
  // This replaces the script for the whole cloud, so lines in other threads are answered by it as
  // well.
  cloud.script(async (turn) => {
    if (!turn.agent) turn.think('Let me see.')
    if (turn.text === 'wait') await turn.pause(TURN_MS)
    turn.say(`re: ${turn.text}`)
  })
  await device.open(thread)
  await device.say('wait')
  // The stop key shows that the page knows of the running turn. Without this wait a test could act
  // before there was anything to stop.
  await device.page.locator('#send[data-mode=stop]').waitFor()
}

test('a turn that the other device stops is over here too, even without its reply_end', async ({
  cloud,
  phone,
  desktop,
}) => {
  await busyThread(cloud, phone, 'agent:nova')
  // Set only once the turn is running, so that the lost end is that of the stopped turn. The phone
  // has to learn from something else that it is over.
  cloud.faults.lose('reply_end')
  await desktop.open('agent:nova')
  await desktop.page.locator('#send[data-mode=stop]').click()
  await expect.poll(() => busyMarks(phone)).toBe(0)
})

test('a turn that is replayed without its reply_end is over all the same', async ({ cloud, device }) => {
  const phone = await device({ fakeClock: true })
  await busyThread(cloud, phone)
  await phone.say('next')
  await cloud.until('turn_queued')
  // Refusing comes before dropping, or the phone could reconnect at once and see the turns end
  // live instead of replayed.
  const admit = cloud.faults.refuse()
  cloud.faults.drop()
  await cloud.skip(NEXT_TURN_MS)
  // Two ends are lost because two turns finish while the phone is away: "wait" after 60,000 ms,
  // and "next", which starts within the 61,000 ms skipped.
  cloud.faults.lose('reply_end', 2)
  admit()
  await phone.bubble('re: next').waitFor()
  // Each look first moves the page's clock on by 10 seconds, so marks that a timer clears get
  // their chance.
  await expect.poll(() => phone.page.clock.fastForward(10_000).then(() => busyMarks(phone))).toBe(0)
})

test('a queue receipt that comes after the stop marks nothing', async ({ cloud, phone, desktop }) => {
  await busyThread(cloud, desktop, 'agent:nova')
  // Held before "next" is said, so its receipt is still under way when the stop comes and is let
  // go only after that.
  const letGo = cloud.faults.hold('turn_queued')
  await phone.open('agent:nova')
  await phone.say('next')
  await cloud.until('text', ({ text }) => text === 'next')
  await desktop.page.locator('#send[data-mode=stop]').click()
  await cloud.until('turn_input_stopped')

  letGo()
  // The news is sent after the late receipt, so once its bubble shows, the phone has had the
  // chance to mark something wrongly.
  cloud.say('agent:nova', 'news')
  await phone.bubble('news').waitFor()
  await expect.poll(() => busyMarks(phone)).toBe(0)
})

test("the other device's thinking ends with its answer, also behind another thread", async ({
  cloud,
  phone,
  desktop,
}) => {
  // The phone sees the thinking begin, then leaves for another thread, so the turn ends while its
  // own thread is out of sight.
  await phone.open('assistant')
  await busyThread(cloud, desktop)
  await phone.page.locator('#thinkline.show').waitFor()
  await phone.open('agent:nova')
  await cloud.skip(NEXT_TURN_MS)
  await expect.poll(() => busyMarks(phone)).toBe(0)
})

test('files that a dead line took go out again, after a reload too, and keep their place', async ({ cloud, phone }) => {
  // An empty script says nothing, but the turn still ends, as the wait for reply_end below relies
  // on.
  cloud.script(() => {})
  async function attach(caption: string): Promise<void> {
    await phone.open('assistant')
    await pick(phone, file(`${caption}.txt`, 'text/plain'))
    await phone.say(caption)
    // The reload would lose a file that had not reached the stored outbox, so each attachment
    // waits until its name is there.
    await expect.poll(() => phone.stored('ew_outbox_v1')).toContain(`${caption}.txt`)
  }
  await phone.open('assistant')
  await phone.say('first')
  await cloud.until('reply_end')
  cloud.faults.halfOpen()
  await attach('second')
  await phone.say('third')

  // History is held so that "fourth" is added while the earlier lines are still unsettled. It must
  // not overtake them.
  const letGo = cloud.faults.hold('history')
  await phone.reload()
  await phone.connected()
  await attach('fourth')
  letGo()
  await expect.poll(() => cloud.texts('assistant')).toEqual(['first', 'second', 'third', 'fourth'])
  // Waits until all four bubbles carry such an id. The count after it then shows that no line
  // stands twice.
  await expect.poll(() => phone.page.locator('#log .bubble.me[data-hid^="s"]').count()).toBe(4)
  expect(await phone.bubbles()).toHaveLength(4)
})

test('a phone that was asleep reads what came meanwhile before it sends what waits', async ({ cloud, device }) => {
  const phone = await device({ fakeClock: true })
  cloud.script(() => {})
  await phone.open('assistant')
  await cloud.until('ready')
  await phone.say('one')
  await cloud.until('input_ack')
  const cut = cloud.faults.halfOpen()
  await pick(phone, file('notes.txt', 'text/plain'))
  await phone.say('please read')
  await expect.poll(() => phone.stored('ew_outbox_v1')).toContain('notes.txt')
  // Held before the dead line is cut, so the new line is ready while its history is still missing.
  // "typed later" is then said in that gap.
  const arrive = cloud.faults.hold('history')
  cut()
  await cloud.until('ready')
  await phone.say('typed later')
  // A minute passes for the page, so any timer that would send without the history has run out
  // before it arrives.
  await phone.page.clock.fastForward(60_000)
  arrive()
  await expect.poll(() => cloud.texts('assistant')).toEqual(['one', 'please read', 'typed later'])
})

test('a file that a dead line took gets the resend mark when the cloud may not know it again', async ({
  cloud,
  phone,
}) => {
  cloud.script(() => {})
  await phone.open('assistant')
  cloud.faults.halfOpen()
  await pick(phone, file('note.txt', 'text/plain'))
  await phone.say('please read')
  await expect.poll(() => phone.stored('ew_outbox_v1')).toContain('note.txt')

  // This cloud has acknowledged nothing yet.
  await phone.reload()
  await phone.open('assistant')
  // The mark means the page did not resend by itself. After the click the cloud must have the line
  // exactly once.
  const mark = phone.bubble('please read').locator('.vsendfail-btn')
  await mark.click()
  await mark.waitFor({ state: 'detached' })
  await expect.poll(() => cloud.texts('assistant')).toEqual(['please read'])
  expect(await phone.bubbles()).toHaveLength(1)
})

test('a line typed while a voice message waits for the socket stays behind it', async ({ cloud, device }) => {
  const phone = await device({ fakeClock: true })
  cloud.script(() => {})
  await phone.open('assistant')
  // The room must be here before the network goes.
  await phone.call('voice', 'endSentence')
  await phone.setOffline(true)
  // An answer that is still under way can keep the browser from telling of the cut. Then only the clock brings it out.
  await phone.page.locator('#condot:not(.connected)').waitFor({ state: 'attached' })
  // With the page's timers standing still, the voice message cannot retry by itself. The typed
  // line then has an open socket first and could overtake it.
  await stopClock(phone)
  await phone.call('voice', 'record', 1)
  await phone.say('typed later')

  // The line is back before the message has looked again.
  await phone.setOffline(false)
  await phone.connected()
  await phone.page.clock.resume()
  // Reduces what went up to the two frame types that matter: an "audio_end" frame yields its type,
  // any other kind yields nothing.
  const sent = () =>
    cloud.journal.of('up').flatMap(({ frame }) => /^(text|audio_end)$/.exec(`${frame.type}`)?.[0] ?? [])
  await expect.poll(sent).toEqual(['audio_end', 'text'])
})

test.for([
  { rid: undefined, last: 'its history' },
  { rid: 'r1', last: 'its end' },
])(
  'a spoken reply of which a gap took the beginning stands once (id: $rid, then $last)',
  async ({ rid, last }, { cloud, phone }) => {
    const sound = level(0.1, 200)
    await phone.open('agent:nova')
    const reply = spokenReply(cloud, 1, { rid })
    reply.name(' Two.', sound)
    // The reply's own sounds lack the first sentence, so one is put in front: the stored entry has
    // the whole reply, the live one only its rest.
    const urls = [voiceFile(cloud, sound), ...reply.urls]
    const store = () => cloud.say('assistant', { kind: 'voice', text: 'One. Two.', urls, rid })
    const end = () => reply.end('One. Two.')
    // With "its end" last the history entry goes first and the end second; with "its history" last
    // it is the other way round.
    for (const step of last === 'its end' ? [store, end] : [end, store]) step()
    // All came on one line, and this brings no history that could tidy up.
    cloud.faults.send({ type: 'cctext', text: 'Here.', brain: 'agent:nova' })
    await phone.bubble('Here.').waitFor()

    await phone.open('assistant')
    expect(await phone.bubbles()).toEqual(['One. Two.'])
  },
)

test('a line typed before anybody knows what became of a voice message waits for the verdict', async ({
  cloud,
  device,
  expectedErrors,
}) => {
  // The missing acknowledgement is reported as an error in this test, so it is announced before it
  // can happen.
  expectedErrors.push(/voice_send_no_ack/)
  const phone = await device({ fakeClock: true })
  cloud.script(() => {})
  await phone.open('assistant')
  await stopClock(phone)
  // This cloud has acknowledged nothing yet, so a resend might be answered twice.
  const cut = cloud.faults.halfOpen()
  await phone.call('voice', 'record', 1)
  // The message must count as sent before the cut. Otherwise it would merely be waiting, and
  // nobody would need a verdict on it.
  await expect.poll(() => phone.stored('ew_outbox_v1')).toContain('"sent"')
  cut()
  await phone.page.locator('#condot:not(.connected)').waitFor({ state: 'attached' })
  await phone.page.clock.runFor(1000)
  await phone.connected()

  await phone.say('typed later')
  await phone.bubble('typed later').filter({ hasText: 'Waiting to send' }).waitFor()
  // The clock moves only by these steps: 1000 ms to get the line back, then 8000 ms until the
  // voice message is given up. Only then may the typed line go.
  await phone.page.clock.runFor(8000)
  await phone.page.locator('#log .vbubble .vsendfail-btn').waitFor()
  await cloud.until('text')
})

test('after a reload a voice message that a dead line took is red, also when its code comes late', async ({
  cloud,
  phone,
}) => {
  cloud.script(() => {})
  await phone.open('assistant')
  cloud.faults.halfOpen()
  await phone.call('voice', 'record', 1)
  // The recording has to be on disk before the reload, or there would be nothing left to mark.
  await expect.poll(() => phone.call('voice', 'countOnDisk')).toBe(1)

  const code = hold()
  // Holds whatever is requested with "uplink" in its address, so the page runs and sends text
  // before that code is there.
  await phone.page.route(/uplink/, (route) => code.over.then(() => route.continue()))
  await phone.reload()
  await phone.open('assistant')
  await phone.say('typed later')
  // Had it come before, the message could have gone out again by itself.
  await cloud.until('input_ack')
  code.end()
  await phone.page.locator('#log .vbubble .vsendfail-btn').waitFor()
})
