import { expect } from 'vitest'
import { connect, dial, request, test, typesOf } from '../tests/support/plain-client'

test('a new line hears how things stand, in order', async ({ cloud }) => {
  cloud.me.historyWindow = 2
  for (const text of ['a', 'b', 'c']) cloud.say('assistant', text)
  const frames = await (await dial(cloud, { rsid: 'x' })).take()

  expect([...new Set(typesOf(frames))].join(' ')).toBe(
    'ready resume history history_removed dashboard brain_settings slash_commands feed_init agent_helpers_sync ' +
      'dispatch_live_sync ask_sync',
  )
  expect(frames[1]).toEqual({ type: 'resume', ep: expect.any(String), rs: 0, n: 0 })
  expect(frames[2]).toMatchObject({ entries: [{ text: 'b' }, { text: 'c' }], floor: '2', resetEpochs: {} })
  expect(frames[4]).toMatchObject({ master: { id: 'assistant' }, mcpEndpoints: [], modelSwitch: true })
})

test('a bad token is let in and refused by close code', async ({ cloud }) => {
  const revoked = cloud.token()
  cloud.faults.token({ revoke: true })
  const end = cloud.faults.token({ expired: true })
  const expired = cloud.token()
  end()
  const forged = `${cloud.token().split('.')[0]}.${revoked.split('.')[1]}`

  for (const t of ['', 'nonsense', forged, expired, revoked])
    expect(await (await dial(cloud, { t })).closed).toBe('1008 auth')
  expect(typesOf(await (await dial(cloud)).take())).toContain('ready')
})

test('an anonymous device gets its pong, and no answer to its lines', async ({ cloud }) => {
  const { token } = await request(cloud, '/auth/anon', {})
  const client = await connect(cloud, { t: String(token) })
  await client.type('hello')
  client.send({ type: 'ping' })
  expect(typesOf(await client.take())).toEqual(['pong'])
})

test('a field outside its list is journalled; junk and unknown names are ignored', async ({ cloud, client }) => {
  client.send({ type: 'set_lang', lang: 'es', mood: 'fine' })
  for (const junk of ['{', 'null', '{"type":"constructor"}', '{"type":"set_speak","on":1}']) client.socket.send(junk)
  expect(await client.take()).toEqual([])
  expect(cloud.journal.of('extra')).toEqual([{ kind: 'extra', type: 'set_lang', fields: ['mood'] }])
  expect(cloud.me.lang).toBe('es')
})

test('a dashboard comes every 3 s, and on request at most every 5 s', async ({ cloud, client }) => {
  client.send({ type: 'dash_pull' })
  client.send({ type: 'dash_pull' })
  expect(await client.take('dashboard')).toHaveLength(1)
  await cloud.skip(6000)
  client.send({ type: 'dash_pull' })
  expect(await client.take('dashboard')).toHaveLength(3)
})

test('a turn goes on while the line is down, and the rest of it is replayed', async ({ cloud, client }) => {
  const rsep = String((await cloud.until('resume')).ep)
  await client.type('hi')
  cloud.faults.drop()
  expect(await client.closed).toBe('1006')
  await cloud.skip(1000)

  const back = await dial(cloud, { rsid: 'one', rsep, rs: '1' })
  expect((await back.take()).slice(1, 5)).toMatchObject([
    { type: 'resume', ep: rsep, rs: 3, n: 2 },
    { type: 'cctext', rs: 2, replay: 1 },
    { type: 'reply_end', rs: 3, replay: 1 },
    { type: 'history' },
  ])
})

test.for(['forgotten', 'restarted', 'too late', 'overrun'])(
  'a slot that is %s is a gap',
  async (why, { cloud, client }) => {
    const rsep = String((await cloud.until('resume')).ep)
    cloud.script((turn) => {
      for (let i = 0; i < (why === 'overrun' ? 400 : 1); i++) turn.say(`${i}`)
    })
    await client.type('hi')
    cloud.faults.drop()
    if (why === 'forgotten') cloud.faults.gap(client)
    if (why === 'restarted') cloud.faults.restart()
    if (why === 'too late') await cloud.skip(301_000)

    const back = await dial(cloud, { rsid: 'one', rsep, rs: '1' })
    expect(await back.take('resume', 'cctext')).toMatchObject([{ n: 0, gap: true }])
  },
)

test('an app that came back after a restart is not forgotten with its old slot', async ({ cloud, client }) => {
  cloud.faults.restart()
  const back = await connect(cloud, { rsid: client.name })
  await cloud.skip(301_000)
  cloud.say('assistant', 'Still there?')
  expect(await back.take('history')).toHaveLength(1)
})

test("an agent's steps go to those who look at it, the latest at once", async ({ cloud, client }) => {
  client.send({ type: 'client_presence', device: 'phone', visible: true, view: 'assistant' })
  await client.type('go', 'agent:atlas')
  await cloud.skip(1000)
  expect(await client.take('agent_tool_event')).toEqual([])
  client.send({ type: 'client_presence', device: 'phone', visible: true, view: 'agent:atlas' })
  expect(await client.take('agent_tool_event')).toMatchObject([{ seq: 2, toolName: 'Read' }])
})

test('settings reach every device, and can be taken back', async ({ cloud, client }) => {
  const other = await connect(cloud)
  async function dashboardAfter(...frames: Record<string, unknown>[]) {
    frames.forEach(client.send)
    await client.settle()
    return (await other.take('dashboard')).at(-1)
  }

  expect(
    await dashboardAfter(
      { type: 'set_speech_lang', lang: 'ko' },
      { type: 'set_speak', brain: 'master', on: false },
      { type: 'set_agent_name', agentId: 'nova', name: '  Star ' },
      { type: 'set_brain', brain: 'agent:nova' },
      { type: 'set_assistant_brain', agentId: 'nova' },
    ),
  ).toMatchObject({
    speechLang: 'ko',
    speakOff: ['assistant'],
    activeAssistant: 'agent:nova',
    assistantBrain: { agentId: 'nova', name: 'Star' },
  })
  expect(await cloud.until('brain_switched')).toMatchObject({ brain: 'agent:nova', name: 'Star' })

  const undone = await dashboardAfter(
    { type: 'set_speech_lang', lang: 'auto' },
    { type: 'set_speak', brain: 'assistant', on: true },
    { type: 'set_agent_name', agentId: 'nova', name: '' },
    { type: 'set_assistant_brain', agentId: null },
  )
  expect(JSON.stringify(undone)).not.toMatch(/speechLang|speakOff|Star|"assistantBrain":\{/)
})

test("a device's own language never replaces a chosen one", async ({ cloud, client }) => {
  client.send({ type: 'set_lang', lang: 'es' })
  client.send({ type: 'set_lang', lang: 'ko', auto: true })
  await client.type('hola')
  await cloud.skip(1000)
  expect(cloud.texts('assistant')[1]).toContain('escribe help')
})
