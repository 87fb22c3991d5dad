/**
 * What the open thread still has running in the background: a strip under the header and a key in it while anything
 * is live, the sheet behind both, and a line in the log for what has ended.
 */

import { t } from '@/i18n'
import { activeBrain } from '@/net/active-brain'
import { agentIdOf } from '@/util/brain-id'
import { onThreadCleared } from '@/util/thread-cleared'
import { onWipe } from '@/util/wipe'
import type { Down, HelperTask, ThreadId } from '@/wire/types'
import { h, setAttr, setText } from './dom'
import { paintEndLines } from './helper-strip/end-lines'
import { arrow, foldId, unfolded } from './helper-strip/kit'
import * as ledger from './helper-strip/ledger'
import { resetRawLogs } from './helper-strip/raw-log'
import { closeTaskSheet, openTaskSheet, renderSheet } from './helper-strip/sheet'
import { onStopChange, resetStops, settleStop } from './helper-strip/stops'
import { icon } from './icon'
import './helper-strip.css'

export { helperLive } from './helper-strip/ledger'
export { onLaneLog, onLaneTool } from './helper-strip/raw-log'
export { onHelperStopResult } from './helper-strip/stops'

const title = h('span', { class: 'hs-title' })
const badge = h('span', { class: 'hs-badge', 'aria-hidden': 'true' })
const pill = h(
  'button',
  { id: 'helperstrip', class: 'hstrip', hidden: true, onclick },
  h('i', { class: 'hs-pulse' }),
  title,
  arrow(),
)
const headKey = h(
  'button',
  { id: 'hsbtn', class: 'hbtn hs-btn', hidden: true, onclick },
  icon('list-todo', 'flip'),
  badge,
)

/** `headRight`: the header's group of keys. */
export function initHelperStrip(headRight: HTMLElement): void {
  headRight.prepend(headKey)
  headRight.closest('header')?.after(pill)
  onStopChange(render)
}

export function onAgentHelper(frame: Down<'agent_helper'>): void {
  const task = ledger.pickHelper(frame)
  ledger.noteClock(task?.at)
  if (!task || !ledger.put(task)) return
  settleStop(task)
  render()
}

export function onAgentHelpersSync({ items, at }: Down<'agent_helpers_sync'>): void {
  ledger.replaceAll(items).forEach(settleStop)
  ledger.noteClock(at)
  render()
}

/** A new conversation with an agent begins without the old one's tasks. */
export function helperTopicCut(thread: ThreadId): void {
  ledger.dropStartedBefore(agentIdOf(thread), ledger.now())
  render()
}
onThreadCleared(helperTopicCut)

export function render(): void {
  const tasks = tasksOfThread()
  const count = ledger.liveCount(tasks)
  const text = stripText(count)
  setText(title, text)
  setText(badge, count.n ? String(count.n) : '')
  setAttr(headKey, 'aria-label', text)
  for (const el of [pill, headKey]) setAttr(el, 'hidden', count.n ? null : '')
  if (agentOfThread()) renderSheet()
  else closeTaskSheet()
  paintEndLines(tasks, revealHelper)
}

export function resetHelperStrip(): void {
  resetStops()
  resetRawLogs()
  ledger.resetLedger()
  unfolded.clear()
  closeTaskSheet()
  render()
}
onWipe('background tasks', resetHelperStrip)

function onclick(): void {
  openTaskSheet(tasksOfThread)
}

/** Opens the sheet at an ended task, with a sub-agent's report in sight. */
function revealHelper(hid: string): void {
  unfolded.add(foldId('ended'))
  if (tasksOfThread().find((task) => task.hid === hid)?.kind === 'agent') unfolded.add(foldId('card', hid))
  openTaskSheet(tasksOfThread, hid)
}

/** The cloud assistant's own orders stand in the ledger under its thread's name. */
function agentOfThread(): string {
  return activeBrain === 'assistant' ? 'assistant' : agentIdOf(activeBrain)
}

function tasksOfThread(): HelperTask[] {
  return ledger.helpersOf(agentOfThread())
}

function stripText({ running, queued }: { running: number; queued: number }): string {
  if (running) return t(queued ? 'acw.hp.strip_both' : 'acw.hp.strip_run', { n: running, m: queued })
  return queued ? t('acw.hp.strip_queue', { n: queued }) : t('acw.hp.title')
}
