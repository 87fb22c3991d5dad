/**
 * The one attempt to sign an engine in on its computer. The phone only asks: the connector opens the engine's page in
 * that computer's browser, and reports how it went.
 */

import { wsSendConfirmed } from '@/net/ws'
import type { EngineRow } from '@/util/agent-normalize'
import { armPending, clearPending } from '@/util/pending'
import { asNumber } from '@/util/read'
import { table } from '@/util/table'
import { onWipe } from '@/util/wipe'
import { FRAME } from '@/wire/frames'
import type { Down } from '@/wire/types'
import { noteSignInAsked } from '../agent-manage'

/** How an account switch goes on after the sign-in: it waits for the address, and then says what it found. */
type SwitchPhase = 'verify' | 'switched' | 'same' | 'now'
type FailurePhase = 'noreply' | 'timeout' | 'failed' | 'old' | 'notsent' | 'cloud'
export type Phase = 'sending' | 'opened' | 'ok' | SwitchPhase | FailurePhase

export type GetEngineRow = () => EngineRow | undefined

export interface LoginAttempt {
  /** The engine as it was at the start. */
  target: EngineRow
  getRow: GetEngineRow
  phase: Phase
  /** It is judged by the address that the computer reports afterwards. */
  isSwitch: boolean
  /** The cloud's refusal, or the address that a switch found. */
  detail?: string
  signedInAt?: number
}

/** The engines that can be signed in from here, and the first connector that can do it. */
export const ENGINE = table({
  'claude-code': { minConnector: 198, name: 'Claude', fullName: 'Claude Code' },
  codex: { minConnector: 203, name: 'Codex', fullName: 'Codex' },
})

const NOTE_PHASE = table<Phase>({
  login_opened: 'opened',
  login_ok: 'ok',
  login_timeout: 'timeout',
  login_failed: 'failed',
  login_unsupported: 'old',
})

/** How long a phase lasts without news, and what follows it; nothing ends the attempt. Failures are not in it. */
const EXPIRY: Partial<Record<Phase, [ms: number, next?: Phase]>> = {
  sending: [45_000, 'noreply'],
  // The connector closes its page after five minutes. Should its word be lost, the other engines stay locked for ever.
  opened: [360_000, 'timeout'],
  ok: [6000],
  verify: [120_000],
  switched: [20_000],
  same: [20_000],
  now: [20_000],
}

/** The engine may have worked all along, so that nothing else will tell when the failure is old. */
const SWITCH_FAILURE_MS = 120_000

const UNDER_WAY: Phase[] = ['sending', 'opened', 'verify']
const REFUSAL_MAX_CHARS = 240
const TIMER_KEY = 'engine-login'

let attempt: LoginAttempt | undefined
const watchers = new Set<() => void>()

/** `redraw` runs after every change of the attempt. */
export function watchEngineLogin(redraw: () => void): void {
  watchers.add(redraw)
}

export function canLoginInApp({ agentKind, connectorVersion, computerId }: EngineRow): boolean {
  const engine = ENGINE[agentKind]
  return engine !== undefined && computerId !== '' && Number.parseInt(connectorVersion, 10) >= engine.minConnector
}

export function hasAttempt(): boolean {
  return attempt !== undefined
}

/** All agents of one kind on one computer share their sign-in. That it failed is told to those who still need it. */
export function attemptOn({ computerId, agentKind, loginTrouble }: EngineRow): Readonly<LoginAttempt> | undefined {
  if (attempt?.target.computerId !== computerId || attempt.target.agentKind !== agentKind) return undefined
  return isFailedSignIn(attempt) && !loginTrouble ? undefined : attempt
}

/** Another engine's attempt is under way. */
export function isLocked(row: EngineRow): boolean {
  return attempt !== undefined && !attemptOn(row) && UNDER_WAY.includes(attempt.phase)
}

export function mayStartLogin(row: EngineRow): boolean {
  return row.online && canLoginInApp(row) && !isLocked(row) && attemptOn(row)?.phase !== 'sending'
}

/** A new try after a switch that came to nothing is a switch again. */
export async function startLogin(getRow: GetEngineRow, toSwitch = false): Promise<void> {
  const target = getRow()
  if (!target || !mayStartLogin(target)) return
  const started: LoginAttempt = {
    target,
    getRow,
    phase: 'sending',
    isSwitch: toSwitch || !!attemptOn(target)?.isSwitch,
  }
  attempt = started
  setPhase('sending')
  const { computerId, agentKind } = target
  const sent = await wsSendConfirmed({ type: FRAME.SET_COMPUTER_AGENT, computerId, agentKind, action: 'login' })
  if (sent) noteSignInAsked()
  else if (attempt === started && started.phase === 'sending') setPhase('notsent')
}

/** The results of attempts made on other devices come too, and end here. */
export function onLoginResult({ computerId, agentKind, note = '', ok }: Down<'set_computer_agent_result'>): void {
  if (!attempt) return
  const { target, isSwitch } = attempt
  if ((agentKind && agentKind !== target.agentKind) || (computerId && computerId !== target.computerId)) return
  // A connector that does not know the request refuses it without a note.
  const phase = NOTE_PHASE[note] ?? (ok === false ? 'old' : undefined)
  if (phase === 'ok' && isSwitch) {
    attempt.signedInAt = Date.now()
    setPhase('verify')
    checkAccount(false)
  } else if (phase) setPhase(phase)
}

/** True when the refusal is ours to show. */
export function onLoginCloudError(message = ''): boolean {
  const ours = attempt?.phase === 'sending'
  if (ours) setPhase('cloud', message.slice(0, REFUSAL_MAX_CHARS))
  return ours
}

/**
 * Another address proves a switch. Anything less needs a reading taken after the sign-in, since one of the old account
 * may have been on its way. Its age is used, not its time, so that no two clocks are compared.
 */
export function checkAccount(freshDashboard: boolean): void {
  if (attempt && isFailedSignIn(attempt) && isOver(attempt.getRow())) setPhase(undefined)
  if (attempt?.phase !== 'verify') return
  const { account, quota } = attempt.getRow() ?? {}
  if (!account) return
  const before = attempt.target.account?.email
  const readAt = Date.now() - (asNumber(quota?.ageMs) ?? Infinity)
  if (before && account.email !== before) setPhase('switched', account.email)
  else if (freshDashboard && readAt >= (attempt.signedInAt ?? 0)) setPhase(before ? 'same' : 'now', account.email)
}

onWipe('re-login strip', () => setPhase(undefined))

function isFailedSignIn({ phase, isSwitch }: LoginAttempt): boolean {
  return !EXPIRY[phase] && !isSwitch
}

/** The agent has gone, or its engine was signed in by other means. */
function isOver(row: EngineRow | undefined): boolean {
  return !row || (row.online && !row.loginTrouble)
}

function setPhase(phase: Phase | undefined, detail?: string): void {
  if (attempt && phase) Object.assign(attempt, { phase, detail })
  if (!phase) attempt = undefined
  const lasting: [ms: number] | undefined = attempt?.isSwitch ? [SWITCH_FAILURE_MS] : undefined
  const expiry = attempt && (EXPIRY[attempt.phase] ?? lasting)
  if (expiry) armPending(TIMER_KEY, expiry[0], () => setPhase(expiry[1]))
  else clearPending(TIMER_KEY)
  for (const redraw of watchers) redraw()
}
