import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { armSilencer, pauseSilencer, waitSilencerReady } from './silencer'

const track = HTMLMediaElement.prototype
const reports = () => window.__voiceErrs?.map(({ kind, detail }) => `${kind} ${detail}`) ?? []

async function wait(): Promise<boolean> {
  const [ready] = await Promise.all([waitSilencerReady(), vi.advanceTimersByTimeAsync(1000)])
  return ready
}

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(track, 'error', 'get').mockReturnValue(null)
  window.__voiceErrs = []
})

afterEach(() => {
  pauseSilencer()
  vi.restoreAllMocks()
  vi.useRealTimers()
})

test('a refused start is reported once, and only a tap tries again at once', async () => {
  const play = vi.spyOn(track, 'play').mockRejectedValue(new DOMException('', 'NotAllowedError'))
  armSilencer()
  expect([await wait(), play.mock.calls.length]).toEqual([false, 1])
  expect(reports()).toEqual(['silencer_play_rejected NotAllowedError', 'silencer_not_ready p1_e0_t0.00'])
  armSilencer(true)
  expect(play).toHaveBeenCalledTimes(2)
})

test('a track that claims to play and does not move is replaced', async () => {
  const seen = new Set<unknown>()
  vi.spyOn(track, 'paused', 'get').mockReturnValue(false)
  vi.spyOn(track, 'currentTime', 'get').mockImplementation(function (this: unknown) {
    return seen.add(this).size > 1 ? Date.now() : 12.3
  })
  expect([await wait(), seen.size, reports()]).toEqual([true, 2, []])
})
