/** The voice messages' way to the cloud: one at a time, over a line that the page holds. */

import { t } from '@/i18n'
import { reportClientError } from '@/net/client-error'
import { connAccepted, connEpoch } from '@/net/conn-epoch'
import { outboxGoesBefore, outboxRelease } from '@/net/outbox'
import { connect, getReadyState, getTransportBreadcrumbs, getTransportOwner } from '@/net/ws'
import { setError } from '@/ui/notify'
import { mayFail } from '@/util/attempt'
import { waitSocketOpen } from '@/util/socket-wait'
import { waitWhile } from '@/util/wait'
import { onWipe } from '@/util/wipe'
import { nativeCallRunning } from '../call-state'

export interface VoiceUplinkDeps {
  /** Whether login and consent stand. Asked silently. */
  mayLeave(): boolean
  NVC: { owns(): boolean; reclaimIfIdle(): Promise<boolean> }
}

/** How far one attempt got: whether its start, its sound and its end went out. */
export interface SendResult {
  r1: boolean
  r2: boolean
  r3: boolean
  /** Bytes in the socket's buffer before and after a send in one piece, and the bytes of its sound. */
  bufBefore?: number
  bufAfter?: number
  bytes?: number
}

export type GapKind = 'voice_send_fail' | 'voice_send_no_ack' | 'voice_send_error_frame' | 'voice_send_no_buffer'

const VOICE_HEAL_WAIT_MS = 3000
const IN_CALL_ERROR_MS = 6000
/** Longer than a connection without a history holds anything back. */
const GIVE_WAY_MS = 25_000

export let deps: VoiceUplinkDeps
let queue = emptyQueue()

onWipe('voice uplink', () => {
  queue = emptyQueue()
})

export function initLine(given: VoiceUplinkDeps): void {
  deps = given
}

/** Sound has no id on the wire, so two messages must never overlap: `job` runs when all before it are over. */
export function voiceChain<Result>(job: () => Result | Promise<Result>): Promise<Result> {
  const own = queue
  const result = own.tail.then(job)
  const next = () => {
    if (--own.jobs === 0) outboxRelease()
  }
  own.jobs++
  own.tail = result.then(next, next)
  return result
}

/** For what was said at `sentAt`. What is from before `givesWayTo` may pass the job that runs; at 0, nothing may. */
export function voiceChainBusy(sentAt: number): boolean {
  return queue.jobs > 0 && sentAt >= queue.givesWayTo
}

/** For the job that runs: what waits, and was written or recorded before its message, goes out first. */
export async function giveWayToOutbox(sentAt: number): Promise<void> {
  const own = queue
  const isBehind = () => outboxGoesBefore(sentAt)
  own.givesWayTo = sentAt
  if (isBehind()) outboxRelease()
  await waitWhile(() => isBehind() && connAccepted() && deps.mayLeave(), GIVE_WAY_MS)
  own.givesWayTo = 0
}

/** The page takes the line back from an idle native runtime, never from its call. */
export async function healTransportForVoice(ms = VOICE_HEAL_WAIT_MS): Promise<'ok' | 'no_socket' | 'in_call'> {
  if (getTransportOwner() !== 'web') {
    if (nativeCallRunning || !(await mayFail('voice', () => deps.NVC.reclaimIfIdle()))) return 'in_call'
  }
  const state = () => (connAccepted() ? WebSocket.OPEN : WebSocket.CONNECTING)
  return (await waitSocketOpen(state, connect, ms)) ? 'ok' : 'no_socket'
}

export function sayHangUpFirst(): void {
  setError(t('voice.in_call_hangup_first'), IN_CALL_ERROR_MS)
}

/** Tells the developers how the line stood when a message was lost. Nothing of what was said is in it. */
export function reportVoiceSendGap(kind: GapKind, cmid: string, attempt: number, result?: SendResult): void {
  const { r1 = false, r2 = false, r3 = false, bufBefore = NaN, bufAfter = NaN, bytes = 0 } = result ?? {}
  const crumbs = getTransportBreadcrumbs().map(({ kind }) => kind)
  const facts = {
    r: [r1, r2, r3].map(Number).join(''),
    owner: getTransportOwner(),
    rs: getReadyState(),
    buf: `${bufBefore}/${bufAfter}`,
    call: Number(nativeCallRunning),
    owns: Number(deps.NVC.owns()),
    blips: Math.max(0, connEpoch - 1),
    bytes,
    crumbs: crumbs.join('>') || '-',
  }
  const flags = Object.entries(facts).map(([name, value]) => `${name}=${value}`)
  // The reporter drops repeats; the id and the attempt keep a second failure apart from the first.
  reportClientError(kind, { message: `voice ${cmid.slice(0, 40)} try${attempt}`, flags: flags.join(' '), cmid })
}

function emptyQueue() {
  return { tail: Promise.resolve(), jobs: 0, givesWayTo: 0 }
}
