import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import * as audio from './audio-context'
import { initSfx, SFX } from './sfx'

/** A phone's audio, which does what no desktop engine can be made to do. */
class PhoneContext extends AudioContext {
  static wakes = true
  told: AudioContextState = 'suspended'
  wedged = false

  override get state() {
    return this.told
  }
  override get currentTime() {
    return this.wedged ? 0 : Date.now()
  }
  override async resume() {
    if (PhoneContext.wakes) this.told = 'running'
    else await new Promise(() => {})
  }
  override async suspend() {
    this.told = 'suspended'
  }
  override async close() {
    this.told = 'closed'
    void super.close()
  }
}

const world = { native: false, micInUse: false, voiceDue: false, touchMic: vi.fn(async () => {}), onRest: vi.fn() }

async function resume(): Promise<boolean> {
  const [running] = await Promise.all([audio.resumeIfNeeded(), vi.advanceTimersByTimeAsync(9000)])
  return running
}

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('AudioContext', PhoneContext)
  PhoneContext.wakes = true
  Object.assign(world, { native: false, micInUse: false, voiceDue: false }).touchMic.mockClear()
  audio.initAudioContext({
    ...world,
    nativeOwns: () => world.native,
    micInUse: () => world.micInUse,
    voiceDue: () => world.voiceDue,
  })
})

afterEach(() => {
  audio.closeCtx()
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

test.for([
  ['suspended', 0],
  ['interrupted', 1],
  ['closed', 1],
] as const)('a context that is %s costs %i new ones', async ([told, made]) => {
  Object.assign(audio.ensureCtx() ?? {}, { told })
  const before = audio.ctxGen
  expect([await resume(), audio.ctxGen - before]).toEqual([true, made])
})

test('a context that never answers is replaced once, and the tap gets its answer', async () => {
  PhoneContext.wakes = false
  const first = audio.ensureCtx()
  const before = audio.ctxGen
  expect([await resume(), audio.ctxGen - before, first?.state]).toEqual([false, 1, 'closed'])
})

test.for([
  { wedged: true, call: 'no', resets: 1 },
  { wedged: false, call: 'no', resets: 0 },
  { wedged: true, call: 'starting', resets: 0 },
  { wedged: true, call: 'starting during the probe', resets: 0 },
])('the probe takes the microphone $resets times (wedged: $wedged, call: $call)', async ({ wedged, call, resets }) => {
  Object.assign(audio.ensureCtx() ?? {}, { wedged })
  audio.markAudioMaybeWedged()
  world.micInUse = call === 'starting'
  setTimeout(() => Object.assign(world, { micInUse: call !== 'no' }), 30)
  expect([await resume(), await resume()]).toEqual([true, true])
  expect(world.touchMic).toHaveBeenCalledTimes(resets)
})

test('from the hand-over on the page makes no context, until the shell gives the audio back', async () => {
  const ours = audio.ensureCtx()
  const handedOver = audio.yieldCtxToNative()
  expect([audio.ensureCtx(), await handedOver, ours?.state]).toEqual([null, true, 'closed'])
  world.native = true
  audio.setWebAudioNativeClaimPending(false)
  expect([audio.f32toBuf(new Float32Array(9), 16_000), await resume(), audio.getCtx()]).toEqual([null, false, null])
  world.native = false
  expect(await resume()).toBe(true)
})

test('tones that nobody could hear are not made up for when the context wakes', () => {
  initSfx(audio.toneCtx)
  const notes = vi.spyOn(OscillatorNode.prototype, 'start')
  PhoneContext.wakes = false
  const context = audio.ensureCtx()
  SFX.receive()
  SFX.receive()
  expect(notes).not.toHaveBeenCalled()
  Object.assign(context ?? {}, { told: 'running' })
  SFX.receive()
  expect(notes).toHaveBeenCalledTimes(2)
})

test('some seconds after the last voice the audio rests; a tone, a reply and a tap each wake it', async () => {
  initSfx(audio.toneCtx)
  const context = audio.ensureCtx()
  world.voiceDue = true
  await vi.advanceTimersByTimeAsync(60_000)
  expect([context?.state, world.onRest.mock.calls.length]).toEqual(['running', 0])

  for (const wake of [SFX.receive, audio.ensureCtx, audio.ctxRunsSoon, resume]) {
    world.voiceDue = false
    await vi.advanceTimersByTimeAsync(20_000)
    expect([context?.state, audio.ctxRunning()]).toEqual(['suspended', false])
    await wake()
    expect([audio.getCtx(), audio.ctxRunning()]).toEqual([context, true])
  }
})

test('a context that wakes mute takes no voice; the next tap replaces it', async () => {
  const context = audio.ensureCtx()
  await vi.advanceTimersByTimeAsync(20_000)
  Object.assign(context ?? {}, { wedged: true })
  const [runs] = await Promise.all([audio.ctxRunsSoon(), vi.advanceTimersByTimeAsync(9000)])
  expect([runs, context?.state]).toEqual([false, 'running'])
  expect([await resume(), audio.getCtx() === context]).toEqual([true, false])
})
