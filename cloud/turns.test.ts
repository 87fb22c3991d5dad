/*
 * Plays whole conversations against a cloud in the test's hands and compares the frames that each
 * device gets with the entries that are stored. Plain clients send lines and queue commands,
 * `cloud.skip` lets time pass so that turns can run, and `take` hands over the frames that have
 * come in. What one `take` has returned does not turn up in the next, so the order of skips, sends
 * and takes is part of each case.
 */
import { expect } from 'vitest'
import { connect, dial, test, typesOf } from '../tests/support/plain-client'
import type { Script } from './turns'

/**
 * The long pause keeps a turn open while more lines arrive; the prefix tells replies from the
 * lines they answer.
 */
const echo: Script = async (turn) => {
  await turn.pause(10_000)
  turn.say(`re ${turn.text}`)
}

test('a line is acknowledged, answered and then announced; other devices have it before its answer', async ({
  cloud,
  client,
}) => {
  // Same account on a second device, then a device of another account, which must hear nothing.
  const other = await connect(cloud)
  const stranger = await connect(cloud, { t: cloud.token(cloud.account()) })
  await client.type('hi')
  await cloud.skip(1000)

  const frames = await client.take()
  expect(frames).toMatchObject([
    { type: 'input_ack', inputId: 'hi', brain: 'assistant' },
    { type: 'reply_start', turn: 1, replyTo: 'hi', rs: 1 },
    { type: 'task_log', kind: 'thinking' },
    { type: 'cctext', text: expect.stringMatching(/type help for the list$/), rs: 2 },
    { type: 'reply_end', turn: 1, rs: 3 },
    { type: 'history', reconcile: true, entries: [{ r: 'me', cmid: 'hi' }, { text: frames[3]?.text }] },
  ])
  // The line itself comes first here, since it is announced before its turn starts. The sender
  // gets it back only at the end, together with the reply.
  const heard = await other.take()
  expect(typesOf(heard)).toEqual(['history', 'task_log', 'cctext', 'history'])
  expect(heard[0]).toMatchObject({ reconcile: true, entries: [{ r: 'me', cmid: 'hi' }] })
  // The count in `rs` (1, 2, 3 above) runs over the asking device's reply frames, so a mere
  // listener gets none.
  expect(heard[2]).not.toHaveProperty('rs')
  expect(await stranger.take()).toEqual([])

  // Entry 0 is the person's own line and entry 1 the reply. An id that nobody knows must not keep
  // the known one from being marked.
  client.send({ type: 'reply_ack', ids: [cloud.me.entries[1]?.rid, 'unknown'] })
  await client.settle()
  expect(cloud.me.entries.map(({ delivered }) => delivered)).toEqual([undefined, true])
})

test('a repeated line is stored once, also across a restart', async ({ cloud, client }) => {
  await client.type('hi')
  cloud.faults.restart()
  expect(await client.closed).toBe('1012')
  const back = await connect(cloud)
  await back.type('hi')
  await cloud.skip(1000)
  // The id outlives the restart but the running turn does not, so the repeat is acknowledged as a
  // duplicate and starts no new answer.
  expect(await back.take()).toEqual([{ type: 'input_ack', inputId: 'hi', brain: 'assistant', dup: true }])
  expect(cloud.texts('assistant')).toEqual(['hi'])

  await back.type('again')
  // Turn numbers begin again after a restart: the lost turn was 1 as well.
  expect(await back.take('reply_start')).toMatchObject([{ turn: 1 }])
})

test('waiting lines can be recalled, edited and put first', async ({ cloud, client }) => {
  cloud.script(echo)
  for (const text of ['a', 'b', 'c', 'd']) await client.type(text)
  // The first line is answered at once and never queued; a position is the queue's length after
  // the push.
  expect((await client.take('turn_queued')).map(({ position }) => position)).toEqual([1, 2, 3])

  client.send({ type: 'queue_recall', brain: 'assistant', cmid: 'b' })
  client.send({ type: 'queue_edit', brain: 'assistant', cmid: 'c', text: ' C ' })
  client.send({ type: 'queue_now', brain: 'assistant', cmid: 'd' })
  // Refused because `a` is already in its turn, and a recall reaches waiting lines only.
  client.send({ type: 'queue_recall', brain: 'assistant', cmid: 'a' })
  expect(await client.take('queue_op_result', 'history')).toMatchObject([
    { op: 'recall', ok: true },
    { entries: [{ cmid: 'b', recalled: expect.any(Number) }] },
    { op: 'edit', ok: true },
    { entries: [{ text: 'c', edited: { text: 'C' } }] },
    { op: 'now', ok: true, note: 'next' },
    { entries: [{ cmid: 'd' }] },
    { op: 'recall', ok: false, reason: 'not_queued' },
  ])
  await cloud.skip(60_000)
  // The first four texts are the typed lines, the recalled one included. Recalling `b` leaves c,
  // d; moving `d` up gives d, c; and `c` is answered by its edited text.
  expect(cloud.texts('assistant').slice(4)).toEqual(['re a', 're d', 're C'])
})

test('a line that comes between two turns does not overtake those that wait', async ({ cloud, client }) => {
  cloud.script(echo)
  await client.type('a')
  await client.type('b')
  // Ends the first turn exactly, within the 300 ms before the next one starts. No turn is running
  // then, so only the waiting `b` makes `c` queue up instead of being answered at once.
  await cloud.skip(10_000)
  await client.type('c')
  await cloud.skip(60_000)
  expect(cloud.texts('assistant').filter((text) => text.startsWith('re'))).toEqual(['re a', 're b', 're c'])
})

test('stopping keeps what was said, and lets go of the queue', async ({ cloud, client }) => {
  await client.type('slow')
  await client.type('next')
  await client.take()
  client.send({ type: 'barge_in', brain: 'assistant' })
  expect(await client.take()).toMatchObject([
    { type: 'turn_input_stopped', cmid: 'next' },
    { type: 'reply_end', replyTo: 'slow' },
    { type: 'history', entries: [{ text: 'slow' }, { interim: 1 }, { text: 'next' }] },
  ])
  // Far longer than the gap between turns: the emptied queue must not start `next` after all.
  await cloud.skip(60_000)
  expect(await client.take('cctext', 'reply_start', 'doing')).toEqual([])
})

test('a Claude Code agent reads a second line while it works, and answers both', async ({ cloud, client }) => {
  await client.type('one', 'agent:atlas')
  await cloud.skip(2000)
  await client.type('two', 'agent:atlas')
  // Comes too late, because a line handed to a running turn is in its `unread` list and not in the
  // queue.
  client.send({ type: 'queue_recall', brain: 'agent:atlas', cmid: 'two' })
  // With this reason the turn goes on, as the normal end below shows.
  client.send({ type: 'barge_in', brain: 'agent:atlas', why: 'speech' })
  expect(await client.take('turn_merged_into_running', 'queue_op_result')).toMatchObject([
    { cmid: 'two', stage: 'handed' },
    { ok: false, reason: 'handed' },
  ])
  // The second line is read 1500 ms after it was handed in. The turn waits for that before it
  // ends, so one history frame holds both lines and the reply.
  await cloud.skip(5000)
  expect(
    await client.take('turn_input_read', 'cctext', 'history', 'agent_done', 'agent_status', 'usage'),
  ).toMatchObject([
    { type: 'turn_input_read', cmid: 'two' },
    { type: 'cctext', text: expect.stringMatching(/one.*two/) },
    { entries: [{ text: 'one' }, { text: 'two' }, { work: { steps: [{ t: 'Bash' }, { t: 'Read' }, { t: 'Edit' }] } }] },
    { type: 'agent_done', ok: true, chat: true },
    { type: 'agent_status', busy: false },
    { type: 'usage', brain: 'agent:atlas' },
  ])
})

test('the steps of a stopped agent reach only devices that asked for work', async ({ cloud, client }) => {
  const plain = await connect(cloud)
  await client.type('go', 'agent:nova')
  client.send({ type: 'barge_in', brain: 'agent:nova' })
  expect(await client.take('history', 'agent_done')).toMatchObject([
    { entries: [{}, { work: {} }] },
    { cancelled: true },
  ])
  // Sent once when the line arrives and again when the turn ends. The entry that holds nothing but
  // steps is left out for this device.
  const line = { entries: [{ text: 'go' }] }
  expect(await plain.take('history')).toMatchObject([line, line])
})

test('a new conversation clears once, however often it is asked for', async ({ cloud, client }) => {
  const ask = { type: 'new_session', brain: 'assistant', clientMessageId: 'n1' }
  cloud.say('agent:nova', 'stays')
  await client.type('slow')
  client.send(ask)
  await client.type('help')
  // Same id as before: it is confirmed with the same epoch but clears nothing, or `help` would be
  // missing below.
  client.send(ask)
  expect(await client.take('session_reset')).toMatchObject([{ resetEpoch: 1 }, { resetEpoch: 1 }])
  await cloud.skip(20_000)
  expect(await (await dial(cloud)).take('history')).toMatchObject([
    { entries: [{ text: 'stays' }, { text: 'help' }, { r: 'cc' }], resetEpochs: { assistant: 1 } },
  ])
})

test('no agent is a dead end', async ({ cloud, client }) => {
  cloud.changeAgent('juno', { online: false })
  for (const agent of ['otto', 'juno', 'nobody']) await client.type(`hi ${agent}`, `agent:${agent}`)
  await cloud.skip(10_000)
  expect(cloud.texts('agent:otto').at(-1)).toContain('Sign in again')
  expect(cloud.texts('agent:juno').at(-1)).toContain('offline')
  expect(cloud.texts('agent:nobody').at(-1)).toContain('no longer connected')
})

test('the agents live by themselves, and drop a chore for a person', async ({ cloud, client }) => {
  // A function, because the state changes while time passes and has to be read afresh.
  const office = () => cloud.me.computers[1]?.online
  cloud.life(true)
  await cloud.skip(26_000)
  // A chore answers no line, so its words are stored without a `cctext` frame.
  expect(await client.take('agent_done', 'cctext')).toMatchObject([{ agentId: 'atlas', ok: true }])

  await cloud.skip(220_000)
  await client.type('hi', 'agent:atlas')
  // A turn without inputs is ended before the person's line is answered, hence this order.
  expect(typesOf(await client.take('agent_done', 'reply_start'))).toEqual(['agent_done', 'reply_start'])

  await cloud.skip(40_000)
  expect(office()).toBe(false)
  await cloud.skip(20_000)
  expect(office()).toBe(true)

  await cloud.skip(180_000)
  cloud.faults.drop()
  await cloud.skip(30_000)
  expect(typesOf(await (await dial(cloud)).take()).at(-1)).toBe('catchup')
})
