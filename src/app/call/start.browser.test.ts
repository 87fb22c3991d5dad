/** The microphone is off whenever the screen says so: the world changes during each wait of a start. */

import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { t } from '@/i18n'
import { closeEar, wakeEar } from '@/net/detector/ear'
import { forgetFiles } from '@/net/detector/files'
import { h } from '@/ui/dom'
import { runWipeStep } from '@/util/wipe'
import { blockIfNoConsent, blockIfNotLoggedIn } from '../account'
import { initCall, onPageHidden, onPageVisible, releaseMic, startVoice, updateOrb } from '../call'
import { renderHead, setStatus, showThreadStatus } from '../head-status'
import { SPK } from '../playback'

vi.mock('../account', { spy: true })
vi.mock('../head-status', { spy: true })
vi.mock('../playback', { spy: true })

const WAITS = ['shell', 'download', 'permission', 'worklet'] as const
type Wait = (typeof WAITS)[number]

const orb = h('button')
const nothing = () => {}
const realFetch = fetch
const { addModule } = Worklet.prototype
let room: AudioContext
let tracks: MediaStreamTrack[]
/** The wait that does not end by itself, and whoever is in it. */
let stuck: { at?: Wait; waiting: (() => void)[] }

const openMics = () => tracks.filter(({ readyState }) => readyState === 'live').length

async function pass(wait: Wait): Promise<void> {
  if (wait === stuck.at) await new Promise<void>((go) => stuck.waiting.push(go))
}

function setHidden(hidden: boolean): void {
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(hidden)
  if (hidden) onPageHidden()
  else onPageVisible()
}

function sleepAndWake(): void {
  setHidden(true)
  setHidden(false)
}

function wakeAndTap(): Promise<void> {
  sleepAndWake()
  return startVoice()
}

beforeAll(async () => {
  await userEvent.click(document.documentElement)
  room = new AudioContext()
  initCall({
    ...{ orb, orbLabel: h('span'), composeEl: h('div'), ta: h('textarea') },
    ...{ ensureSession: nothing, onMicInterrupted: nothing, NCI: { sync: nothing } },
    NVC: {
      ...{ owns: () => false, stop: async () => true, takeStartFailure: () => null, setPickup: async () => ({}) },
      ...{ pickupCapability: () => '', voiceRideCapability: () => '' },
      start: () => pass('shell').then(() => false),
    },
    CALLKA: { available: () => false, held: () => false, start: async () => false, stop: async () => {} },
  })
  return () => room.close()
})

beforeEach(() => {
  // What the start waits for here is let go by the test, never by a clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'setInterval', 'clearTimeout', 'clearInterval'] })
  tracks = []
  // Each call is the first.
  closeEar(wakeEar())
  forgetFiles()
  vi.mocked(blockIfNotLoggedIn).mockReturnValue(false)
  vi.mocked(blockIfNoConsent).mockReturnValue(false)
  vi.mocked(renderHead).mockReturnValue()
  vi.mocked(setStatus).mockReturnValue()
  vi.mocked(showThreadStatus).mockReturnValue()
  vi.spyOn(SPK, 'hangup').mockReturnValue(0)
  vi.spyOn(window, 'fetch').mockImplementation((...request) => pass('download').then(() => realFetch(...request)))
  vi.spyOn(Worklet.prototype, 'addModule').mockImplementation(function (this: Worklet, script) {
    return pass('worklet').then(() => addModule.call(this, script))
  })
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockImplementation(async () => {
    await pass('permission')
    const { stream } = room.createMediaStreamDestination()
    tracks.push(...stream.getTracks())
    return stream
  })
})
afterEach(async () => {
  await releaseMic()
  vi.useRealTimers()
})

const CHANGES: { change: string; happen(): unknown; live?: boolean }[] = [
  { change: 'the person leaves', happen: () => releaseMic(true) },
  { change: 'consent goes', happen: () => vi.mocked(blockIfNoConsent).mockReturnValue(true) },
  { change: 'the page hides', happen: () => setHidden(true) },
  { change: 'the page sleeps and wakes', happen: sleepAndWake, live: true },
  { change: 'the page wakes and is tapped again', happen: wakeAndTap, live: true },
]

test.each(WAITS.flatMap((at) => CHANGES.map((row) => ({ at, ...row }))))(
  '$change while the start waits for the $at',
  async ({ at, happen, live }) => {
    stuck = { at, waiting: [] }
    const start = startVoice()
    // Beside the worklet the microphone comes up, and is open while the start still waits.
    const reached = () => [stuck.waiting.length > 0, openMics()]
    await expect.poll(reached).toEqual([true, Number(at === 'worklet')])

    const change = happen()
    updateOrb()
    expect(openMics()).toBeLessThanOrEqual(orb.ariaLabel === t('talk.start') ? 0 : 1)

    stuck.at = undefined
    for (const go of stuck.waiting) go()
    await Promise.all([start, change])
    expect([orb.ariaLabel, openMics()]).toEqual(live ? [t('talk.end'), 1] : [t('talk.start'), 0])
  },
)

test('a call that the background ended is offered again, once, and not to the next person', async () => {
  const offers = () => JSON.stringify(vi.mocked(setStatus).mock.calls).split('voicecall.backagain').length - 1
  vi.mocked(setStatus).mockClear()
  await startVoice()
  sleepAndWake()
  sleepAndWake()
  expect(offers()).toBe(1)
  await startVoice()
  setHidden(true)
  runWipeStep('voice uplink')
  setHidden(false)
  expect(offers()).toBe(1)
})
