/*
 * Checks spoken replies at both ends: the frames that stream to the device, and the entry and
 * files that the cloud keeps. A test types a line or sends a recording, then advances the cloud's
 * clock to let the paced sound run. The later tests cut the reply short, by a frame from the
 * device or by dropping the connection, and look at what is stored or replayed.
 */
import { expect } from 'vitest'
import { type Client, dial, test, typesOf } from '../tests/support/plain-client'
import type { Fields } from './service'

const SECOND = new Float32Array(24_000).fill(0.5)
const TWO = { sentences: ['One.', ' Two.'].map((text) => ({ text, sound: SECOND })) }

/**
 * Each piece is base64 on its own, so it is decoded before joining. Frames without sound add
 * nothing.
 */
const pcmOf = (frames: Fields[]) => Buffer.concat(frames.map(({ b64 = '' }) => Buffer.from(String(b64), 'base64')))

async function speakTo(client: Client): Promise<void> {
  client.send({ type: 'audio_start', clientMessageId: 'a', brain: 'assistant', kind: 'audio' })
  client.socket.send(new Int16Array(24_000).fill(9000))
  client.send({ type: 'audio_end', clientMessageId: 'a' })
  await client.settle()
}

test('"speak" streams three sentences whose files hold what was streamed, and stores them as one reply', async ({
  cloud,
  client,
}) => {
  await client.type('speak')
  // The sound is paced by the cloud's clock, which has not been moved yet, so no sentence can be
  // complete.
  expect(await client.take('voice_pcm_end')).toEqual([])
  await cloud.skip(10_000)
  await client.settle()

  const ends = cloud.journal.frames('voice_pcm_end')
  const urls = ends.map(({ url }) => String(url))
  const files = Buffer.concat(urls.flatMap((url) => cloud.me.files.get(url)?.bytes.subarray(44) ?? []))
  expect([ends.length, files.equals(pcmOf(cloud.journal.frames('voice_pcm')))]).toEqual([3, true])
  const [{ rid, text } = {}] = cloud.journal.frames('voice_end')
  expect(text).toBe(ends.map((end) => end.text).join(''))
  expect(cloud.me.entries.slice(1)).toMatchObject([{ kind: 'voice', urls, text, rid }])
  expect(typesOf(await client.take('cctext', 'voice_end', 'reply_end', 'history'))).toEqual([
    'voice_end',
    'reply_end',
    'history',
  ])
})

test.for([true, false])(
  'a voice message is played back, or answered in writing (speech on: %s)',
  async (on, { cloud, client }) => {
    client.send({ type: 'set_speak', brain: 'assistant', on })
    await speakTo(client)
    await cloud.skip(5000)
    const frames = await client.take('cctext', 'voice_pcm', 'voice_end')
    expect(frames.at(-1)).toMatchObject({
      type: on ? 'voice_end' : 'cctext',
      text: expect.stringContaining('1.5 seconds'),
    })
    // A Buffer may be a view into a larger shared block; the copy gives the samples a buffer that
    // holds nothing else.
    const recorded = new Int16Array(Uint8Array.from(pcmOf(frames)).buffer).filter(
      (sample) => Math.abs(sample - 9000) < 2,
    )
    // The 24,000 recorded samples last 1.5 seconds, which takes 36,000 samples at the 24,000 per
    // second of speech.
    expect(recorded.length).toBe(on ? 36_000 : 0)
  },
)

test.for([
  ['playback_dead', 'One. Two.'],
  ['barge_in', 'One.'],
])('%s ends the sound, and %j is stored', async ([type, text], { cloud, client }) => {
  cloud.script((turn) => turn.speak(TWO))
  await client.type('go')
  client.send({ type, brain: 'assistant' })
  // Clears away the sound sent before the interruption, so that the next take shows what came
  // after it.
  await client.take()
  await cloud.skip(5000)
  // After "playback_dead" the turn runs on in silence and its entry holds both sentences. After
  // "barge_in" it stops during the first, and what was begun by then is stored.
  expect([await client.take('voice_pcm'), cloud.texts('assistant')]).toEqual([[], ['go', text]])
})

test.for<Record<string, string>>([{}, { rsq: '1' }])(
  'missed sentences are replayed as files (%j)',
  async (spoke, { cloud, client }) => {
    cloud.script((turn) => turn.speak(TWO))
    await client.type('go')
    const [{ ep } = {}] = cloud.journal.frames('resume')
    cloud.faults.drop()
    // A sentence of one second is paced to take 900 ms, so "One." is complete by now and " Two."
    // is still streaming. The replay holds just the complete one.
    await cloud.skip(1000)
    const again = await dial(cloud, { rsid: 'one', rsep: String(ep), rs: '1', ...spoke })
    const replayed = await again.take('voice_chunk', 'voice_pcm_end')
    expect(replayed.map(({ type, text, quiet }) => [type, text, quiet])).toEqual([
      ['voice_chunk', 'One.', 'rsq' in spoke ? 1 : undefined],
    ])
  },
)
