/** Whether what was recorded while a key was held is worth sending. */

/** 0.3 s at 16 kHz. */
export const MIN_SAMPLES = 4800
export const SILENT_PEAK = 0.008

export interface SegmentVerdict {
  /** What to tell the user instead of sending. */
  refusal?: 'ptt.not_ready' | 'ptt.too_short'
  report?: [kind: string, extra: Record<string, number>]
}

/** Near silence is sent all the same: the recogniser may hear more than a peak tells. */
export function judgeSegment(audio: Float32Array): SegmentVerdict {
  const samples = audio.length
  if (samples === 0) return { refusal: 'ptt.not_ready', report: ['call_ptt_not_ready', { samples }] }
  if (samples < MIN_SAMPLES) return { refusal: 'ptt.too_short', report: ['too_short', { samples }] }
  if (audio.some((sample) => Math.abs(sample) >= SILENT_PEAK)) return {}
  return { report: ['silent_recording', { samples, peak: roundPeak(peakOf(audio)) }] }
}

/** The loudest of every `step`th sample. */
export function peakOf(audio: Float32Array, step = 1): number {
  let peak = 0
  for (let at = 0; at < audio.length; at += step) peak = Math.max(peak, Math.abs(audio[at] ?? 0))
  return peak
}

/** As reports carry it. */
export function roundPeak(peak: number): number {
  return Number(peak.toFixed(5))
}
