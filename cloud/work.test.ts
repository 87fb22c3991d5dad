/*
 * Exercises what goes on beside the turns: diffs, the agents' edits, open questions and the
 * confirmation of a stop-all. The first test calls the comparison directly; the others let the
 * simulated cloud run on its clock and read its frames and entries. Two of them connect another
 * device later, which must be told what it missed.
 */
import { expect } from 'vitest'
import { dial, test } from '../tests/support/plain-client'
import { hunksBetween } from './work/edits'

const tenLines = Array.from('abcdefghij', (letter) => `${letter}\n`).join('')

test('a diff keeps three lines around each change, and numbers both sides', () => {
  expect(hunksBetween(tenLines, `${tenLines.replace('a', 'A\nA2')}k\n`)).toEqual([
    { os: 1, ol: 4, ns: 1, nl: 5, lines: ['-a', '+A', '+A2', ' b', ' c', ' d'] },
    { os: 8, ol: 3, ns: 9, nl: 4, lines: [' h', ' i', ' j', '+k'] },
  ])
  // The old side has no lines, so its start is 0, the line before the place.
  expect(hunksBetween('', 'a\n')).toEqual([{ os: 0, ol: 0, ns: 1, nl: 1, lines: ['+a'] }])
  expect(hunksBetween(tenLines, tenLines)).toEqual([])
})

test('every edit of Atlas changes something, round after round, and can be fetched', async ({ cloud, client }) => {
  cloud.life(true)
  await cloud.skip(750_000)
  const edits = cloud.me.entries.flatMap(({ work }) => work?.steps ?? []).filter(({ u }) => u)
  expect(edits.filter(({ add, del }) => !add && !del)).toEqual([])
  expect(await client.take('agent_ack')).toHaveLength(1)

  client.send({ type: 'diff_fetch', agentId: 'atlas', reqId: 'd', ids: [edits[0]?.u, 'forgotten'] })
  // Items come back in the order asked, one for each id, known or not.
  expect(await client.take('diff_result')).toMatchObject([
    { items: [{ st: 'ok', path: 'index.html' }, { st: 'gone' }] },
  ])
})

// The boolean true permits the deletion; the string "true" counts as a no.
test.for([
  [true, 'are deleted'],
  ['true', 'stay where they are'],
] as const)('Iris reports what the answer %j meant', async ([allow, report], { cloud, client }) => {
  cloud.life(true)
  await cloud.skip(181_000)
  const { reqId } = await cloud.until('ultra_ask_human')
  expect(await (await dial(cloud)).take('ultra_ask_human', 'ask_sync')).toMatchObject([{ reqId }, { reqIds: [reqId] }])
  client.send({ type: 'ultra_human_decision', reqId, allow })
  expect(await client.take('ask_drop')).toHaveLength(1)
  await cloud.skip(2000)
  expect(cloud.texts('agent:iris').at(-1)).toContain(report)
})

test('a question that nobody answers is a no, and leaves a notice', async ({ cloud }) => {
  const [tier, handoff] = [cloud.ask('May I?'), cloud.ask('Please sign in', 'handoff')]
  await cloud.skip(120_000)
  // The first question has lapsed by 120 seconds, while the handoff is still open; it has lapsed
  // by 600 in all.
  expect([await tier, cloud.me.work.questions.size]).toEqual([false, 1])
  await cloud.skip(480_000)
  expect([await handoff, cloud.me.entries.map(({ kind }) => kind)]).toEqual([false, ['notice', 'notice']])
})

test('a newer stop-all replaces the older, whose answer then stops nothing, also on a device that comes late', async ({
  cloud,
  client,
}) => {
  const team = cloud.background({ agentId: 'juno', kind: 'team', name: 'Figures' })
  for (const line of ['stop all', 'Stop all.']) {
    await client.type(line)
    await cloud.skip(500)
  }
  // This is the id of the older proposal. It was superseded when the second line was typed, and
  // answering it now yields "unavailable".
  const { confirmationId } = await cloud.until('stop_all_confirm')
  client.send({ type: 'stop_all_decision', confirmationId, allow: true })
  expect(await client.take('stop_all_result')).toMatchObject([{ status: 'superseded' }, { status: 'unavailable' }])
  expect(await (await dial(cloud)).take('stop_all_result')).toMatchObject([{ confirmationId, status: 'superseded' }])
  expect(team.task.state).toBe('running')
})
