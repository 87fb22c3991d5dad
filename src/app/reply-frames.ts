/** The reply side of a conversation: which turns run, which lines wait, and what the header says meanwhile. */

import { t } from '@/i18n'
import type { MsgFate, Receipt } from '@/ui/msg-fate'
import { toast } from '@/ui/notify'
import { syncSendMode } from '@/ui/reply-stop'
import { endThinking, onThinking, startThinking } from '@/ui/thinkline'
import { agentThread, brainOf } from '@/util/brain-id'
import { isAssistantReply } from '@/util/hist-merge'
import { armPending } from '@/util/pending'
import type { ReplyBooks, ReplyMeta } from '@/util/reply-books'
import { isStopped } from '@/util/stopped-turns'
import { table } from '@/util/table'
import { FRAME } from '@/wire/frames'
import type { Down, FrameHandlers, ThreadId, TurnId } from '@/wire/types'
import { renderHead, setStatus, showPhase, showThreadStatus } from './head-status'
import { type ContentDeps, contentFrames, initContent } from './reply-frames/content'
import { activeBrain } from './thread'

export interface ReplyFramesDeps extends ContentDeps {
  MF: MsgFate
  /** A turn begins under this number, whatever had it before. */
  forgetReusedTurn(turn: TurnId): void
  replyBooks: ReplyBooks
  getAgentName(agentId: string): string
  agentIsBusy(thread: ThreadId): boolean
  /** Every log line of every agent. */
  noteTaskLog(frame: Down<'task_log'>): void
}

/** A queued line's turn begins a moment after the one before it ended; only a longer silence means rest. */
const SETTLE_MS = 1500
/** As long as thoughts are believed without a further frame. */
const SILENCE_MS = 45_000
const TOAST_MS = 4000

let deps: ReplyFramesDeps

export const frames: FrameHandlers = {
  ...contentFrames,
  [FRAME.REPLY_START]: onReplyStart,
  [FRAME.REPLY_END]: onReplyEnd,
  [FRAME.DOING]: onDoing,
  [FRAME.TASK_LOG]: onTaskLog,
  [FRAME.TURN_QUEUED]: onReceipt,
  [FRAME.TURN_MERGED_INTO_RUNNING]: onReceipt,
  [FRAME.TURN_INPUT_READ]: onReceipt,
  [FRAME.TURN_INPUT_STOPPED]: onReceipt,
  [FRAME.TURN_INPUT_UNCERTAIN]: onReceipt,
}

export function initReplyFrames(given: ReplyFramesDeps): void {
  deps = given
  initContent(given)
}

/**
 * Makes up for a `reply_end` that went missing, or the thread would be shown as replying until the connection drops.
 * A history that holds a turn's line and an answer to it only raises the suspicion: the cloud also sends such frames
 * in the middle of a turn. For a turn that another device began it is the only sign.
 */
export function endAnsweredTurns({ reconcile, brain = '', entries: told = [] }: Down<'history'>): void {
  const { replyingByBrain, replyMeta } = deps.replyBooks
  if (reconcile && !replyingByBrain[brain] && told.some(isAssistantReply)) endForeignTurn(brain)
  // A full history follows the replay of missed turns. It holds older answers too, so a turn must have spoken.
  const threads = reconcile ? [brain] : Object.keys(replyingByBrain).filter((thread) => replyMeta[thread]?.spoke)
  for (const thread of threads) {
    const own = reconcile ? told : told.filter((entry) => brainOf(entry) === thread)
    for (const [turn, open] of Object.entries(replyingByBrain[thread] ?? {})) {
      const line = open.replyTo ? own.findIndex(({ cmid }) => cmid === open.replyTo) : -1
      if (line < 0) continue
      if (isStopped(thread, turn)) onReplyEnd({ type: FRAME.REPLY_END, brain: thread, turn })
      else if (!open.answered && own.slice(line).some(isAssistantReply)) {
        open.answered = true
        noteSignOfLife(thread)
      }
    }
    endWhenSilent(thread)
  }
  syncSendMode()
}

/** The suspicion is confirmed by a long silence, unless the thread's agent is known to be at work. */
function endWhenSilent(thread: ThreadId): void {
  const { replyingByBrain, replyMeta } = deps.replyBooks
  if (!Object.values(replyingByBrain[thread] ?? {}).some(({ answered }) => answered)) return
  const msLeft = deps.agentIsBusy(thread) ? SILENCE_MS : (replyMeta[thread]?.lastAt ?? 0) + SILENCE_MS - Date.now()
  if (msLeft > 0) armPending(`silence:${thread}`, msLeft, () => endWhenSilent(thread))
  else endSuspectedTurns(thread)
}

function endSuspectedTurns(brain: ThreadId): void {
  for (const [turn, { answered }] of Object.entries(deps.replyBooks.replyingByBrain[brain] ?? {})) {
    if (answered) onReplyEnd({ type: FRAME.REPLY_END, brain, turn })
  }
  syncSendMode()
}

/** A turn that another device stopped leaves no answer by which a lost `reply_end` could be noticed. */
export function endCancelledTurn({ agentId = '', chat, cancelled }: Down<'agent_done'>): void {
  const brain = agentThread(agentId)
  const [turn] = Object.keys(deps.replyBooks.replyingByBrain[brain] ?? {})
  if (chat && cancelled && turn) onReplyEnd({ type: FRAME.REPLY_END, brain, turn })
}

function onReplyStart({ brain, turn, replyTo }: Down<'reply_start'>): void {
  const { replyingByBrain, replyMeta, queuedByBrain, replyToByTurn } = deps.replyBooks
  const thread = brain || activeBrain
  // The thread has gone on to its next turn.
  endSuspectedTurns(thread)
  const now = Date.now()
  if (isNumbered(turn)) deps.forgetReusedTurn(turn)
  const mark = isNumbered(turn) ? turn : `_${now}`
  const turns = replyingByBrain[thread] ?? table()
  turns[mark] = { replyTo, startedAt: now }
  replyingByBrain[thread] = turns
  replyMeta[thread] = newMeta()
  if (queuedByBrain[thread]) queuedByBrain[thread]--
  if (replyTo) {
    replyToByTurn[mark] = replyTo
    deps.MF.started(replyTo)
  }

  if (!isOpen(thread)) return
  if (thread === 'assistant') startThinking()
  else showPhase('thinking')
}

function onReplyEnd({ brain, turn }: Down<'reply_end'>): void {
  const { replyingByBrain, replyToByTurn } = deps.replyBooks
  const thread = brain || activeBrain
  deps.MF.ended(thread)
  armPending(`settle:${thread}`, SETTLE_MS, () => settle(thread))
  if (thread === 'assistant') endThinking(isNumbered(turn) ? turn : true)

  const turns = replyingByBrain[thread] ?? table()
  for (const mark of isNumbered(turn) ? [turn] : Object.keys(turns)) {
    delete turns[mark]
    delete replyToByTurn[mark]
  }
  if (Object.keys(turns).length === 0) stopReplying(thread)
}

function endForeignTurn(thread: ThreadId): void {
  if (thread === 'assistant') endThinking()
  if (deps.replyBooks.replyMeta[thread]) stopReplying(thread)
}

function stopReplying(thread: ThreadId): void {
  const { replyingByBrain, replyMeta } = deps.replyBooks
  delete replyingByBrain[thread]
  delete replyMeta[thread]
  if (isOpen(thread)) showThreadStatus()
}

function settle(thread: ThreadId): void {
  const { replyingByBrain, queuedByBrain } = deps.replyBooks
  if (replyingByBrain[thread]) return
  deps.MF.settle(thread)
  if (!queuedByBrain[thread]) return
  queuedByBrain[thread] = 0
  renderHead()
}

function onReceipt(receipt: Receipt): void {
  const { queuedByBrain, replyMeta } = deps.replyBooks
  const thread = receipt.brain || activeBrain
  const queued = receipt.type === FRAME.TURN_QUEUED
  const { count, text } = deps.MF.frame(receipt, queuedByBrain[thread] ?? 0)
  queuedByBrain[thread] = count
  if (queued) replyMeta[thread] ??= newMeta()
  noteSignOfLife(thread)
  if (text && isOpen(thread)) {
    setStatus(text)
    if (queued) toast(t(text.key, text.vars), TOAST_MS)
  }
  renderHead()
}

function onDoing({ brain, text = '', agent, act }: Down<'doing'>): void {
  const thread = brain || activeBrain
  const reply = deps.replyBooks.replyMeta[thread] ?? newMeta()
  deps.replyBooks.replyMeta[thread] = reply
  const dispatch = agent && t('dispatch.to', { name: deps.getAgentName(agent) || t('list.mycomputer') })
  reply.activity = dispatch ? t('doing.with_agent', { text, dispatch }) : text
  reply.lastAt = Date.now()
  reply.reading ||= act === 'reading'
  if (isOpen(thread)) setStatus(reply.activity, act === 'reading' ? act : undefined)
}

/** Only the cloud assistant's thinking is shown, and only until its reply begins. */
function onTaskLog(frame: Down<'task_log'>): void {
  const { agentId = '', kind, text = '', turn } = frame
  deps.noteTaskLog(frame)
  noteSignOfLife(agentId === 'assistant' ? agentId : agentThread(agentId))
  if (agentId !== 'assistant' || kind !== 'thinking' || activeBrain !== 'assistant') return
  if (!deps.replyBooks.replyMeta[activeBrain]?.spoke) onThinking(text, turn)
}

function noteSignOfLife(thread: ThreadId): void {
  const reply = deps.replyBooks.replyMeta[thread]
  if (reply) reply.lastAt = Date.now()
}

function newMeta(): ReplyMeta {
  const now = Date.now()
  return { startedAt: now, lastAt: now, activity: '', reading: false, spoke: false }
}

/** Only such a turn can be ended on its own; a `reply_end` without a number ends all of the thread's. */
function isNumbered(turn: TurnId | undefined): turn is TurnId {
  return /^\d+$/.test(String(turn))
}

function isOpen(thread: ThreadId): boolean {
  return thread === activeBrain
}
