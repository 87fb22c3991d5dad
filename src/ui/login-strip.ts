/** The line under the header that says that an agent's engine must sign in again, and follows the attempt to do so. */

import './login-strip.css'
import { t } from '@/i18n'
import { activeBrain } from '@/net/active-brain'
import type { EngineRow } from '@/util/agent-normalize'
import { agentIdOf } from '@/util/brain-id'
import { agentRowOf } from '@/util/brain-name'
import { quotaOut } from './agent-row-state'
import { uiConfirm } from './confirm'
import { h, setAttr, setText } from './dom'
import {
  attemptOn,
  canLoginInApp,
  ENGINE,
  type GetEngineRow,
  hasAttempt,
  isLocked,
  type LoginAttempt,
  mayStartLogin,
  type Phase,
  startLogin,
  watchEngineLogin,
} from './login-strip/attempt'
import { whenText } from './usage-ring/words'

export { canLoginInApp, checkAccount, onLoginCloudError, onLoginResult, watchEngineLogin } from './login-strip/attempt'

export interface LoginStripDeps {
  /** It stands after this. */
  after: Element
  /**
   * Undefined once the agent is gone, which hides the strip and lets `checkAccount` drop a failed
   * sign-in.
   */
  getAgentRow(agentId: string): EngineRow | undefined
}

/**
 * In these phases the sign-in is done or its account is being looked up. "same" is left out, so
 * that the user can try again with another account.
 */
const NOTHING_TO_PRESS: (Phase | undefined)[] = ['ok', 'verify', 'switched', 'now']

/**
 * Set by `initLoginStrip`, which must run before `renderLoginStrip`. The functions for the page
 * that lists engines do not need them.
 */
let deps: LoginStripDeps
let strip: HTMLElement
let words: HTMLElement
let key: HTMLElement

export function initLoginStrip(record: LoginStripDeps): void {
  deps = record
  words = h('span')
  key = h('button', { type: 'button', onclick: signInOpenAgent })
  strip = h('div', { id: 'loginstrip', role: 'status', hidden: true }, words, key)
  deps.after.after(strip)
  // Phases also change by timer and by results from the line, so the strip follows the attempt and
  // not only its own button.
  watchEngineLogin(renderLoginStrip)
}

export function renderLoginStrip(): void {
  // The engine's row takes a whole roster to make, and most dashboards have no use for it.
  const mayShow = hasAttempt() || agentRowOf(activeBrain)?.loginTrouble
  const row = mayShow ? deps.getAgentRow(agentIdOf(activeBrain)) : undefined
  // Nothing when the attempt belongs to another engine, or when a plain sign-in failed and this
  // row has no trouble. The strip then falls back to the row's own trouble, if there is any.
  const attempt = row && attemptOn(row)
  const shown = row?.online && canLoginInApp(row) && (attempt || row.loginTrouble)
  strip.toggleAttribute('hidden', !shown)
  if (!shown) {
    // The strip is a status region, announced when its text changes. Emptied here, the same
    // sentence is a change again at the next showing.
    setText(words, '')
    return
  }
  setAttr(strip, 'class', attempt ? `lgstrip lg-${attempt.phase}` : 'lgstrip')
  setText(words, attempt ? phaseText(attempt) : t('agentlogin.need', namesOf(row)))
  setText(key, t('agentlogin.btn'))
  // A switch may be tried again though the engine works; a plain sign-in only while there is
  // trouble.
  const isWanted = row.loginTrouble || attempt?.isSwitch
  key.toggleAttribute('hidden', !isWanted || NOTHING_TO_PRESS.includes(attempt?.phase))
  // This only marks the key: a press still arrives, and `startLogin` turns it down by the same
  // check. It is marked during "sending", for example, or while another engine is being signed in.
  setAttr(key, 'aria-disabled', mayStartLogin(row) ? null : 'true')
}

/** How an engine's sign-in stands, for a page that lists engines. */
export function engineLoginState(row: EngineRow) {
  // A snapshot: the page has to ask again when `watchEngineLogin` calls. `locked` can be true
  // while `phase` is undefined, since the attempt is then another engine's.
  const attempt = attemptOn(row)
  return {
    phase: attempt?.phase,
    locked: isLocked(row),
    text: attempt ? phaseText(attempt) : '',
    out: quotaOutText(row),
  }
}

/** Switches the engine's account. All windows of Claude Code share one, so it asks first. */
export function startEngineLogin(getRow: GetEngineRow): void {
  const row = getRow()
  if (!row || !mayStartLogin(row)) return
  // Passes the getter and not the row, because the question may stay open for long; `startLogin`
  // reads the row anew and checks again.
  const start = () => void startLogin(getRow, true)
  const title = t('agent.account.switch')
  if (row.agentKind === 'claude-code')
    uiConfirm({ title, body: t('engines.claude_confirm'), okLabel: title, onOk: start })
  else start()
}

function signInOpenAgent(): void {
  // Fixed at the press. The attempt keeps the getter for later checks, which must go on meaning
  // this agent even if another one is opened meanwhile.
  const agentId = agentIdOf(activeBrain)
  void startLogin(() => deps.getAgentRow(agentId))
}

/**
 * `detail` is the refusal in "cloud" and the address in "switched", "same" and "now", so these
 * come first. The other phases become part of a translation key, so a new `Phase` needs its text
 * there or a case here.
 */
function phaseText({ phase, target, isSwitch, detail = '' }: LoginAttempt): string {
  if (phase === 'cloud') return detail
  if (phase === 'switched' || phase === 'same' || phase === 'now') return t(`agent.account.${phase}`, { email: detail })
  if (phase === 'verify' || (isSwitch && phase === 'sending')) {
    return t('agent.account.switching', { ...namesOf(target), engine: ENGINE[target.agentKind]?.fullName })
  }
  return isSwitch && phase === 'opened' ? t('agent.account.switch_hint') : t(`agentlogin.${phase}`, namesOf(target))
}

/**
 * The engine's name is undefined for a kind that `ENGINE` does not list.
 */
function namesOf({ computerName, agentKind }: EngineRow) {
  return { computer: computerName || t('agentlogin.that_pc'), engine: ENGINE[agentKind]?.name }
}

function quotaOutText({ quota }: EngineRow): string {
  const out = quotaOut(quota, Date.now())
  if (!out) return ''
  // Out of quota, but with no time known for its return.
  if (!out.at) return t('agent.status.quota_out')
  return t(out.win === '5h' ? 'agent.account.quota_out_5h' : 'agent.account.quota_out', { reset: whenText(out.at) })
}
