import { expect } from 'vitest'
import { test } from '../tests/support/plain-client'
import { agentOfThread, agentsOf } from './store'

const STUDIO = { type: 'set_computer_agent', computerId: 'studio', agentKind: 'claude-code' }

test('a change reaches the instance that it names, and waits for the task in hand', async ({ cloud, client }) => {
  cloud.changeAgent('iris', { busy: true })
  client.send({ ...STUDIO, action: 'setperm', perm: 'read', instanceId: '2' })
  client.send({ ...STUDIO, action: 'setcwd', cwd: '/elsewhere', instanceId: '9' })
  expect(await client.take('set_computer_agent_result')).toMatchObject([
    { ok: true, computerId: 'studio', instanceId: '2', permDeferred: true },
    { ok: false, error: expect.any(String) },
  ])
  expect(agentsOf(cloud.me).map(({ permTier }) => permTier)).toEqual(['net', 'net', 'read', 'net', 'net'])
})

test('agents come and go, but not on a computer that is offline', async ({ cloud, client }) => {
  client.send({ ...STUDIO, action: 'add', name: 'Vega', reqId: 'r1' })
  client.send({ ...STUDIO, action: 'remove', instanceId: '1' })
  expect(await client.take('set_computer_agent_result')).toMatchObject([{ reqId: 'r1', instanceId: '3' }, { ok: true }])
  cloud.change(({ computers }) => Object.assign(computers[0] ?? {}, { online: false }))
  client.send({ ...STUDIO, action: 'remove', instanceId: '2' })
  expect(await client.take('error')).toMatchObject([{ where: 'set_computer_agent' }])
  expect(agentsOf(cloud.me).map(({ name }) => name)).toEqual(['Nova', 'Iris', 'Vega', 'Juno', 'Otto'])
})

test.for([
  ['studio', ['app-managed']],
  ['office', ['downloading', 'restarting', 'uptodate']],
] as const)('the connector of %s answers an update with %j', async ([computerId, states], { cloud, client }) => {
  client.send({ type: 'connector_update', computerId })
  await client.settle()
  await cloud.skip(5000)
  expect((await client.take('connector_update_status')).map(({ state }) => state)).toEqual(states)
})

test.for([
  ['claude-sonnet-4-5', undefined],
  ['', undefined],
  ['gpt-5', 'model_not_supported'],
  ['claude; rm', 'sanitize_rejected'],
] as const)('the model "%s" for Claude Code: %s', async ([modelId, reason], { cloud, client }) => {
  client.send({ type: 'set_model', brain: 'agent:atlas', modelId })
  const [result] = await client.take('set_model_result')
  expect([result?.ok, result?.reason]).toEqual([!reason, reason])
  expect(agentOfThread(cloud.me, 'agent:atlas')?.selectedModel).toBe(reason ? '' : modelId)
})

test('a compaction leaves the context unread until the next turn; a stopped one leaves it be', async ({
  cloud,
  client,
}) => {
  const atlas = agentOfThread(cloud.me, 'agent:atlas')
  client.send({ type: 'text', text: '/compact', brain: 'agent:atlas' })
  client.send({ type: 'barge_in', brain: 'agent:atlas' })
  await client.settle()
  expect([atlas?.compacting, atlas?.usage?.ctx]).toEqual([undefined, 88_900])

  await client.type('/compact', 'agent:atlas')
  expect(atlas?.compacting).toBe(1)
  await cloud.skip(5000)
  expect([atlas?.compacting, atlas?.usage, cloud.me.entries.at(-1)?.kind]).toEqual([
    undefined,
    { mark: 'compact' },
    'compact',
  ])

  await client.type('go on', 'agent:atlas')
  await cloud.skip(60_000)
  expect(atlas?.usage?.mark).toBeUndefined()
  expect(atlas?.usage?.ctx).toBeLessThan(88_900)
})
