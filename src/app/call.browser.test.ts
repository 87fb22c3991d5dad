import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { t } from '@/i18n'
import { createDetector } from '@/net/detector'
import { ctxDead, getCtx } from '@/ui/audio-context'
import { h } from '@/ui/dom'
import { initNotify } from '@/ui/notify'
import { asList, asRecord, parseJson } from '@/util/read'
import { hangUp, initCall, onPageHidden, onPageVisible, pttDown, releaseMic, startVoice } from './call'
import type { CallDeps } from './call/deps'
import { nativeCallRunning, pttRecording, running, starting } from './call-state'

vi.mock('@/net/detector', () => ({ createDetector: vi.fn(), loadDetector: async () => {} }))
vi.mock('./account', { spy: true })
vi.mock('./head-status', { spy: true })
vi.mock('./playback', { spy: true })
vi.mock('@/ui/speak-toggle', () => ({ speakGateForCall: async () => true }))

const errorLine = h('div')
const orb = h('button')
const nothing = () => {}
const NVC = {
  owns: vi.fn(() => nativeCallRunning),
  start: vi.fn(async () => false),
  stop: vi.fn(async () => true),
  takeStartFailure: vi.fn<CallDeps['NVC']['takeStartFailure']>(() => null),
  pickupCapability: () => '',
  voiceRideCapability: () => '',
  setPickup: async () => ({}),
}
const CALLKA = {
  available: vi.fn(() => false),
  held: vi.fn(() => false),
  start: vi.fn(async () => false),
  stop: async () => {},
}
initNotify(null, errorLine)
initCall({
  ...{ orb, orbLabel: h('span'), composeEl: h('div'), ta: h('textarea') },
  ...{ ensureSession: nothing, onMicInterrupted: nothing, NVC, CALLKA, NCI: { sync: nothing } },
})

const notes = () =>
  asList(parseJson(localStorage.getItem('uvra_native_terminal_diagnostics_v1'))).map((row) => asRecord(row).step)

/** The next detector. It has its microphone when the test grants it, and listens when the test says so. */
function slowDetector() {
  const [microphone, ears] = [gate(), gate()]
  const destroy = vi.fn()
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockReturnValue(microphone.passed.then(() => new MediaStream()))
  vi.mocked(createDetector).mockImplementationOnce(({ getStream }) => ({
    start: () => Promise.all([getStream(), ears.passed]).then(nothing),
    pause: nothing,
    destroy,
  }))
  return {
    destroy,
    grant: microphone.open,
    arrive() {
      microphone.open()
      ears.open()
    },
  }
}

function gate() {
  let open = nothing
  const passed = new Promise<void>((resolve) => {
    open = resolve
  })
  return { passed, open }
}

beforeEach(async () => {
  vi.resetAllMocks()
  vi.useFakeTimers()
  const account = vi.mocked(await import('./account'))
  account.blockIfNotLoggedIn.mockReturnValue(false)
  account.blockIfNoConsent.mockReturnValue(false)
  const head = vi.mocked(await import('./head-status'))
  head.renderHead.mockReturnValue()
  head.setStatus.mockReturnValue()
  head.showThreadStatus.mockReturnValue()
  vi.spyOn((await import('./playback')).SPK, 'hangup').mockReturnValue(0)
  errorLine.textContent = ''
  window.__voiceErrs = []
})
afterEach(() => releaseMic())

test('a second tap waits 3.5 s, then begins again, and what the first one brings is destroyed', async () => {
  const [first, second] = [slowDetector(), slowDetector()]
  void startVoice()
  await vi.advanceTimersByTimeAsync(3499)
  await startVoice()
  await vi.advanceTimersByTimeAsync(1)
  second.arrive()
  await startVoice()
  first.arrive()
  await vi.advanceTimersByTimeAsync(0)
  expect([running, first.destroy.mock.calls.length, second.destroy.mock.calls.length]).toEqual([true, 1, 0])
  expect(notes()).toEqual(['starting_grace', 'starting_forced_reset', 'stale_generation'])
})

test('a microphone that takes 12 s fails the start, but for the time in which permission is asked', async () => {
  const late = slowDetector()
  void startVoice()
  await vi.advanceTimersByTimeAsync(60_000)
  expect([errorLine.textContent, orb.ariaLabel]).toEqual(['', t('talk.starting')])
  late.grant()
  await vi.advanceTimersByTimeAsync(12_000)
  expect([errorLine.textContent, orb.ariaLabel, orb.className]).toEqual([t('err.start_slow'), t('talk.start'), ''])
  late.arrive()
  await vi.advanceTimersByTimeAsync(30_000)
  expect([running, late.destroy.mock.calls.length, window.__voiceErrs]).toEqual([false, 1, []])
})

test('a context that the opening microphone has halted is replaced while a phone still allows that', async () => {
  const late = slowDetector()
  const start = startVoice()
  await vi.advanceTimersByTimeAsync(10_000)
  await getCtx()?.close()
  late.arrive()
  await start
  expect([running, ctxDead()]).toEqual([true, false])
})

test('a call that hears no speech for 20 s is reported once', async () => {
  slowDetector().arrive()
  await startVoice()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(window.__voiceErrs).toMatchObject([{ kind: 'vad_deaf_call', samples: 0, peak: 0 }])
})

test('a native call opens no microphone here, outlasts a hidden page, and runs until the shell confirms its end', async () => {
  NVC.start.mockResolvedValueOnce(true)
  NVC.owns.mockReturnValueOnce(true)
  await startVoice()
  onPageHidden()
  NVC.stop.mockResolvedValueOnce(false)
  expect([await hangUp(), running, orb.ariaLabel]).toEqual([false, true, t('talk.end')])
  expect([await hangUp(), running, orb.ariaLabel]).toEqual([true, false, t('talk.start')])
  expect(createDetector).not.toHaveBeenCalled()
})

test.each([
  { available: false, holds: false, warned: true },
  { available: true, holds: false, warned: true },
  { available: true, holds: true, warned: false },
])('the page stands in for a failed runtime, with a keep-alive that holds: $holds', async (keepAlive) => {
  NVC.takeStartFailure.mockReturnValueOnce({ step: 'plugin_missing', detail: '', reason: '' })
  CALLKA.available.mockReturnValue(keepAlive.available)
  CALLKA.start.mockResolvedValue(keepAlive.holds)
  CALLKA.held.mockReturnValue(keepAlive.holds)
  const screenLock = vi.spyOn(navigator.wakeLock, 'request').mockRejectedValue(new Error('none here'))
  slowDetector().arrive()
  await startVoice()
  expect([running, errorLine.textContent === t('voicecall.native_fallback')]).toEqual([true, keepAlive.warned])
  onPageHidden()
  expect(running).toBe(keepAlive.holds)
  // Hiding has cost it the lock on the screen.
  onPageVisible()
  expect(screenLock).toHaveBeenCalledTimes(keepAlive.holds ? 2 : 1)
})

test('a hold outside a call opens no second microphone beside a call that is starting', async () => {
  slowDetector()
  void startVoice()
  await vi.advanceTimersByTimeAsync(0)
  await pttDown()
  expect([starting, pttRecording]).toEqual([true, false])
})
