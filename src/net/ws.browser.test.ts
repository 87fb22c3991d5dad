import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { bumpIdentityGeneration } from '@/util/identity'
import {
  FakeSocket,
  openLine,
  openWithoutHistory,
  socketAfter,
  sockets,
  tokenOf,
  useFakeLine,
} from '../../tests/support/fake-line'
import { backendToken, getBackend, saveBackend, wsUrl } from './backend'
import { onResumeGap } from './resume'
import * as ws from './ws'

let states: string[] = []
let frames: unknown[] = []
const sendFailed = vi.fn()

useFakeLine()
beforeEach(() => {
  states = []
  frames = []
  sendFailed.mockClear()
  ws.onStateChange((state, detail) => states.push([state, ...Object.values(detail ?? {})].join(' ')))
  ws.setOnMessage((_, frame) => frames.push(frame))
  ws.setSendFail(sendFailed)
})

const freezeFor = (ms: number) => vi.setSystemTime(Date.now() + ms)

describe('connecting', () => {
  test('an open socket is greeted, and only `ready` counts as connected', async () => {
    void ws.connect()
    void ws.connect()
    const socket = await socketAfter()
    socket.open()
    await ws.connect()
    expect(socket.sent.map(({ type }) => type)).toEqual(['set_lang', 'client_presence'])
    expect(states).toEqual([])

    socket.say({ type: 'ready', uid: 'ann' })
    expect(states).toEqual(['connected'])
    expect(sockets).toHaveLength(1)
  })

  test.each([
    ['taken over with all that came', 'ann', FakeSocket.OPEN],
    ['closed when somebody else is here by now', 'ben', FakeSocket.OPEN],
    ['replaced when it has closed', 'ann', FakeSocket.CLOSED],
  ])('the line that the page opened before the app ran is %s', async (_, person, readyState) => {
    const instance = `w-${person}-${readyState}`
    const events = [new Event('open'), new MessageEvent('message', { data: '{"type":"ready","uid":"ann"}' })]
    window.firstLine = { address: wsUrl(), instance, socket: new WebSocket(wsUrl()), events }
    const first = await socketAfter()
    first.readyState = readyState
    saveBackend({ mode: 'cloud', token: tokenOf(person) })
    await ws.connect()

    const isTaken = person === 'ann' && readyState === FakeSocket.OPEN
    expect(sockets).toHaveLength(isTaken ? 1 : 2)
    expect([states, first.framesOf('set_lang').length, first.readyState]).toEqual(
      isTaken ? [['connected'], 1, FakeSocket.OPEN] : [[], 0, FakeSocket.CLOSED],
    )
    // The cloud keeps what this page may miss under the name of its first line.
    ws.forceReconnect()
    expect((await socketAfter()).query.get('rsid') === instance).toBe(isTaken)
  })

  test('a handshake that gets no answer is given up after 20 s', async () => {
    void ws.connect()
    const hanging = await socketAfter()
    expect(await socketAfter(19_999)).toBe(hanging)
    expect(await socketAfter(1)).not.toBe(hanging)
    expect(states).toEqual(['blip', 'connecting'])
  })

  test('a drop is reported and mended after 800 ms; the old socket is not heard again', async () => {
    const old = await openLine()
    old.hangUp(1012)
    expect(states).toEqual(['connected', 'blip 1012', 'connecting'])
    expect(await socketAfter(799)).toBe(old)
    expect(await socketAfter(1)).not.toBe(old)

    old.say({ type: 'ready', uid: 'ann' })
    old.hangUp(1008)
    expect(states).toHaveLength(3)
  })

  test('a send on a closing socket does not swallow the news of the drop', async () => {
    const old = await openLine()
    old.readyState = FakeSocket.CLOSING
    expect(ws.wsSendUser({ type: 'barge_in' })).toBe(false)
    expect(await socketAfter()).not.toBe(old)
    expect(states).toEqual(['connected', 'blip', 'connecting'])
    expect(sendFailed).toHaveBeenCalledOnce()
  })

  test('nothing comes back by itself when no connection is wanted', async () => {
    const socket = await openLine()
    ws.setActiveGetter(() => false)
    socket.hangUp()
    ws.wsSend({ type: 'dash_pull' })
    dispatchEvent(new Event('online'))
    expect(await socketAfter(120_000)).toBe(socket)
    expect(states).toEqual(['connected', 'blip 1006'])
  })

  test('an attempt that was called off while it fetched its token opens nothing, and keeps no late token', async () => {
    saveBackend({ mode: 'cloud' })
    let answer = (_: Response) => {}
    vi.stubGlobal('fetch', () => new Promise((resolve) => (answer = resolve)))
    const attempt = ws.connect()
    ws.disconnect()
    saveBackend({ mode: 'cloud', token: tokenOf('bob') })
    answer(Response.json({ token: tokenOf('anonymous') }))
    await attempt
    expect(sockets).toEqual([])
    expect(backendToken()).toBe(tokenOf('bob'))
  })

  test('an address that cannot be built ends the attempt and blocks no later one', async () => {
    saveBackend({ mode: 'local' })
    await ws.connect()
    expect(states).toEqual(['offline'])
    saveBackend({ mode: 'local', endpoint: 'box:81' })
    await ws.connect()
    expect(sockets).toHaveLength(1)
  })
})

describe('while the browser says "offline"', () => {
  const setOnLine = (onLine: boolean) => {
    vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(onLine)
    dispatchEvent(new Event(onLine ? 'online' : 'offline'))
  }

  /** Every attempt fails, and the user sends something every second. */
  async function failFor(seconds: number): Promise<void> {
    for (let second = 0; second < seconds; second++) {
      sockets.at(-1)?.hangUp()
      ws.wsSend({ type: 'dash_pull' })
      await socketAfter(1000)
    }
    sockets.at(-1)?.hangUp()
  }

  test('a service that can be reached is reached at once, and as quickly as ever after a drop', async () => {
    setOnLine(false)
    await openLine()
    await failFor(60)
    const found = await socketAfter(30_000)
    found.open()
    found.hangUp()
    expect(await socketAfter(800)).not.toBe(found)
  })

  test('attempts stay below what the browser punishes, and the network is used the moment it is back', async () => {
    await openLine()
    setOnLine(false)
    await failFor(240)
    expect(sockets.length - 1).toBe(11)

    setOnLine(true)
    expect((await socketAfter()).readyState).toBe(FakeSocket.CONNECTING)
  })

  test.each([true, false])('an open line is asked (answers: %s)', async (answers) => {
    const socket = await openLine()
    setOnLine(false)
    if (answers) socket.say({ type: 'pong' })
    await socketAfter(5000)
    expect(states).toEqual(answers ? ['connected'] : ['connected', 'blip', 'connecting'])
  })
})

describe('refusals', () => {
  beforeEach(() => {
    vi.stubGlobal('fetch', async () => ({ status: 200, json: async () => ({ token: tokenOf('ann', 'minted') }) }))
  })

  test('the fourth in a row gives up', async () => {
    await openLine()
    for (let refusal = 0; refusal < 4; refusal++) (await socketAfter(1200)).hangUp(1008)
    await socketAfter(120_000)
    expect(states).toEqual(['connected', 'reauth', 'reauth', 'reauth', 'offline true'])
    expect(sockets).toHaveLength(4)
    expect(ws.isBadAuth()).toBe(true)
  })

  test('in the local mode the first gives up', async () => {
    saveBackend({ mode: 'local', endpoint: 'box', token: tokenOf('ann') })
    ;(await openLine()).hangUp(1008, 'verify_required')
    expect(states).toEqual(['connected', 'offline true'])
    expect(backendToken()).toBe(tokenOf('ann'))
  })

  test('a token that may only verify is handed to the gate before `reauth`', async () => {
    addEventListener('ew:verify-required', (event) => states.push(Reflect.get(event, 'detail').token), { once: true })
    ;(await openLine()).hangUp(1008, 'verify_required')
    expect(states).toEqual(['connected', tokenOf('ann'), 'reauth'])
    expect(backendToken()).toBe('')
  })

  test.each([
    ['the same user is taken over', tokenOf('ann', 'newer'), 'connecting', tokenOf('ann', 'newer')],
    ['somebody else is not', tokenOf('bob'), 'reauth', ''],
  ])("another tab's token of %s", async (_, stored, state, token) => {
    const socket = await openLine()
    localStorage.setItem('ew_backend', JSON.stringify({ mode: 'cloud', token: stored }))
    socket.hangUp(1008)
    expect(states).toEqual(['connected', state])
    expect(backendToken()).toBe(token)
  })
})

describe('a line that only looks open', () => {
  test('is dropped at the third unanswered ping; one that answers is kept', async () => {
    const socket = await openLine()
    for (let tick = 0; tick < 5; tick++) (await socketAfter(20_000)).say({ type: 'pong' })
    expect(await socketAfter(59_999)).toBe(socket)
    expect(await socketAfter(1)).not.toBe(socket)
    expect(states).toEqual(['connected', 'blip', 'connecting'])
  })

  test('is kept while anything arrives, or leaves that had to wait', async () => {
    const socket = await openLine()
    for (let tick = 0; tick < 5; tick++) (await socketAfter(20_000)).say({ type: 'dashboard' })
    for (socket.bufferedAmount = 600; socket.bufferedAmount > 0; socket.bufferedAmount -= 100) {
      expect(await socketAfter(20_000)).toBe(socket)
    }
    const probed = vi.fn()
    socket.bufferedAmount = 600
    ws.probeAlive(5000, probed)
    socket.bufferedAmount = 500
    await socketAfter(5000)
    expect(probed).toHaveBeenCalledWith(true)
    expect(await socketAfter(80_000)).not.toBe(socket)
  })

  test.each([
    [80_000, 15_000],
    [900_000, 20_000],
  ])('has some time for the %i bytes that it was handed', async (bytes, ms) => {
    const socket = await openLine()
    vi.spyOn(socket, 'send').mockImplementationOnce(() => {
      socket.bufferedAmount = bytes
    })
    ws.wsSend({ type: 'text', text: 'long' })
    const probed = vi.fn()
    ws.probeAlive(5000, probed)
    // The device has taken it over, which proves nothing, and nobody sees it leave.
    socket.bufferedAmount = 0
    await socketAfter(ms - 1)
    expect(probed).not.toHaveBeenCalled()
    await socketAfter(1)
    expect(probed).toHaveBeenCalledWith(false)
  })

  test('is not judged by a probe while its first history may be on the way, and the next has more time', async () => {
    const quiet = await openWithoutHistory()
    ws.probeAlive()
    expect(await socketAfter(59_000)).toBe(quiet)
    expect(await socketAfter(1000)).not.toBe(quiet)
    const slow = await openWithoutHistory()
    expect(await socketAfter(99_000)).toBe(slow)
    slow.say({ type: 'history' })
    expect(await socketAfter(61_000)).not.toBe(slow)
  })

  test.each([
    ['the network was gone', () => dispatchEvent(new Event('online'))],
    ['the page slept', () => freezeFor(120_000)],
  ])('is not trusted to bring its first history after %s', async (_, happens) => {
    const socket = await openWithoutHistory()
    happens()
    expect(await socketAfter(25_000)).not.toBe(socket)
  })

  test.each([true, false])('after a freeze it is asked, not judged (answers: %s)', async (answers) => {
    const socket = await openLine()
    freezeFor(120_000)
    expect(await socketAfter(24_999)).toBe(socket)
    if (answers) socket.say({ type: 'dashboard' })
    expect((await socketAfter(1)) === socket).toBe(answers)
  })

  test('probes share one ping and one verdict, and a window that was slept through is repeated', async () => {
    const socket = await openLine()
    const verdicts: unknown[] = []
    ws.probeAlive(0, (alive) => verdicts.push(alive))
    ws.probeAlive(10, (alive) => verdicts.push(alive))
    expect(socket.framesOf('ping')).toHaveLength(1)

    freezeFor(3001)
    await socketAfter(5000)
    expect(verdicts).toEqual([])
    await socketAfter(5000)
    expect(verdicts).toEqual([false, false])
  })

  test('a probe whose socket goes away gets no verdict', async () => {
    await openLine()
    const verdict = vi.fn()
    ws.probeAlive(5000, verdict)
    ws.disconnect()
    expect(ws.probeAlive(5000, verdict)).toBe(false)
    expect(verdict.mock.calls).toEqual([[null], [null]])
  })
})

test('resume: a replay fills only the hole, and a gap moves the cursor', async () => {
  const gap = vi.fn()
  onResumeGap(gap)
  const first = await openLine()
  first.say({ type: 'resume', ep: 'e 1', rs: 4, n: 0 })
  first.say({ type: 'cctext', rs: 5 })
  first.hangUp()
  freezeFor(1)
  ws.wsSend({ type: 'text', text: 'still there?' })

  const second = await socketAfter()
  expect(Object.fromEntries(second.query)).toMatchObject({
    rsid: first.query.get('rsid'),
    rsep: 'e 1',
    rs: '5',
    rsq: '1',
  })
  frames = []
  second.say({ type: 'resume', ep: 'e 1', rs: 6, n: 2 })
  for (const rs of [5, 6]) second.say({ type: 'cctext', rs, replay: 1 })
  expect(frames).toEqual([{ type: 'cctext', rs: 6, replay: 1 }])
  expect(gap).not.toHaveBeenCalled()

  second.say({ type: 'resume', ep: 'e 1', rs: 2, n: 0, gap: true })
  const { query } = await openLine()
  expect([query.get('rs'), query.get('rsq')]).toEqual(['2', null])
  expect(gap).toHaveBeenCalledOnce()
})

test('presence names the open thread, and only when something changed', async () => {
  Object.assign(document.body.dataset, { tab: 'chat', screen: 'list' })
  const socket = await openLine()
  ws.setPresenceThread('agent:atlas')
  document.body.dataset.screen = 'chat'
  await socketAfter()
  ws.setPresenceThread('agent:atlas')
  expect(socket.framesOf('client_presence').map(({ view }) => view)).toEqual(['', 'agent:atlas'])
  expect((await openLine()).framesOf('client_presence')).toHaveLength(1)
})

describe('own keys', () => {
  test('a waiting key is not displaced, and goes out until an accepted line has delivered it', async () => {
    ws.sendByoKeyOnce({ key: 'sk-1', provider: 'p' })
    void ws.connect()
    const refused = await socketAfter()
    refused.open()
    refused.hangUp()
    expect(refused.framesOf('byo_key')).toEqual([])
    ws.sendByoSwitchOnce({ provider: 'p', model: 'm' })
    ws.sendByoSwitchOnce({ provider: 'q' })
    expect(ws.sendByoForget('r', true)).toBe(false)
    const key = { type: 'byo_key', key: 'sk-1', provider: 'p', model: 'm' }
    const change = { type: 'byo_key', key: '', intent: 'switch', provider: 'q', model: '' }
    expect((await openLine()).framesOf('byo_key')).toEqual([key, change])
    const sound = await openLine()
    expect(sound.framesOf('byo_key')).toEqual([key])
    sound.say({ type: 'pong' })
    expect((await openLine()).framesOf('byo_key')).toEqual([])
  })

  test('keys of two providers are both saved, and the last one is used', async () => {
    await openLine()
    for (const key of ['sk-0', 'sk-1']) ws.sendByoKeyOnce({ key, provider: 'p' })
    ws.sendByoKeyOnce({ key: 'sk-2', provider: 'q' })
    const second = await openLine()
    expect(second.framesOf('byo_key').map(({ key }) => key)).toEqual(['sk-1', 'sk-2'])
    ws.sendByoSwitchOnce({ provider: 'p' })
    expect((await openLine()).framesOf('byo_key').map(({ key }) => key)).toEqual(['sk-2', 'sk-1'])
  })

  test.each([
    ['the choice of the included quota', ws.sendByoClearOnce],
    ['its deletion', () => ws.sendByoForget('p', true)],
  ])('a key that was lost does not come back after %s', async (_, end) => {
    await openLine()
    ws.sendByoKeyOnce({ key: 'sk-1', provider: 'p' })
    end()
    expect((await openLine()).framesOf('byo_key')).toEqual([])
  })

  test('it does not go out for the next person', async () => {
    ws.sendByoKeyOnce({ key: 'sk-1' })
    ws.resetTransportIdentity()
    expect((await openLine()).framesOf('byo_key')).toEqual([])
  })

  test('one that an older version stored leaves the device', async () => {
    saveBackend({ mode: 'byo', token: tokenOf('ann'), key: 'sk-old' })
    expect((await openLine()).framesOf('byo_key')).toEqual([{ type: 'byo_key', key: 'sk-old' }])
    expect(JSON.stringify([getBackend(), localStorage])).not.toContain('sk-old')
  })
})

describe('during a native call', () => {
  const frame = { type: 'barge_in', brain: 'assistant' } as const
  const after = (ms: number, answer: unknown) => () => new Promise((resolve) => setTimeout(resolve, ms, answer))
  beforeEach(() => void vi.spyOn(console, 'debug').mockReturnValue())
  afterEach(ws.releaseNativeTransport)

  test.each<[string, () => unknown, boolean]>([
    ['nothing', () => {}, true],
    ['false', () => false, false],
    ['a refusal', async () => ({ accepted: false }), false],
    ['a failure', () => Promise.reject(new Error('gone')), false],
    ['"unknown"', () => ({ unknown: true }), false],
    ['yes, but late', after(20_000, true), true],
    ['yes, but too late', after(34_000, true), false],
  ])('the runtime answers %s', async (_, runtime, sent) => {
    ws.claimNativeTransport(runtime)
    const confirmed = ws.wsSendConfirmed(frame)
    await vi.advanceTimersByTimeAsync(40_000)
    expect(await confirmed).toBe(sent)
    expect(sendFailed).toHaveBeenCalledTimes(sent ? 0 : 1)
    expect(ws.wsSend(frame)).toBe(false)
    expect(sockets).toEqual([])
  })

  test('a frame whose fate is open is not sent again, not even on the socket afterwards', async () => {
    const runtime = vi.fn(after(10_000, true))
    ws.claimNativeTransport(runtime)
    const first = ws.wsSendOutcome(frame)
    ws.releaseNativeTransport()
    const socket = await openLine()
    const second = ws.wsSendConfirmed(frame)
    expect(await first).toMatchObject({ status: 'unknown' })

    await socketAfter(10_000)
    expect(await second).toBe(true)
    expect(runtime).toHaveBeenCalledOnce()
    expect(socket.framesOf('barge_in')).toEqual([])
  })

  test("one person's send does not count for the next, and raises no notice", async () => {
    ws.claimNativeTransport(after(100, true))
    const confirmed = ws.wsSendConfirmed(frame)
    bumpIdentityGeneration()
    await vi.advanceTimersByTimeAsync(100)
    expect(await confirmed).toBe(false)
    expect(sendFailed).not.toHaveBeenCalled()
  })
})
