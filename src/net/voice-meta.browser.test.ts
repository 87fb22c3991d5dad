import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { runWipeStep } from '@/util/wipe'
import { local } from './storage'
import { getVoiceMeta, markVoiceRead, recVoiceDur } from './voice-meta'

const stored = () => local.getJson('tamsel_vmeta')

function stopTime(): void {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
}

afterEach(() => void runWipeStep('voice marks'))

test('one file has one record; a mark is written at once, a length later or when the page goes', () => {
  stopTime()
  markVoiceRead('https://a.test/voice/1.wav?t=1')
  recVoiceDur('/voice/1.wav?t=2', 12.4)
  recVoiceDur('/voice/none.wav', 0)
  expect(stored()).toEqual({ '/voice/1.wav': { r: 1 } })
  vi.advanceTimersByTime(400)
  recVoiceDur('/voice/2.wav', 0.3)
  expect(stored()).toEqual({ '/voice/1.wav': { r: 1, d: 12 } })
  dispatchEvent(new Event('pagehide'))
  expect(stored()).toMatchObject({ '/voice/2.wav': { d: 1 } })
})

test('beyond 1,200 the first written goes, however recently it was touched', () => {
  for (let n = 0; n <= 1200; n++) recVoiceDur(`/voice/${n}`, 5)
  markVoiceRead('/voice/0')
  expect([getVoiceMeta('/voice/0'), getVoiceMeta('/voice/1')]).toEqual([undefined, { d: 5 }])
})

test('a write that was waiting does not outlive the person', () => {
  stopTime()
  recVoiceDur('/voice/1.wav', 3)
  runWipeStep('voice marks')
  vi.runAllTimers()
  expect([stored(), getVoiceMeta('/voice/1.wav')]).toEqual([undefined, undefined])
})
