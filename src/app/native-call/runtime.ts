/** Asking the shell's call runtime, and reading what it answers. */

import { uKey } from '@/util/brain-id'
import { askShell } from '@/util/native-shell'
import { type Settled, settleWithin } from '@/util/native-start-clock'
import { asList, asNumber, asRecord, asText, isRecord } from '@/util/read'

export const PLUGIN = 'AudioSession'

/** How long each operation is waited for. */
const WAIT_MS = {
  getStatus: 3000,
  stopCall: 8000,
  drainEvents: 3500,
  ackEvents: 2500,
  ackTerminalDiagnostics: 2500,
  sendControl: 2500,
  setPickup: 4000,
  stopPlayback: 2500,
  replayMedia: 4000,
}

export type Ask = (operation: keyof typeof WAIT_MS, record?: object, ms?: number) => Promise<Settled>

export const ask: Ask = (operation, record, ms = WAIT_MS[operation]) =>
  settleWithin(askShell(PLUGIN, operation, record), ms)

/** The runtime's report of its call, or of its last one. */
export type NativeCallSnapshot = ReturnType<typeof readSnapshot>

export function readSnapshot(answer: unknown) {
  const said = asRecord(answer)
  return {
    native: said.native === true,
    state: asText(said.state),
    active: said.active === true,
    terminal: said.terminal === true,
    reason: asText(said.reason),
    message: asText(said.message),
    uid: asText(said.uid),
    generation: asNumber(said._nativeGeneration) ?? 0,
    runtimeId: asText(said._nativeRuntimeID),
    connected: said.connected === true,
    speaking: typeof said.speaking === 'boolean' ? said.speaking : said.state === 'speaking',
    brain: threadIn(said.brain),
    frames: asList(said.frames).filter(isRecord),
    terminalDiagnostics: said.terminalDiagnostics,
    /** A feature counts by its receipt alone: every operation seems to exist, also on a shell that lacks it. */
    receipts: { pickup: asText(said.pickup), voiceRide: asText(said.voiceRide), replay: asText(said.replay) },
    pendingReset: {
      id: asText(said._nativeSessionResetPendingID),
      brain: threadIn(said._nativeSessionResetPendingBrain),
    },
  }
}

/** "" when it names none. */
function threadIn(value: unknown): string {
  return asText(value) && uKey(asText(value))
}

/** A control frame counts as taken unless the answer is missing or says no. */
export function isAccepted(answer: unknown): boolean {
  return Boolean(answer) && asRecord(answer).accepted !== false
}
