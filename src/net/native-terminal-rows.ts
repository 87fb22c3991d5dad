/** The rows of the diagnostics queue that only a native call writes: why it did not start, and why it ended. */

import { APPVER } from '@/app-version'
import { asList, asNumber, asRecord, asText } from '@/util/read'
import { queueStep, REPEATS_MAX, readRows, writeRows } from './native-terminal-diagnostics'

export type NativeStartFailStep =
  | 'plugin_missing'
  | 'listener_timeout'
  | 'token_no_uid'
  | 'status_timeout'
  | 'ws_not_wss'
  | 'webaudio_busy'
  | 'startcall_timeout'
  | 'startcall_failed'
  | 'startcall_bad_reply'
  | 'unsupported'
  | 'start_exception'

const REASON_MAX = 80

export function queueNativeStartFailDiagnostic(step: NativeStartFailStep, detail: string): boolean {
  return queueStep('native_start_fail', step, detail)
}

/** The runtime's event and a later drain can both report one stop: it is kept once. */
export function queueNativeTerminalDiagnostic(given: Record<string, unknown>, generation: number): boolean {
  const facts = {
    generation,
    terminal_reason: safeReason(given.terminal_reason || given.reason),
    last_failure_stage: safeReason(given.last_failure_stage),
    retry_count: Math.min(Math.max(Math.trunc(asNumber(given.retry_count) ?? 0), 0), REPEATS_MAX),
    foreground: given.foreground === true,
    engine_running: given.engine_running === true,
    session_active: given.session_active === true,
    interrupted: given.interrupted === true,
  }
  const rows = readRows()
  const repeats = Object.entries(facts).every(([name, value]) => rows.at(-1)?.[name] === value)
  if (!repeats) rows.push({ kind: 'native_terminal', at: Date.now(), ver: APPVER, ...facts })
  return writeRows(rows)
}

/** Takes over the rows that the runtime kept. Only what is safely stored is acknowledged; the rest comes again. */
export function collectNativeTerminalDiagnostics(rows: unknown, acknowledge: (sequence: number) => void): void {
  let through = 0
  for (const row of asList(rows).map(asRecord)) {
    const sequence = Number(row.sequence)
    if (!(sequence > 0 && queueNativeTerminalDiagnostic(row, sequence))) break
    through = Math.max(through, sequence)
  }
  if (through > 0) acknowledge(through)
}

function safeReason(value: unknown): string {
  const reason = asText(value).replace(/[^\w-]/g, '')
  return reason.slice(0, REASON_MAX) || 'unknown'
}
