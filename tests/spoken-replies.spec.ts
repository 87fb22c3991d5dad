/** Spoken replies as they arrive, judged by what leaves the loudspeaker. */

import { flatten } from '@/util/pcm'
import { asList, asRecord, parseJson } from '@/util/read'
import { deleteEntry } from '../cloud/history'
import { type Cloud, type Device, expect } from './support/journey'
import { bar, bars, remembered, test, watchNotices } from './support/listener'
import { level, recordOutput } from './support/output-recorder'
import { spokenReply, voiceFile } from './support/voice-frames'

/** Longer than any test: it sounds until it is stopped. */
const ENDLESS = level(0.9, 120_000)

/**
 * Reduces each stored reply to thread, text and number of sound files. That is enough to see
 * whether it was stored once, and with how many sentences.
 */
async function storedReplies(device: Device) {
  const entries = asList(parseJson(await device.stored('tamsel_hist'))).map(asRecord)
  return entries.filter(({ r }) => r === 'cc').map(({ brain, text, urls }) => [brain, text, asList(urls).length])
}

/**
 * Gives undefined until the page has defined the function, so a poll for true or false simply goes
 * on.
 */
const busy = ({ page }: Device) => page.evaluate(() => window.ewBusy?.())

/** Begins the reply. Another that waits for the loudspeaker then has it stored before its end. */
async function interrupt(reply: ReturnType<typeof spokenReply>, cloud: Cloud, device: Device): Promise<void> {
  const filler = spokenReply(cloud, 'flr1')
  reply.say('One.', level(0.1, 400))
  // The filler can play only when the reply lets go of the loudspeaker, and the reply has not
  // ended. Its turn is what forces the reply into storage.
  filler.say('Hm.', level(0.2, 200))
  filler.end('Hm.')
  // One entry with one file, although no end was sent: this is the state the callers rely on.
  await expect.poll(() => storedReplies(device)).toEqual([['assistant', 'One.', 1]])
}

test.for([24_000, 16_000])(
  'pieces at %i Hz join without a gap, a click, a repeat or a swap, also behind long tasks',
  async (rateHz, { cloud, phone, ear }) => {
    await phone.page.evaluate(() => {
      // Eighty of every hundred milliseconds are spent in a loop that blocks the main thread, so
      // sound that is scheduled too late shows as a gap.
      setInterval(() => {
        for (const until = performance.now() + 80; performance.now() < until; );
      }, 100)
    })
    // The first is long, so that the others are there in time on any machine. Not all end on a sample of the output.
    const lengthsMs = [3000, 100, 1000, 100, 137, 20, 333, 100, 250]
    // Each piece has its own level, 0.1 to 0.9, so the recording tells which piece sounded when. A
    // gap, a repeat or a swap changes the sequence of levels.
    const pieces = lengthsMs.map((ms, at) => level((at + 1) / 10, ms, rateHz))
    const reply = spokenReply(cloud, 1)
    // 24,000 Hz is left out on purpose: the page has to assume it when the rate is missing.
    reply.begin('Counting.', rateHz === 24_000 ? undefined : rateHz)
    for (const piece of pieces) reply.pcm(piece)
    reply.end('Counting.')
    // Five seconds of sound, heard through a page that has a fifth of its time left.
    await expect.poll(async () => (await ear.heard()).at(-1)).toEqual([0.9, 250])
    await expect.poll(ear.sounding).toBe(false)

    // Here the lengths come in samples of the output, since milliseconds would hide a single
    // missing one.
    const { rate, runs } = await ear.exactly()
    expect(runs.map(([value]) => value)).toEqual([0.1, 0.2, 0.3, 0.4, 0.5, 0.6, 0.7, 0.8, 0.9])
    // At 44,100 Hz a piece of 137 ms would be 6041.7 samples long, which no output can play. Each
    // piece may therefore be off by one sample, and by no more.
    const surplus = runs.map(([, samples], at) => Math.abs(samples - (Number(lengthsMs[at]) * rate) / 1000))
    expect(Math.max(...surplus)).toBeLessThanOrEqual(1)
  },
)

test('"speak" is heard, stored once, remembered as heard, and played again without a request', async ({
  cloud,
  phone,
  ear,
}) => {
  cloud.script((turn) =>
    turn.speak({
      sentences: [
        { text: '**One.**', sound: level(0.1, 600) },
        { text: ' Two.', sound: level(0.2, 1000) },
      ],
    }),
  )
  await phone.say('speak')
  // The entry of the finished turn has to arrive first. The checks after it then concern the final
  // message, not the one that was streamed.
  await cloud.until('history', ({ reconcile }) => !!reconcile)
  // 600 and 1000 ms make 1.6 seconds, shown as 2″.
  await expect.poll(() => bars(phone)).toEqual(['2″'])
  await expect.poll(() => busy(phone)).toBe(false)
  await expect.poll(ear.sounding).toBe(false)
  // The asterisks of '**One.**' are gone, because the text is shown rendered. Question and answer
  // are one bubble each, so the stored entry has not been added beside the streamed one.
  expect(await phone.bubbles()).toEqual(['speak', 'One. Two.'])
  expect(await phone.page.locator('#log .time').count()).toBe(2)

  await ear.forget()
  await bar(phone, 'One.').click()
  await expect.poll(ear.heard).toEqual([
    [0.1, 600],
    [0.2, 1000],
  ])
  // The replay has to come from the sound that was already received. A single request for a voice
  // file would break this.
  expect(cloud.journal.of('request').filter(({ path }) => path.startsWith('/voice/'))).toEqual([])

  // After the reload, text and length can only come from storage or the cloud, and have to look as
  // before.
  await phone.reload()
  await phone.open('assistant')
  await expect.poll(() => bars(phone)).toEqual(['2″'])
  expect(await phone.bubbles()).toEqual(['speak', 'One. Two.'])
})

test('a line slower than speech gives phrases, not syllables', async ({ cloud, phone, ear }) => {
  cloud.faults.slowLine(35_000)
  cloud.script((turn) => turn.speak({ sentences: [{ text: 'Slowly.', sound: level(0.3, 6000) }] }))
  await phone.say('go')
  // Adds up all the runs, however many there are, so the poll waits for nearly the whole six
  // seconds.
  const heardMs = async () => (await ear.heard()).reduce((sum, [, ms]) => sum + ms, 0)
  await expect.poll(heardMs).toBeGreaterThan(5900)
  // At most seven runs for about 5.9 seconds: more than 800 ms each on average. A player that
  // starts with every piece that arrives would produce many short ones.
  expect((await ear.heard()).length).toBeLessThan(8)
})

test('files play in their order however they load, and what is broken is skipped', async ({ cloud, phone, ear }) => {
  // The address hangs until release is called, so the first file in line is the last to load.
  const release = cloud.faults.http('/voice/slow.wav', { hang: true })
  const slow = cloud.me.files.get(voiceFile(cloud, level(0.1, 300)))
  // The same sound is filed a second time, under the address that hangs.
  if (slow) cloud.me.files.set('/voice/slow.wav', slow)
  const reply = spokenReply(cloud, 1)
  // The same chunk arrives twice, as after a repeated delivery. It must be heard and shown once.
  for (const _ of ['once', 'again'])
    cloud.faults.send({ type: 'voice_chunk', turn: 1, url: '/voice/slow.wav', text: 'A. ' })
  reply.file('B. ', 'this is no sound')
  reply.file('C. ', level(0.3, 300))
  reply.begin('D.')
  // The piece in the middle cannot be decoded. It is left out, and the two beside it still play.
  for (const piece of [level(0.4, 200), '*** no base64 ***', level(0.5, 200)]) reply.pcm(piece)
  // The named file is three seconds long, but its sentence was already streamed. It must not play
  // on top, so 0.4 is heard for 200 ms only.
  reply.name('D.', level(0.4, 3000))
  // The text is complete while the first file still hangs: words do not wait for sound.
  await expect.poll(phone.bubbles).toEqual(['A. B. C. D.'])
  release()
  reply.end()

  await expect.poll(ear.heard).toEqual([
    [0.1, 300],
    [0.3, 300],
    [0.4, 200],
    [0.5, 200],
  ])
  await expect.poll(() => busy(phone)).toBe(false)
  expect(await remembered(phone, '/voice/slow.wav')).toEqual({ r: 1 })
})

test('replies take turns; one that was closed early is completed by its end', async ({ cloud, phone, ear }) => {
  const first = spokenReply(cloud, 1)
  const filler = spokenReply(cloud, 'flr1')
  first.say('One.', level(0.1, 400))
  filler.say('Hm.', level(0.2, 200))
  filler.end('Hm.')
  // The filler sounds although the first reply has not ended. A reply with nothing more to play
  // gives way to one that waits.
  await expect.poll(ear.heard).toEqual([
    [0.1, 400],
    [0.2, 200],
  ])
  await expect.poll(() => storedReplies(phone)).toEqual([['assistant', 'One.', 1]])
  await expect.poll(() => busy(phone)).toBe(false)

  first.say(' More.', level(0.3, 1300))
  // The end comes twice and must take effect once. Its text replaces what was put together from
  // the pieces, 'One. More.'.
  for (const _ of ['once', 'again']) first.end('One, and more.')
  await expect.poll(ear.heard).toEqual([
    [0.1, 400],
    [0.2, 200],
    [0.3, 1300],
  ])
  // Still a single entry, now with both files: the completed reply replaces the one stored early.
  await expect.poll(() => storedReplies(phone)).toEqual([['assistant', 'One, and more.', 2]])
  await expect.poll(() => remembered(phone, first.urls[0])).toEqual({ r: 1, d: 2 })
  expect(await phone.bubbles()).toEqual(['One, and more.'])

  // The cloud has restarted, and counts from 1 again.
  const next = spokenReply(cloud, 1)
  // The number 1 has been used before. The start makes it a new reply, where a mere sentence would
  // be added to the old one.
  next.start()
  next.say('Anew.', level(0.4, 200))
  next.end()
  await expect.poll(async () => (await ear.heard()).at(-1)).toEqual([0.4, 200])
  expect(await phone.bubbles()).toEqual(['One, and more.', 'Anew.'])
})

test('a reply that had to be stored before its end stays on screen when the line comes back', async ({
  cloud,
  phone,
  ear,
}) => {
  const reply = spokenReply(cloud, 1)
  await interrupt(reply, cloud, phone)
  await expect.poll(ear.sounding).toBe(false)

  cloud.faults.drop()
  cloud.say('assistant', 'Meanwhile.')
  // The message was sent while the line was down, so its arrival shows that the connection is back
  // before the reply goes on.
  await phone.bubble('Meanwhile.').waitFor()
  reply.say(' Two.', level(0.3, 400))
  await phone.bubble('One. Two.').waitFor()
  reply.end('One. Two.')
  await expect.poll(() => storedReplies(phone)).toContainEqual(['assistant', 'One. Two.', 2])
  // The reply now stands below the message it was interrupted by, as one bubble with both
  // sentences.
  expect(await phone.bubbles()).toEqual(['Meanwhile.', 'One. Two.'])
})

test('a reply that had to be stored before its end goes when that end can no longer come', async ({
  cloud,
  phone,
  ear,
}) => {
  await interrupt(spokenReply(cloud, 1), cloud, phone)
  await expect.poll(ear.sounding).toBe(false)
  // The gap has to be set before the line drops. On its return the page then learns that the
  // events in between are lost, and with them the reply's end.
  cloud.faults.gap()
  cloud.faults.drop()
  cloud.say('assistant', 'Meanwhile.')
  await expect.poll(phone.bubbles).toEqual(['Meanwhile.'])
})

test('a tap silences a reply with its later segments; it is then replayed whole, from its files', async ({
  cloud,
  phone,
  ear,
}) => {
  const reply = spokenReply(cloud, 5)
  reply.begin('Long.')
  // The streamed piece sounds until it is stopped, so the silence below comes from the tap.
  reply.pcm(ENDLESS)
  await expect.poll(ear.sounding).toBe(true)
  await bar(phone, 'Long.').click()
  await expect.poll(ear.sounding).toBe(false)
  await ear.forget()

  // All that follows for reply 5 arrives after the tap: another piece, the file of the first
  // sentence, a second sentence and the end. It is kept for later, but none of it may sound.
  reply.pcm(level(0.1, 100))
  reply.name('Long.', level(0.1, 700))
  reply.say(' Rest.', level(0.2, 1000))
  reply.end()
  // '5.1' is a later segment of reply 5 and shares its silence. Reply 6 is a different one and has
  // to be heard.
  const segment = spokenReply(cloud, '5.1')
  segment.say('Segment.', level(0.3, 200))
  segment.end()
  const other = spokenReply(cloud, 6)
  other.say('Other.', level(0.4, 200))
  other.end()
  await expect.poll(ear.heard).toEqual([[0.4, 200]])
  await expect.poll(() => busy(phone)).toBe(false)
  expect(await remembered(phone, reply.urls[0])).toEqual({ r: 1 })

  await bar(phone, 'Long.').click()
  // Only 0.4 was heard before the second tap. Then the file with 700 ms takes the place of the
  // endless piece, followed by the sentence that arrived in silence.
  await expect.poll(ear.heard).toEqual([
    [0.4, 200],
    [0.1, 700],
    [0.2, 1000],
  ])
  // 700 and 1000 ms give 2″. The segment was not part of the replay and stays unheard. Even its
  // 200 ms are shown as 1″.
  await expect.poll(() => bars(phone)).toEqual(['2″', 'unheard 1″', '1″'])
  expect(cloud.journal.frames('playback_dead')).toEqual([])
})

test('the stop key silences the voice, and what was said stays playable', async ({ cloud, phone, ear }) => {
  cloud.script((turn) => turn.speak({ sentences: [{ text: 'On and on.', sound: ENDLESS }] }))
  await phone.say('go')
  await expect.poll(ear.sounding).toBe(true)
  await phone.page.locator('#send[data-mode="stop"]').click()
  // The bar shows the full length and not the part that was heard, because the whole sentence can
  // still be played.
  await expect.poll(() => bars(phone)).toEqual(['120″'])
  await expect.poll(ear.sounding).toBe(false)
  expect(await phone.bubbles()).toEqual(['go', 'On and on.'])
  expect(await phone.page.locator('#log .time').count()).toBe(2)
  await bar(phone, 'On and on.').click()
  await expect.poll(ear.sounding).toBe(true)
})

test('the header says that it speaks only while there is something to hear, until a tap goes on with it', async ({
  cloud,
  phone,
  ear,
}) => {
  // Status line and avatar are read together, so one that lags behind the other fails the
  // comparison.
  const says = async () => [await phone.status(), await phone.page.locator('#avatar.speaking').count()]
  const [first, second] = [spokenReply(cloud, 1), spokenReply(cloud, '1.1')]
  first.start()
  first.say('Let me see.', level(0.1, 300))
  first.end('Let me see.')
  // The sound is over but the turn is not: no reply_end has been sent. The header must already be
  // empty.
  await expect.poll(async () => [await ear.heard(), await says()]).toEqual([[[0.1, 300]], ['', 0]])

  second.say('On and on.', ENDLESS)
  await expect.poll(says).toEqual(["It's speaking…", 1])
  await expect.poll(ear.sounding).toBe(true)
  await bar(phone, 'On and on.').click()
  await expect.poll(says).toEqual(['', 0])
  // The tap silenced the reply, so this sentence arrives without a sound. Waiting for its bubble
  // makes the check after it meaningful.
  second.say('And on.', ENDLESS)
  await phone.bubble('And on.').waitFor()
  expect(await says()).toEqual(['', 0])

  await bar(phone, 'And on.').click()
  await expect.poll(says).toEqual(["It's speaking…", 1])

  // Leaving the thread ends the playback, and coming back does not resume it. The next sentence
  // that arrives is heard again.
  await phone.open('agent:juno')
  await phone.open('assistant')
  expect(await says()).toEqual(['', 0])
  second.say('And still on.', ENDLESS)
  await expect.poll(says).toEqual(["It's speaking…", 1])
})

test('the header says that it speaks for as long as it does, also when the turn ended long before', async ({
  cloud,
  phone,
  ear,
}) => {
  const stopKey = phone.page.locator('.replystop')
  const reply = spokenReply(cloud, 1)
  reply.start()
  reply.say('On and on.', ENDLESS)
  await stopKey.waitFor()
  reply.end('On and on.')
  // The turn is over and the stop key goes, while the sound runs on. The header follows the
  // loudspeaker and not the turn.
  cloud.faults.send({ type: 'reply_end', turn: 1, brain: 'assistant' })
  await stopKey.waitFor({ state: 'detached' })
  await expect.poll(ear.sounding).toBe(true)
  await expect.poll(phone.status).toBe("It's speaking…")
  await bar(phone, 'On and on.').click()
  await expect.poll(phone.status).toBe('')
})

test('whoever talks over an answer whose turn has ended does not stop the next one', async ({ cloud, phone, ear }) => {
  // The script does nothing, so the sentence sent below gets no answer that could disturb the
  // count of frames.
  cloud.script(() => {})
  const [answer, next] = [spokenReply(cloud, 1), spokenReply(cloud, 2)]
  answer.say('On and on.', ENDLESS)
  answer.end('On and on.')
  next.start()
  await phone.page.locator('.replystop').waitFor()
  await expect.poll(ear.sounding).toBe(true)
  // Turn 1 is still sounding and turn 2 has begun. Only the sound may be stopped.
  await phone.call('playback', 'interruptLiveSpeech')
  await expect.poll(ear.sounding).toBe(false)
  await phone.say('And push it')
  await cloud.until('text')
  // A barge_in now would reach the cloud during turn 2 and stop the answer still to come. The wait
  // for the text makes sure that earlier frames have arrived.
  expect(cloud.journal.frames('barge_in')).toEqual([])
})

test('in a suspended context a reply stays unheard and holds nobody up; a tap goes on with it', async ({
  cloud,
  phone,
  ear,
}) => {
  const notices = await watchNotices(phone)
  // Returns the function that lets the context run again, as a browser does once the user has
  // touched the page.
  const allow = await ear.suspend()
  const reply = spokenReply(cloud, 1)
  reply.say('Early.', level(0.1, 300))
  await expect.poll(() => bars(phone)).toEqual(['unheard 1″'])
  // A reply that cannot sound must not count as playing, or everything that waits for the player
  // would wait without end.
  await expect.poll(() => busy(phone)).toBe(false)
  await bar(phone, 'Early.').click()
  await expect.poll(notices).toContain('Audio not ready; tap this message again to play')
  // The tap has changed nothing but the notice: the reply is still unheard, and can be tapped
  // again.
  expect([await bars(phone), await ear.heard()]).toEqual([['unheard 1″'], []])

  await allow()
  await bar(phone, 'Early.').click()
  await expect.poll(ear.heard).toEqual([[0.1, 300]])
  // After the successful tap the next sentence plays by itself.
  reply.say(' Late.', level(0.2, 300))
  await expect.poll(ear.heard).toEqual([
    [0.1, 300],
    [0.2, 300],
  ])
})

test('some seconds after the last voice the audio rests, unless an answer is due; the next reply wakes it', async ({
  cloud,
  device,
}) => {
  const phone = await device({ fakeClock: true })
  const ear = await recordOutput(phone)
  await phone.open('assistant')
  // Moves the page's clock past the rest period and reads the state of every context, so one that
  // was created in addition would show as well.
  const soon = async () => {
    await phone.page.clock.fastForward(11_000)
    return phone.page.evaluate(() => recording.contexts.map(({ state }) => state))
  }
  // The answer is due in another thread than the one on screen. It still has to keep the audio
  // awake.
  cloud.faults.send({ type: 'reply_start', brain: 'agent:atlas', turn: 7 })
  const reply = spokenReply(cloud, 1)
  reply.say('One.', level(0.1, 300))
  await expect.poll(ear.heard).toEqual([[0.1, 300]])
  await expect.poll(ear.sounding).toBe(false)
  // Twice eleven seconds pass without a rest, so the audio is really held and not just late.
  expect([await soon(), await soon()]).toEqual([['running'], ['running']])
  cloud.faults.send({ type: 'reply_end', brain: 'agent:atlas', turn: 7 })
  await expect.poll(soon).toEqual(['suspended'])
  reply.say(' Two.', level(0.2, 300))
  await expect.poll(ear.heard).toEqual([
    [0.1, 300],
    [0.2, 300],
  ])
})

test('a context that dies under a reply does not hold the player', async ({ cloud, phone, ear }) => {
  const reply = spokenReply(cloud, 1)
  reply.say('Cut.', ENDLESS)
  reply.end()
  await expect.poll(ear.sounding).toBe(true)
  // Closing is final: the context never plays again, and a sound scheduled in it never reports its
  // end. A player that waits for it would block the next reply.
  await phone.page.evaluate(() => recording.contexts[0]?.close())
  spokenReply(cloud, 2).say('Next.', level(0.2, 300))
  await expect.poll(async () => (await ear.heard()).at(-1)).toEqual([0.2, 300])
})

test('behind the list a reply is only booked; a tap in the middle of it fetches what was missed', async ({
  cloud,
  phone,
  ear,
}) => {
  await phone.backToList()
  const reply = spokenReply(cloud, 1)
  reply.say('One.', level(0.1, 300))
  reply.begin(' Two.')
  reply.pcm(level(0.2, 100))
  await phone.bubble('Two.').waitFor({ state: 'attached' })
  // No context exists at all. Opening one for a thread that is out of sight would be useless, and
  // unwanted before the user has acted.
  expect(await phone.page.evaluate(() => recording.contexts.length)).toBe(0)

  await phone.open('assistant')
  await bar(phone, 'One.').click()
  await expect.poll(ear.heard).toEqual([[0.1, 300]])
  // The first 100 ms of this sentence went by unheard. Playing only the new 300 ms would begin in
  // mid-sentence.
  reply.pcm(level(0.2, 300))
  // The file holds both parts, 100 and 300 ms. It is therefore heard as one run of 400, and the
  // streamed piece is not heard besides.
  reply.name(' Two.', level(0.2, 400))
  reply.say(' Three.', level(0.3, 200))
  await expect.poll(ear.heard).toEqual([
    [0.1, 300],
    [0.2, 400],
    [0.3, 200],
  ])
})

test.for([undefined, 'r1'])(
  'a reply that is left and entered again is one message (id: %s)',
  async (rid, { cloud, phone, ear }) => {
    const notices = await watchNotices(phone)
    // Without an id the page has to recognise the reply by its turn and thread alone, and both
    // ways must give the same result.
    const reply = spokenReply(cloud, 1, { rid })
    const elsewhere = spokenReply(cloud, 2, { brain: 'agent:nova' })
    reply.say('A.', ENDLESS)
    reply.begin(' B.')
    elsewhere.say('Not here.', level(0.5, 200))
    elsewhere.end()
    // The reply for the other thread announces itself by a notice, and is not played over the one
    // that is sounding.
    await expect.poll(notices).toEqual([expect.stringContaining('Nova')])
    await expect.poll(ear.sounding).toBe(true)

    await phone.open('agent:nova')
    await expect.poll(ear.sounding).toBe(false)
    // The bar has no length yet, because the sound was never loaded.
    expect([await phone.bubbles(), await bars(phone)]).toEqual([['Not here.'], ['unheard …']])
    // The second sentence gets its file while its thread is out of sight. The text has to be
    // complete on return.
    reply.name(' B.', level(0.2, 200))
    await phone.open('assistant')
    await expect.poll(phone.bubbles).toEqual(['A. B.'])
    await ear.forget()
    reply.say(' C.', level(0.3, 200))
    await expect.poll(phone.bubbles).toEqual(['A. B. C.'])
    reply.end('A. B. C.')

    // Only the sentence that arrives after the return is heard. What was left does not start again
    // by itself.
    await expect.poll(ear.heard).toEqual([[0.3, 200]])
    await expect.poll(phone.bubbles).toEqual(['A. B. C.'])
    await expect
      .poll(async () => (await storedReplies(phone)).sort())
      .toEqual([
        ['agent:nova', 'Not here.', 1],
        ['assistant', 'A. B. C.', 3],
      ])
    expect(await phone.page.locator('#log .time').count()).toBe(1)
  },
)

test('a reply that is stored again and again says each of its words once', async ({ cloud, phone, ear }) => {
  const reply = spokenReply(cloud, 1)
  await phone.open('agent:nova')
  reply.say('One.', level(0.1, 200))
  cloud.say('agent:nova', 'Here.')
  // The bubble was sent after the first sentence. Once it shows, that sentence has been handled
  // too, and the thread can be changed.
  await phone.bubble('Here.').waitFor()
  await phone.open('assistant')
  reply.say(' Two.', level(0.2, 200))
  await phone.bubble('One. Two.').waitFor()
  // The filler takes its turn at the player and so forces the reply into storage before its end,
  // for the second time around.
  const filler = spokenReply(cloud, 'flr1')
  filler.say('Hm.', level(0.9, 200))
  filler.end('Hm.')
  await expect.poll(() => storedReplies(phone)).toContainEqual(['assistant', 'One. Two.', 2])

  await phone.open('agent:nova')
  await phone.open('assistant')
  // Stored text and running reply both contain the first two sentences. Putting them together
  // carelessly would show them twice.
  expect(await phone.bubbles()).toEqual(['One. Two.'])
  reply.say(' Three.', level(0.3, 200))
  reply.end()
  await expect.poll(phone.bubbles).toEqual(['One. Two. Three.'])
  await expect.poll(() => storedReplies(phone)).toContainEqual(['assistant', 'One. Two. Three.', 3])
  await expect.poll(async () => (await ear.heard()).at(-1)).toEqual([0.3, 200])
  await bar(phone, 'One.').click()
  // The replay covers all three sentences in order, including the first, which arrived while
  // another thread was open.
  await expect.poll(async () => (await ear.heard()).slice(-3).map(([value]) => value)).toEqual([0.1, 0.2, 0.3])
})

test.for([
  ['stays', false],
  ['looks into another thread', true],
] as const)(
  'after a cut in mid-sentence the reply goes on from the very point for who %s',
  async ([, leaves], { cloud, phone, ear }) => {
    // From here on the cloud's time moves only through skip, so the cut falls at the same point on
    // every run.
    cloud.freeze()
    const sentences = [
      { text: 'One.', sound: flatten([level(0.1, 200), level(0.2, 400)]) },
      { text: ' Two.', sound: flatten([level(0.3, 400), level(0.4, 400)]) },
      { text: ' Three.', sound: level(0.5, 200) },
    ]
    cloud.script((turn) => turn.speak({ sentences }))
    await phone.say('go')
    await expect.poll(ear.heard).toEqual([[0.1, 200]])
    await phone.setOffline(true)
    // The cloud goes on speaking for 600 ms into a dead line. This is the part that would be lost
    // without a resumption.
    await cloud.skip(600)
    if (leaves) {
      await phone.open('agent:nova')
      await phone.open('assistant')
    }
    await phone.setOffline(false)
    // The rest of the sentence follows directly. 0.1 is not heard again, so the reply has not
    // started from its beginning.
    await expect.poll(ear.heard).toEqual([
      [0.1, 200],
      [0.2, 400],
    ])
    await cloud.skip(2000)

    // Five runs, 1600 ms in all, just as the script has them: nothing is missing and nothing is
    // repeated across the cut.
    await expect.poll(ear.heard).toEqual([
      [0.1, 200],
      [0.2, 400],
      [0.3, 400],
      [0.4, 400],
      [0.5, 200],
    ])
    await expect.poll(phone.bubbles).toEqual(['go', 'One. Two. Three.'])
  },
)

test('what cannot be resumed leaves the screen; what is replayed quietly makes no sound', async ({
  cloud,
  phone,
  ear,
}) => {
  spokenReply(cloud, 1).say('Half.', ENDLESS)
  await expect.poll(ear.sounding).toBe(true)
  // The gap makes it impossible to catch up, so half a sentence would stay behind for good. It
  // goes from the screen and from the loudspeaker.
  cloud.faults.gap()
  cloud.faults.drop()
  await expect.poll(phone.bubbles).toEqual([])
  await expect.poll(ear.sounding).toBe(false)
  await ear.forget()

  const replayed = spokenReply(cloud, 2)
  // Marked as quiet, the file gets a bar but no turn at the loudspeaker. The reply after it
  // therefore sounds at once.
  replayed.file('Quietly.', level(0.2, 200), { quiet: 1 })
  replayed.end()
  spokenReply(cloud, 3).say('Aloud.', level(0.3, 200))
  await expect.poll(ear.heard).toEqual([[0.3, 200]])
  expect((await bars(phone))[0]).toBe('unheard 1″')
})

test('a reply in one file plays by itself, or leaves its words', async ({ cloud, phone, ear }) => {
  cloud.faults.send({ type: 'voice', url: voiceFile(cloud, level(0.1, 300)), text: 'Whole.' })
  await expect.poll(ear.heard).toEqual([[0.1, 300]])
  // Neither a text nor a sound that can be decoded. Each loss is reported in words of its own, so
  // the message is not simply empty.
  cloud.faults.send({ type: 'voice', url: voiceFile(cloud, 'no sound') })
  await expect.poll(phone.bubbles).toEqual(['Whole.', 'No transcript for this one', '[voice generation failed]'])
  await expect.poll(() => bars(phone)).toEqual(['1″', 'unheard …'])

  // A new message makes the page draw the thread again. The failure note exists only here, and
  // must not be lost over it.
  cloud.say('assistant', 'News')
  await phone.bubble('News').waitFor()
  expect(await phone.bubbles()).toContain('[voice generation failed]')
})

test('a new topic takes a streaming reply with it', async ({ cloud, phone, ear }) => {
  spokenReply(cloud, 1).say('Old topic.', ENDLESS)
  await expect.poll(ear.sounding).toBe(true)
  cloud.faults.send({ type: 'clear_brain', brain: 'assistant' })
  await expect.poll(ear.sounding).toBe(false)
  // No reply_end will come for the cleared topic, so the player has to be let go as well.
  expect([await phone.bubbles(), await busy(phone)]).toEqual([[], false])
})

test('a message that is deleted while it plays falls silent', async ({ cloud, phone, ear }) => {
  // The stored entry is kept, because the deletion below needs that very object.
  const stored = cloud.say('assistant', { kind: 'voice', text: 'Regretted.', urls: [voiceFile(cloud, ENDLESS)] })
  await bar(phone, 'Regretted.').click()
  await expect.poll(ear.sounding).toBe(true)
  deleteEntry(cloud.me, stored)
  await expect.poll(ear.sounding).toBe(false)
  // Read without a poll: when the sound has stopped, the bubble has to be gone already.
  expect(await phone.bubbles()).toEqual([])
})

test('a reply that is stopped elsewhere plays out, and lets go of the player when its entry comes', async ({
  cloud,
  phone,
  ear,
}) => {
  const reply = spokenReply(cloud, 1, { rid: 'r1' })
  reply.say('So far.', level(0.1, 200))
  await expect.poll(ear.heard).toEqual([[0.1, 200]])
  // All that arrived has been heard, but without an end the reply still holds the player.
  expect(await busy(phone)).toBe(true)
  const urls = [...reply.urls, voiceFile(cloud, level(0.2, 300))]
  // The shared id ties the entry to the reply on screen. It takes the place of the end that never
  // came, and brings a file that was not heard here.
  cloud.say('assistant', { kind: 'voice', text: 'So far. And on.', urls, rid: 'r1' })
  await expect.poll(() => busy(phone)).toBe(false)
  expect(await phone.bubbles()).toEqual(['So far. And on.'])
  await bar(phone, 'So far.').click()
  // The replay starts from the beginning and uses the entry's files, so 0.1 sounds again and 0.2
  // for the first time.
  await expect.poll(ear.heard).toEqual([
    [0.1, 200],
    [0.1, 200],
    [0.2, 300],
  ])
})

test('a reply that was talked over stays silent, is replayed whole, and keeps nobody waiting', async ({
  cloud,
  phone,
  ear,
}) => {
  const reply = spokenReply(cloud, 1)
  reply.begin('Over.')
  reply.pcm(ENDLESS)
  await expect.poll(ear.sounding).toBe(true)
  await phone.call('playback', 'interruptLiveSpeech')
  // Unlike an answer whose turn has ended, this one is still being produced. The cloud has to hear
  // that it can stop, and why.
  expect(await cloud.until('barge_in')).toMatchObject({ why: 'speech', brain: 'assistant' })
  await expect.poll(ear.sounding).toBe(false)
  await ear.forget()
  reply.name('Over.', level(0.1, 1600))
  reply.end()
  // The .md class appears with the final text, so the tap cannot fall into the moment of the
  // change.
  await phone.bubble('Over.').locator('.md').waitFor()
  await bar(phone, 'Over.').click()
  // Of the streamed sound nothing is left over. The file of 1600 ms is what gets replayed, shown
  // as 2″.
  await expect.poll(ear.heard).toEqual([[0.1, 1600]])
  await expect.poll(() => bars(phone)).toEqual(['2″'])

  // A muted segment will never play, so a hang-up must not wait for it.
  spokenReply(cloud, 2).say('Muted.', ENDLESS)
  await expect.poll(() => bars(phone)).toContain('playing 120″')
  await bar(phone, 'Muted.').click()
  // '2.1' belongs to the reply that was just muted, so it is received but never played.
  const segment = spokenReply(cloud, '2.1')
  segment.say('Segment.', level(0.2, 200))
  segment.end()
  await phone.bubble('Segment.').locator('.md').waitFor()
  await phone.call('playback', 'hangUp')
  spokenReply(cloud, 3).say('Next.', level(0.3, 200))
  // If the hang-up had waited for the muted segment, this reply would never get its turn.
  await expect.poll(async () => (await ear.heard()).at(-1)).toEqual([0.3, 200])

  // Between two pieces nothing is audible, and the cloud is told in other words.
  await expect.poll(() => bars(phone)).not.toContain('playing 1″')
  // Reply 3 has no end yet, so it still holds the player although it is silent. That is why there
  // is something to report at all.
  await phone.call('playback', 'stopPlayback', 'ptt_press')
  expect(await cloud.until('playback_dead')).toMatchObject({ brain: 'assistant' })
})

test('who reads a reply while it is spoken keeps their place when it is over', async ({ cloud, phone }) => {
  await phone.open('assistant')
  // The emphasis in each line and the blank lines between them make the final rendering differ
  // from the plain text. The page therefore changes its height at the end, above the reader too.
  const lines = Array.from({ length: 120 }, (_, n) => `Line ${n} of the *report* tells what was found there.`)
  const text = lines.join('\n\n')
  const reply = spokenReply(cloud, 1)
  reply.say(text, level(0.1, 200))
  const transcript = phone.bubble('Line 119').locator('.transcript')
  await transcript.click()
  // Finds the text node that contains the words and measures a collapsed range at that spot. It
  // works before and after the rendering, although the elements around the text are different
  // ones.
  const topOf = (words: string) =>
    transcript.evaluate((el, words) => {
      const texts = document.createTreeWalker(el, NodeFilter.SHOW_TEXT)
      const range = document.createRange()
      while (texts.nextNode()) {
        const at = texts.currentNode.textContent?.indexOf(words) ?? -1
        if (at >= 0) range.setStart(texts.currentNode, at)
        if (at >= 0) break
      }
      range.collapse(true)
      return range.getBoundingClientRect().top
    }, words)
  const below = (await topOf('Line 30 ')) - 300
  await phone.page.locator('#log').evaluate((log, below) => log.scrollBy(0, below), below)
  // The key for jumping down shows that the log no longer counts as being at its end, where it
  // would follow new text.
  await phone.page.locator('#jumpbtm.show').waitFor()
  // Measured again after scrolling, since the log may not have moved by exactly the distance asked
  // for.
  const before = await topOf('Line 30 ')

  reply.end(text)
  await transcript.and(phone.page.locator('.md')).waitFor()
  // Sentences that ran on now begin lines of their own, above and below the one at the eye.
  expect(Math.abs((await topOf('Line 30 ')) - before)).toBeLessThan(100)
})
