/*
 * Each test sets a fault on a running cloud, lets a client or the cloud speak, and checks which
 * frames arrive or what the cloud has taken in. Faults with a time run on the cloud's clock, which
 * `cloud.skip` moves on. Others last until their count is used up, until the function they
 * returned is called, or until `reset`. The order of the steps matters, since a fault touches only
 * what passes while it is in force.
 */
import { expect } from 'vitest'
import { connect, dial, request, test, typesOf } from '../tests/support/plain-client'

// A count belongs to the fault and not to each line: the single repeat is spent on the first line
// that `b` reaches, so `other` gets it once. The first client loses `a` and sees `b` twice.
test('frames are lost, repeated and changed as often as asked, and for whom it was asked', async ({
  cloud,
  client,
}) => {
  const other = await connect(cloud, { rsid: 'two' })
  cloud.faults.lose('history', 1, client)
  cloud.faults.repeat('history', 1, 'agent:nova')
  cloud.faults.answer('history', { resetEpoch: 9 }, other)
  cloud.say('assistant', 'a')
  cloud.say('agent:nova', 'b')
  expect(await client.take()).toMatchObject([{ brain: 'agent:nova' }, { brain: 'agent:nova' }])
  expect(await other.take()).toMatchObject([{ resetEpoch: 9 }, { resetEpoch: 0 }])

  // Lost on its way up, the text never reaches the thread, so only the earlier `a` is there.
  cloud.faults.lose('text')
  await client.type('gone')
  expect(cloud.texts('assistant')).toEqual(['a'])
})

// The acknowledgement is held for 20 seconds and the end of the reply without a limit. After one
// second only the text has come; the second skip passes the 20 seconds, and `reset` frees the
// rest.
test('held frames are overtaken, and come after their time or at the end', async ({ cloud, client }) => {
  cloud.faults.hold('input_ack', 20_000)
  cloud.faults.hold('reply_end')
  const take = async () => typesOf(await client.take('input_ack', 'cctext', 'reply_end'))
  await client.type('hi')
  await cloud.skip(1000)
  expect(await take()).toEqual(['cctext'])
  await cloud.skip(20_000)
  expect(await take()).toEqual(['input_ack'])
  cloud.faults.reset()
  expect(await take()).toEqual(['reply_end'])
})

test('a silent service works on; a half-open line carries nothing, while a new one does', async ({ cloud, client }) => {
  const speak = cloud.faults.silent()
  await client.type('heard')
  expect(await client.take()).toEqual([])
  speak()
  expect(await client.take('input_ack')).toHaveLength(1)

  // Only lines that are open now go dead, so `fresh` has to connect afterwards. The ids show that
  // `unheard` was never taken in, and ending the fault cuts the old line.
  const end = cloud.faults.halfOpen()
  client.send({ type: 'text', text: 'unheard', brain: 'assistant', clientMessageId: 'u' })
  const fresh = await connect(cloud)
  await fresh.type('fresh')
  end()
  expect(await client.closed).toBe('1006')
  expect([...cloud.me.takenIds]).toEqual(['heard', 'fresh'])
})

// The text alone is 25,000 characters, at least five seconds at this rate, so nothing has arrived
// after 4.9. The ping waits behind it, which is why `pong` comes last.
test('a slow line carries everything in its order, each way in its own time', async ({ cloud, client }) => {
  cloud.faults.slowLine(5000, client)
  await client.type('long '.repeat(5000))
  client.send({ type: 'ping' })
  await client.settle()
  await cloud.skip(4900)
  expect(cloud.me.takenIds.size).toBe(0)
  await cloud.skip(60_000)
  expect(typesOf(await client.take('pong', 'input_ack'))).toEqual(['input_ack', 'pong'])
})

// The first connection uses up the count, so the second gets its `ready`.
test('a refused connection is cut after the handshake', async ({ cloud }) => {
  cloud.faults.refuse(1)
  expect(await (await dial(cloud)).closed).toBe('1006')
  expect(cloud.journal.frames('ready')).toEqual([])
  expect(await (await dial(cloud)).take('ready')).toHaveLength(1)
})

test('a stopped turn talks on', async ({ cloud, client }) => {
  await client.type('slow')
  await client.take()
  cloud.faults.late()
  client.send({ type: 'barge_in', brain: 'assistant' })
  expect(await client.take('reply_end', 'cctext')).toMatchObject([{ type: 'reply_end' }, { turn: 1 }, { turn: 1 }])
})

// The second that passes first leaves a dashboard old enough to be found 500 ms back, from before
// `atlas` was busy.
test('an old dashboard, and a clock that is off', async ({ cloud, client }) => {
  await cloud.skip(1000)
  cloud.faults.old(500)
  cloud.changeAgent('atlas', { busy: true })
  const [stale] = await client.take()
  expect(JSON.stringify(stale)).not.toContain('"busy":true')

  cloud.faults.clock(3_600_000)
  // An empty change is enough to bring a new dashboard. Its time is an hour ahead and the stale
  // one's was 500 ms behind, hence at least 3,600,500 between them.
  cloud.change(() => {})
  const [ahead] = await client.take()
  expect(Number(ahead?.ts) - Number(stale?.ts)).toBeGreaterThanOrEqual(3_600_500)
})

test('an endpoint fails or hangs until the fault is over', async ({ cloud }) => {
  const token = cloud.token()
  const me = () => request(cloud, '/auth/me', {}, token)
  cloud.faults.http('/auth/me', { status: 503, body: { reason: 'draining' }, times: 1 })
  expect(await me()).toEqual({ status: 503, reason: 'draining' })

  const end = cloud.faults.http(/^\/auth/, { hang: true })
  const hanging = me()
  // The fault may end only once the second request has arrived; otherwise nothing would have been
  // hanging. The renewal is set before the release, so the freed request already answers with a
  // new token.
  await expect.poll(() => cloud.journal.of('request')).toHaveLength(2)
  cloud.faults.token({ renew: true })
  end()
  expect(await hanging).toMatchObject({ status: 200, token: expect.not.stringContaining(token) })
})

// Both faults match the `pong`. The one set last ends first, and the frame must then arrive
// exactly once, not land in a queue that has already been emptied.
test('a frame that one fault lets go is not caught by another that has ended', async ({ cloud, client }) => {
  const letGo = cloud.faults.hold('pong')
  const speak = cloud.faults.silent()
  client.send({ type: 'ping' })
  await client.settle()
  speak()
  letGo()
  expect(await client.take('pong')).toHaveLength(1)
})
