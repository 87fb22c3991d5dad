/** Recall, edit and send now on the line: the frame goes out, the answer is awaited, and no edited word is lost. */

import { t } from '@/i18n'
import { connAccepted } from '@/net/conn-epoch'
import { getTransportOwner } from '@/net/ws'
import {
  cancelEditInComposer,
  composerFollowThread,
  editInComposer,
  endLateEdit,
  isEditing,
  type LentWords,
  lendFromComposer,
  type QueuedLine,
  takeFromComposer,
  takeLateEdit,
} from '@/ui/composer'
import type { MsgFate, QueueAction, QueueOpAnswer } from '@/ui/msg-fate'
import { setError, toast } from '@/ui/notify'
import { tellIfLost } from '@/ui/tell-if-lost'
import { watchIdentity } from '@/util/identity'
import { fitsOneMessage } from '@/util/kept-text'
import { armPending, clearPending } from '@/util/pending'
import type { ReplyBooks } from '@/util/reply-books'
import { onThreadCleared } from '@/util/thread-cleared'
import { FRAME } from '@/wire/frames'
import type { Down, ThreadId, Up } from '@/wire/types'
import { blockIfNotLoggedIn, wsSendForCurrentIdentity } from '../account'
import { renderHead } from '../head-status'
import { activeBrain } from '../thread'

export interface QueueOpsDeps {
  MF: MsgFate
  replyBooks: ReplyBooks
}

type QueueOp = NonNullable<QueueOpAnswer['op']>

const QUEUE_OP_WAIT_MS = 15_000
const TOAST_MS = 4000
const ERROR_MS = 4000

let deps: QueueOpsDeps
/** By line, what awaits its answer, and the words of an edit. The ledger would forget it in a drop. */
const awaited = new Map<string, { brain: ThreadId; words?: LentWords }>()

onThreadCleared((thread) => {
  for (const [cmid, { brain }] of awaited) if (brain === thread) forget(cmid)
})

export function initQueueOps(given: QueueOpsDeps): void {
  deps = given
}

/** A key under a queued line was pressed. False: nothing was sent. */
export function onQueueAction(action: QueueAction, line: QueuedLine): boolean {
  if (action === 'edit') editInComposer(line)
  else if (action === 'cancel') cancelEditInComposer()
  else if (blockIfNotLoggedIn()) return false
  else void sendQueueOp(action, line)
  return true
}

/** True when this press of send belongs to an open edit. */
export function sendQueueEdit(text: string): boolean {
  const line = isEditing() ? deps.MF.editing() : undefined
  if (isEditing() && !line) endLateEdit(activeBrain)
  const failure = line ? undefined : takeLateEdit()
  if (failure) {
    toast(t(failure), TOAST_MS)
    return true
  }
  if (!line || !text) return false
  const changed = text !== line.text.trim()
  if (changed && !fitsOneMessage(text)) {
    setError(t('queue.tooLong'), ERROR_MS)
    return true
  }
  if (changed && getTransportOwner() === 'web' && !connAccepted()) {
    setError(t('err.not_connected_send'), ERROR_MS)
    return true
  }
  if (changed) {
    const { cmid, brain } = line
    deps.MF.sendingEdit(cmid, text)
    void sendQueueOp('edit', { cmid, brain, text }, lendFromComposer(brain))
  } else {
    deps.MF.cancelEdit(line.brain)
    takeFromComposer(text)
  }
  return true
}

/** The queued line stays as it was. */
export function cancelQueueEdit(): void {
  if (!isEditing()) return
  deps.MF.cancelEdit(activeBrain)
  cancelEditInComposer()
}

/** Another thread is open, or the chat came or went. What is being edited and what was given back stay in theirs. */
export function keepWordsInThread(): void {
  const over = composerFollowThread()
  if (over) deps.MF.cancelEdit(over.brain)
}

export function onQueueOpResult(answer: Down<'queue_op_result'>): void {
  const thread = answer.brain || activeBrain
  const text = conclude(answer, thread)
  if (text && thread === activeBrain) toast(text, TOAST_MS)
}

export function forgetQueueOps(): void {
  for (const cmid of awaited.keys()) forget(cmid)
}

async function sendQueueOp(op: QueueOp, line: QueuedLine, words?: LentWords): Promise<void> {
  const { cmid, brain } = line
  const samePerson = watchIdentity()
  // Without a word: a refused frame has its red line already, and after silence it is open whether the cloud acted.
  const giveUp = () => conclude({ op, cmid, ok: false }, brain)
  awaited.set(cmid, { brain, words })
  const sent = await wsSendForCurrentIdentity(frameOf(op, line))
  const isLost = !sent || (await tellIfLost())
  if (!samePerson() || !awaited.has(cmid)) return
  if (isLost) giveUp()
  // It may have stood behind a long recording. Only now has the cloud its time to answer.
  else armPending(waitKey(cmid), QUEUE_OP_WAIT_MS, giveUp)
}

/** Gives what there is to tell the user. */
function conclude(answer: QueueOpAnswer, thread: ThreadId): string {
  const { cmid = '' } = answer
  awaited.get(cmid)?.words?.settle(answer.ok === true)
  forget(cmid)

  const { queuedByBrain } = deps.replyBooks
  const { count, text } = deps.MF.result(answer, queuedByBrain[thread] ?? 0)
  queuedByBrain[thread] = count
  renderHead()
  return text
}

/** Words that nobody has refused are gone, too. */
function forget(cmid: string): void {
  awaited.get(cmid)?.words?.settle(true)
  awaited.delete(cmid)
  clearPending(waitKey(cmid))
}

function frameOf(op: QueueOp, { cmid, brain, text }: QueuedLine): Up<`queue_${QueueOp}`> {
  if (op === 'edit') return { type: FRAME.QUEUE_EDIT, brain, cmid, text }
  return { type: op === 'recall' ? FRAME.QUEUE_RECALL : FRAME.QUEUE_NOW, brain, cmid }
}

function waitKey(cmid: string): string {
  return `queue-op:${cmid}`
}
