/** Quiet reports of what went wrong with sound: fixed words, counts and levels, never audio or text. */

import { APPVER } from '@/app-version'
import { FRAME } from '@/wire/frames'
import { wsSendConfirmed } from './ws'

export type ReportFields = Record<string, string | number | boolean>

declare global {
  interface Window {
    /** The latest voice reports, for the developer's console. */
    __voiceErrs?: ReportFields[]
  }
}

const KEPT_MAX = 20
const USER_AGENT_MAX = 160

let getCtx: () => BaseAudioContext | null | undefined = () => null

export function initVoiceReport(accessor: typeof getCtx): void {
  getCtx = accessor
}

/** Sent once; without a line it is lost. */
export function reportVoiceError(kind: string, extra: ReportFields = {}): void {
  const frame = {
    kind: kind || 'unknown',
    mode: 'rt',
    ctxState: getCtx()?.state ?? 'none',
    ua: navigator.userAgent.slice(0, USER_AGENT_MAX),
    ver: APPVER,
    ...extra,
    type: FRAME.CLIENT_VOICE_ERROR,
  }
  void wsSendConfirmed(frame, { quiet: true })
  window.__voiceErrs = [...(window.__voiceErrs ?? []), frame].slice(-KEPT_MAX)
}
