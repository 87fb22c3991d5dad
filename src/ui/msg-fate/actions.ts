/** Recall, edit and send now, as the ledger sees them. A bubble changes only when the cloud has confirmed. */

import { t } from '@/i18n'
import { isWaiting } from '@/util/fate-step'
import type { Down, ThreadId } from '@/wire/types'
import { announce, rememberRawText } from '../bubble'
import type { QueuedLine } from '../composer'
import { afterEdit, type FateEntry, isBeingEdited, type Lines } from './lines'
import { paintQueueMark, type QueueAction, setOwnText } from './marks'

/** Told of every press. False: nothing was sent, and the keys come back. */
export type OnQueueAction = (action: QueueAction, line: QueuedLine) => boolean

export type QueueOpAnswer = Pick<Down<'queue_op_result'>, 'op' | 'cmid' | 'ok' | 'reason' | 'note'>

export interface QueueOpOutcome {
  count: number
  /** What to tell the user; "" for nothing. */
  text: string
}

export function pressAction(lines: Lines, entry: FateEntry, action: QueueAction, tellHost: OnQueueAction): void {
  if (entry.busy || entry.state !== (action === 'cancel' ? 'editing' : 'queued')) return
  if (action === 'cancel' || action === 'edit') {
    closeEdits(lines, entry.brain)
    if (action === 'edit') lines.update(entry, { state: 'editing' })
    tellHost(action, entry)
    return
  }
  lines.update(entry, { busy: true })
  if (!tellHost(action, entry)) lines.update(entry, { busy: false })
}

/** An edit that is already on its way stays: only its answer closes it. */
export function closeEdits(lines: Lines, thread: ThreadId): void {
  const open = lines.all().filter((entry) => isBeingEdited(entry) && entry.brain === thread)
  for (const entry of open) lines.update(entry, { state: afterEdit(entry) })
}

export function applyAnswer(lines: Lines, answer: QueueOpAnswer, count: number): QueueOpOutcome {
  const entry = lines.get(answer.cmid ?? '')
  const done = answer.ok === true
  const text = done ? doneText(answer) : refusalText(answer)
  // The history that follows the answer marks a line that the ledger no longer holds.
  if (!entry) return { count, text }

  const { state, pendingText } = entry
  if (done) entry.unheard = false
  const editClosed = answer.op === 'edit' && state === 'editing'
  lines.update(entry, { busy: false, pendingText: '', state: editClosed ? afterEdit(entry) : state })
  if (done && answer.op === 'edit') showEdited(entry, pendingText)
  if (!done || answer.op !== 'recall') return { count, text }

  lines.update(entry, { state: 'recalled' })
  paintQueueMark(entry.el, 'recalled')
  announce(t('queue.recalled'))
  return { count: isWaiting(state) ? Math.max(0, count - 1) : count, text }
}

function showEdited(entry: FateEntry, text: string): void {
  entry.text = text || entry.text
  if (!entry.el) return
  announce(t('queue.edited'))
  setOwnText(entry.el, entry.text)
  rememberRawText(entry.el, entry.text)
  if (!entry.el.matches('.q-recalled')) paintQueueMark(entry.el, 'edited')
}

function doneText({ op, note }: QueueOpAnswer): string {
  return op === 'now' && note === 'next' ? t('queue.nowNext') : ''
}

function refusalText({ reason }: QueueOpAnswer): string {
  if (reason === 'not_queued' || reason === 'handed') return t('queue.opGone')
  return t(reason === 'not_editable' ? 'queue.opNotEditable' : 'queue.opFailed')
}
