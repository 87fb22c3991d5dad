/** A call that hears nothing looks like any other. These two watches tell the cloud, and the user nothing. */

import { reportVoiceError } from '@/net/voice-report'
import { createCallSilenceWatch } from '@/util/call-silence-watch'
import { peakOf, roundPeak } from '@/util/held-segment'
import { nativeCallRunning } from '../call-state'
import { CALLPTT } from './pickup'

const DEAF_AFTER_MS = 20_000
const PEAK_STEP = 16
const SILENCE_POLL_MS = 4000
const REPORT_KINDS = {
  blind: 'native_mic_blind',
  'mic-silent': 'native_mic_silent',
  'mic-too-quiet': 'native_mic_too_quiet',
}

/** The native call's watch; the bridge feeds it the shell's levels. */
export const CSW = /* @__PURE__ */ createCallSilenceWatch()

let silencePoll = 0

/** The web call's: it reports unless speech, hold-to-talk or the call's end cancels it first. */
export function createDeafProbe() {
  let frames = 0
  let peak = 0
  let timer = 0
  const report = () => reportVoiceError('vad_deaf_call', { samples: frames, peak: roundPeak(peak) })
  return {
    arm(): void {
      timer = window.setTimeout(report, DEAF_AFTER_MS)
    },
    frame(frame: Float32Array): void {
      frames++
      if (timer) peak = Math.max(peak, peakOf(frame, PEAK_STEP))
    },
    cancel(): void {
      clearTimeout(timer)
      timer = 0
    },
  }
}

export function armCallSilenceWatch(on: boolean): void {
  clearInterval(silencePoll)
  CSW.stop()
  if (!on) return
  CSW.start(Date.now())
  silencePoll = window.setInterval(checkCallSilence, SILENCE_POLL_MS)
}

function checkCallSilence(): void {
  if (!nativeCallRunning) armCallSilenceWatch(false)
  // Between two holds the microphone is meant to be silent.
  else if (CALLPTT.isPtt()) CSW.start(Date.now())

  const verdict = CSW.verdict(Date.now())
  if (!verdict) return
  const { kind, samples, peak, quietMs } = verdict
  const measured = { samples, ...(kind === 'blind' ? { blind_ms: Math.round(quietMs) } : { peak: roundPeak(peak) }) }
  reportVoiceError(REPORT_KINDS[kind], measured)
}
