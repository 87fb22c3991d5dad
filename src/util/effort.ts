/**
 * How hard the engine behind a thread thinks. An agent's pick shows once the line has taken it; the cloud assistant's
 * goes through `effort/assistant`, and shows only with its receipt.
 */

import { lookUp, t } from '@/i18n'
import { FRAME } from '@/wire/frames'
import type { Down, ThreadId, Up } from '@/wire/types'
import {
  assistantEffortState,
  effortRequestPending,
  initAssistantEffort,
  requestAssistantEffort,
  resetAssistantEffort,
  takeEffortReceipt,
} from './effort/assistant'
import { watchIdentity } from './identity'
import { personTable } from './person-table'
import { onWipe } from './wipe'

export { assistantEffortState, syncAssistantEffort } from './effort/assistant'

export interface EffortDeps {
  getActiveBrain(): ThreadId
  /** What the open thread's connector reports; null when it reports no list. */
  getEffortCaps(): { supported: string[]; default: string | null } | null
  sendControl(frame: Up<'set_mode'>): Promise<boolean>
  /** A pick that has no receipt may have gone into a dead line. */
  tellIfLost(): unknown
  renderMode(): void
  toast(text: string): void
}

/** The cycle of an agent that reports no list. */
const EFFORT_ORDER = ['low', 'high', 'ultra']
const ALL_EFFORTS = ['low', 'medium', 'high', 'xhigh', 'max', 'ultracode']
const KNOWN_EFFORTS = [...ALL_EFFORTS, 'ultra']
/** What an older cloud, which knows two depths only, is to take for its deep one. */
const DEEP_EFFORTS = ['ultra', 'max', 'xhigh']
const ASSISTANT_SHOWN = ['low', 'high']

/** Thread → the level that was last picked or reported for it. */
const chosen = personTable<string>()
let sending = false
let deps: EffortDeps

export function initEffort(record: EffortDeps): void {
  deps = record
  initAssistantEffort(record)
}

export function onAssistantThread(): boolean {
  return deps.getActiveBrain() === 'assistant'
}

/** With capabilities the control is a menu, without them a key that cycles. */
export function hasEffortCaps(): boolean {
  return Boolean(onAssistantThread() ? assistantEffortState() : deps.getEffortCaps())
}

export function supportedEfforts(): string[] {
  if (onAssistantThread()) return ASSISTANT_SHOWN.filter((level) => assistantEffortState()?.supported.includes(level))
  return deps.getEffortCaps()?.supported.filter((level) => ALL_EFFORTS.includes(level)) ?? [...EFFORT_ORDER]
}

export function effortDefault(): string {
  if (onAssistantThread()) return effortShownAs(assistantEffortState()?.default ?? '')
  const offered = supportedEfforts()
  return offered.find((level) => level === deps.getEffortCaps()?.default) ?? offered[0] ?? 'low'
}

/** The level in force. A default is shown, but never stored as a choice. */
export function shownEffort(): string {
  if (onAssistantThread()) return assistantEffortState()?.choice ?? ''
  return chosen[deps.getActiveBrain()] ?? effortDefault()
}

export function nextEffort(): string {
  const offered = supportedEfforts()
  return offered[(offered.indexOf(shownEffort()) + 1) % offered.length] ?? shownEffort()
}

/** The cloud assistant has one deep level on screen, whatever its record calls it. */
export function effortShownAs(level: string): string {
  return onAssistantThread() && !['', 'auto', 'low'].includes(level) ? 'high' : level
}

/** An agent's levels go by its engine's own words. */
export function effortLabel(level: string): string {
  return onAssistantThread() ? t(assistantKey(level)) : level
}

export function effortDesc(level: string): string {
  return onAssistantThread() ? t(`${assistantKey(level)}.desc`) : (lookUp(`effort.${level}.desc`) ?? '')
}

export function effortPending(): boolean {
  return onAssistantThread() && effortRequestPending()
}

/** The user's pick for the open thread. */
export function setEffort(level: string): Promise<void> {
  if (onAssistantThread()) return setAssistantEffort(level)
  return setAgentEffort(supportedEfforts().includes(level) ? level : effortDefault())
}

/** The cloud's word counts for the thread that it names, and for no other. */
export function applyServerEffort(frame: Down<'mode' | 'brain_settings'>): void {
  const thread = frame.brain || deps.getActiveBrain()
  if (thread === 'assistant') {
    if (frame.brain) takeEffortReceipt(frame)
    return
  }
  if (frame.level && KNOWN_EFFORTS.includes(frame.level)) chosen[thread] = frame.level
  else if (frame.ultra) chosen[thread] = 'ultra'
  else if (frame.ultra === false && thread === deps.getActiveBrain()) chosen[thread] = shownEffort()
  deps.renderMode()
}

onWipe('quota, depth, own key and push', () => {
  sending = false
  resetAssistantEffort()
})

async function setAgentEffort(level: string): Promise<void> {
  if (sending) return
  const samePerson = watchIdentity()
  const brain = deps.getActiveBrain()
  const mode = DEEP_EFFORTS.includes(level) ? 'ultra' : 'chat'
  sending = true
  const accepted = await deps.sendControl({ type: FRAME.SET_MODE, level, mode, brain })
  if (!samePerson()) return
  sending = false
  if (!accepted) return
  chosen[brain] = level
  deps.renderMode()
  deps.toast(`${t('effort.btn')} · ${level}`)
  deps.tellIfLost()
}

async function setAssistantEffort(level: string): Promise<void> {
  const samePerson = watchIdentity()
  const confirmed = await requestAssistantEffort(level)
  if (!samePerson() || !onAssistantThread()) return
  deps.toast(confirmed ? `${t('effort.btn')} · ${effortLabel(level)}` : t('perm.failed'))
}

function assistantKey(level: string) {
  if (level === 'auto') return 'effort.auto'
  return level === 'low' ? 'effort.fast' : 'effort.deep'
}
