/**
 * Reports about calls that cannot go out when they happen, often because the line is the very trouble. A few rows
 * without any content wait in storage for the next connection.
 */

import { APPVER } from '@/app-version'
import { asList, asNumber, asText, isRecord } from '@/util/read'
import { FRAME } from '@/wire/frames'
import { local } from './storage'
import { wsSendConfirmed } from './ws'

export type CallBlockedReason =
  | 'not_logged_in'
  | 'no_consent'
  | 'already_running'
  | 'starting_grace'
  | 'starting_forced_reset'
  | 'stale_generation'
  | 'not_logged_in_native'
  | 'no_consent_native'
  | 'native_fallback'
  | 'speak_off'

type Row = Record<string, unknown>

const KEY = 'uvra_native_terminal_diagnostics_v1'
const ROWS_MAX = 8
export const REPEATS_MAX = 99
const DETAIL_MAX = 40
/** Too long, an address or a token: without its punctuation it would still tell. */
const TELLING = /.{121}|:\/\/|@|token|eyJ/is

const PLAYBACK_DEAD_REASONS = ['vad_speech_start', 'ptt_press']
const PLAYBACK_KILLED_REASONS = [
  ...PLAYBACK_DEAD_REASONS,
  'leave_chat',
  'brain_switch',
  'identity_reset',
  'native_claim',
  'manual_replay',
  'voice_stop',
  'speak_stop',
  'reply_stop',
]

let flushing: Promise<number> | undefined

/** A tap on the call button started no call. */
export function queueCallBlockedDiagnostic(reason: CallBlockedReason, state: string): boolean {
  return queueStep('call_blocked', reason, state)
}

/** A reply was silenced while it still streamed. */
export function queuePlaybackKilledDiagnostic(reason: string, state: string): boolean {
  return queueStep('playback_killed', PLAYBACK_KILLED_REASONS.includes(reason) ? reason : 'unknown_reason', state)
}

/** Only when the user speaks over a reply will nobody listen to the rest of it. */
export function playbackDeathEndsReply(reason: string): boolean {
  return PLAYBACK_DEAD_REASONS.includes(reason)
}

/** Sends the rows in order until one is refused, and tells how many went. */
export function flushNativeTerminalDiagnostics(): Promise<number> {
  flushing ??= flush().finally(() => {
    flushing = undefined
  })
  return flushing
}

async function flush(): Promise<number> {
  let sent = 0
  for (const row of readRows()) {
    const frame = { ...row, type: FRAME.CLIENT_VOICE_ERROR, kind: asText(row.kind) }
    if (!(await wsSendConfirmed(frame, { quiet: true }))) break
    sent++
    // A row that was added or counted up meanwhile stays.
    const others = readRows().filter((kept) => JSON.stringify(kept) !== JSON.stringify(row))
    writeRows(others)
  }
  return sent
}

/** Tapping again and again makes one row with a count. */
export function queueStep(kind: string, step: string, state: string): boolean {
  const detail = TELLING.test(state) ? 'redacted' : state.replace(/[^\w-]/g, '').slice(0, DETAIL_MAX) || 'none'
  const rows = readRows()
  const last = rows.at(-1)
  if (last?.kind === kind && last.step === step && last.detail === detail) {
    last.retry_count = Math.min((asNumber(last.retry_count) ?? 0) + 1, REPEATS_MAX)
  } else {
    rows.push({ kind, generation: 0, at: Date.now(), ver: APPVER, step, detail, retry_count: 0 })
  }
  return writeRows(rows)
}

export function writeRows(rows: Row[]): boolean {
  return local.setJson(KEY, rows.slice(-ROWS_MAX))
}

export function readRows(): Row[] {
  return asList(local.getJson(KEY)).filter(isRecord)
}
