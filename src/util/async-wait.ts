/** The two waits of a call's start. Unlike those of `wait`, they fail, and with words for the user. */

import { t } from '@/i18n'
import { after, within } from './wait'

const VAD_WAIT_MS = 8000
const VAD_POLL_MS = 100
/** Two polls lie this far apart only when the page was frozen. */
const VAD_FROZEN_GAP_MS = 2000

const EXPIRED = Symbol()

/** The error is named "TimeoutError" in every language. `work` itself goes on. */
export async function withTimeout<Result>(work: Promise<Result>, ms: number, label = t('vad.op')): Promise<Result> {
  const result = await within(ms, work, EXPIRED)
  if (result !== EXPIRED) return result
  throw Object.assign(new Error(label + t('vad.timeout_suffix')), { name: 'TimeoutError' })
}

/** Waits for the detector's files. Only time counts in which the page was awake and not a byte arrived. */
export function waitForVad(load: (onProgress: () => void) => Promise<unknown>, ms = VAD_WAIT_MS): Promise<void> {
  return new Promise((loaded, reject) => {
    const fail = () => reject(new Error(t('vad.lib_fail')))
    let stalledMs = 0
    let polledAt = Date.now()
    let stopPolling = after(VAD_POLL_MS, poll)

    function poll(): void {
      const gapMs = Date.now() - polledAt
      polledAt += gapMs
      if (gapMs <= VAD_FROZEN_GAP_MS) stalledMs += gapMs
      if (stalledMs > ms) fail()
      else stopPolling = after(VAD_POLL_MS, poll)
    }

    void load(() => {
      stalledMs = 0
    })
      .then(() => loaded(), fail)
      .finally(() => stopPolling())
  })
}
