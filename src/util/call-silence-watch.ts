/**
 * Notices a native call in which the microphone delivers nothing, from the levels that the shell reports. It speaks
 * only on evidence, once per call, and never about a stretch that it did not watch. The caller brings the time.
 */

/** The shell's own threshold, so that nothing which it heard is reported as unheard. */
export const NATIVE_SPEECH_RMS = 0.022
/** Even a quiet room lies well above this. */
export const SILENT_MIC_RMS = 0.002
export const QUIET_WINDOW_MS = 25_000
export const BLIND_GAP_MS = 3000

export interface SilenceVerdict {
  /** "blind": the levels themselves stopped coming. */
  kind: 'blind' | 'mic-silent' | 'mic-too-quiet'
  peak: number
  samples: number
  quietMs: number
}

export function createCallSilenceWatch() {
  let armed = false
  let asleep = false
  let lastLevelAt = 0
  let quiet = { since: 0, peak: 0, samples: 0 }

  function restart(now: number): void {
    quiet = { since: now, peak: 0, samples: 0 }
  }

  function resume(now: number): void {
    asleep = false
    lastLevelAt = 0
    restart(now)
  }

  function conclude(kind: SilenceVerdict['kind'], quietMs: number): SilenceVerdict | null {
    if (quietMs < QUIET_WINDOW_MS) return null
    armed = false
    return { kind, peak: quiet.peak, samples: quiet.samples, quietMs }
  }

  const blindMs = (now: number) => (lastLevelAt ? now - lastLevelAt : 0)

  return {
    start(now: number): void {
      armed = true
      resume(now)
    },
    stop(): void {
      armed = false
    },
    suspend(): void {
      asleep = true
    },
    resume,
    /** The assistant thinks or speaks: it is not the user's turn. */
    heard: restart,
    level(rms: number, now: number): void {
      const speech = rms >= NATIVE_SPEECH_RMS
      if (speech || blindMs(now) > BLIND_GAP_MS) restart(now)
      lastLevelAt = now
      if (speech) return
      quiet.samples++
      if (rms > quiet.peak) quiet.peak = rms
    },
    verdict(now: number): SilenceVerdict | null {
      if (!armed || asleep) return null
      if (blindMs(now) > BLIND_GAP_MS) {
        restart(now)
        return conclude('blind', blindMs(now))
      }
      if (quiet.samples === 0) return null
      return conclude(quiet.peak < SILENT_MIC_RMS ? 'mic-silent' : 'mic-too-quiet', now - quiet.since)
    },
  }
}
