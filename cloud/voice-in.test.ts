/*
 * Sends voice messages to a simulated cloud and reads back what the device is told. A message goes
 * out as a start, two pieces of sound and an end; the test then moves the cloud's clock past the
 * recognition time and compares frames, entries or the journal. Taking frames empties the queue,
 * so an expectation covers what came since the last take.
 */
import { expect } from 'vitest'
import { type Client, test } from '../tests/support/plain-client'
import type { Fields } from './service'

const ANSWERS = ['input_ack', 'voice_held', 'stt', 'noinput', 'error', 'reply_start']

async function speak(client: Client, id: string, more: Fields = {}, level = 9000): Promise<void> {
  client.send({ type: 'audio_start', clientMessageId: id, brain: 'assistant', kind: 'audio', ...more })
  // Two pieces of 10,000 samples make 40,000 bytes. The default level counts as speech; the 3 and
  // 0 that two tests pass lie below the silence limit of 100.
  for (const _ of [1, 2]) client.socket.send(new Int16Array(10_000).fill(level))
  client.send({ type: 'audio_end', clientMessageId: id })
  await client.settle()
}

test('speech is transcribed, kept and answered once; silence is not', async ({ cloud, client }) => {
  cloud.hear('good morning')
  await speak(client, 'hush', {}, 3)
  await speak(client, 'a')
  await cloud.skip(400)
  // The same id again: it is acknowledged as a duplicate and its transcript is read from the
  // stored entry, so no second turn begins.
  await speak(client, 'a')
  await cloud.skip(400)

  const stt = { type: 'stt', text: 'good morning', clientMessageId: 'a', durSec: 1.3 }
  const frames = await client.take(...ANSWERS)
  expect(frames).toMatchObject([
    { type: 'input_ack', inputId: 'hush' },
    { type: 'noinput', clientMessageId: 'hush' },
    { type: 'input_ack', inputId: 'a' },
    stt,
    { type: 'reply_start', replyTo: 'a' },
    { type: 'input_ack', dup: true },
    stt,
  ])
  expect(cloud.me.files.get(String(frames[3]?.voiceUrl))?.bytes).toHaveLength(44 + 40_000)
})

test.for(['its end', 'half a minute'])('a group becomes one message after %s', async (what, { cloud, client }) => {
  cloud.hear('one', 'two')
  for (const id of ['a', 'b']) await speak(client, id, { utteranceGroupId: 'g' })
  await cloud.skip(29_000)
  expect(await client.take('voice_held', 'stt')).toMatchObject([{ clientMessageId: 'a' }, { clientMessageId: 'b' }])

  if (what === 'its end') client.send({ type: 'utterance_group_end', utteranceGroupId: 'g', segs: 2 })
  await client.settle()
  // A group's patience of 30,000 ms runs from its first segment. After 29,000 another 1000 use it
  // up and recognition takes 400, hence 1400; an ended group needs just the 400.
  await cloud.skip(what === 'its end' ? 400 : 1400)
  expect(await client.take(...ANSWERS)).toMatchObject([
    { type: 'stt', text: 'one two', clientMessageId: 'a', durSec: 2.5 },
    { type: 'noinput', reason: 'merged', clientMessageId: 'b' },
    { type: 'reply_start', replyTo: 'a' },
  ])
})

test.for([
  { what: 'speech', more: {} },
  { what: 'a group that nobody has ended yet', more: { utteranceGroupId: 'g' } },
])('what is typed behind $what is taken behind it, and elsewhere at once', async ({ more }, { cloud, client }) => {
  cloud.hear('spoken')
  await speak(client, 'a', more)
  client.send({ type: 'text', clientMessageId: 'b', brain: 'assistant', text: 'typed' })
  client.send({ type: 'text', clientMessageId: 'c', brain: 'agent:nova', text: 'to Nova' })
  await client.settle()
  await cloud.skip(400)
  // Nova's thread has nothing waiting, so its text is stored first, while "typed" waits for
  // "spoken". In the group case the typed text itself releases the group, whose patience is far
  // from over.
  expect(cloud.me.entries.filter(({ r }) => r === 'me').map(({ text }) => text)).toEqual(['to Nova', 'spoken', 'typed'])
})

test('a hang-up voids what is held and what is open', async ({ cloud, client }) => {
  await speak(client, 'a', { utteranceGroupId: 'g' })
  client.send({ type: 'audio_start', clientMessageId: 'b', utteranceGroupId: 'g' })
  client.send({ type: 'call_end' })
  await speak(client, 'c', {}, 0)
  // Longer than a group's patience, so a timer that outlived the hang-up would show up here as a
  // transcript.
  await cloud.skip(60_000)
  expect(await client.take('noinput', 'stt')).toMatchObject([{ reason: 'hangup' }, { clientMessageId: 'c' }])
  expect(cloud.journal.of('mixed')).toEqual([])
})

test('a message that the recogniser failed on can be sent again', async ({ cloud, client }) => {
  cloud.hear(null, 'at last')
  for (const _ of [1, 2]) {
    await speak(client, 'a')
    await cloud.skip(400)
  }
  expect(await client.take('error', 'stt')).toMatchObject([{ where: 'stt', clientMessageId: 'a' }, { text: 'at last' }])
})

test('the journal names every way in which two messages mix', async ({ cloud, client }) => {
  client.send({ type: 'audio_start', clientMessageId: 'a' })
  await speak(client, 'b')
  client.socket.send(new Int16Array(512))
  client.send({ type: 'audio_end', clientMessageId: 'a' })
  await client.settle()
  // The start of b falls inside a, the 512 samples come after b has closed, and the end of a finds
  // nothing open: three notes.
  expect(cloud.journal.of('mixed')).toHaveLength(3)
})
