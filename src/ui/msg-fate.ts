/**
 * The delivery ledger: what became of the lines that were sent while the assistant was busy. It turns the cloud's
 * receipts into one state per line and shows it under the line's bubble. What it cannot know it does not show.
 */

import type { Wording } from '@/i18n'
import { fateStep, isWaiting, legacyCount, type StepReceipt } from '@/util/fate-step'
import { clearTable, table } from '@/util/table'
import type { Down, ThreadId } from '@/wire/types'
import type { QueuedLine } from './composer'
import { applyAnswer, closeEdits, type OnQueueAction, pressAction, type QueueOpAnswer } from './msg-fate/actions'
import { createLines, type FateEntry, isBeingEdited } from './msg-fate/lines'

export type { QueueOpAnswer } from './msg-fate/actions'
export { paintQueueMark, type QueueAction } from './msg-fate/marks'

export interface MsgFateDeps {
  logEl: HTMLElement
  onScreen(thread: ThreadId): boolean
  onAction: OnQueueAction
  /** Whether the line was stopped before anybody saw it. The ledger forgets it; the history must not. */
  onStopped?(cmid: string, stopped: boolean): void
  /** The line in the composer can be edited no longer: its turn began, or it is gone. */
  onEditOvertaken?(thread: ThreadId): void
}

export type MsgFate = ReturnType<typeof createMsgFate>

export type Receipt = StepReceipt | Down<'turn_input_stopped'>

export interface ReceiptOutcome {
  /** How many lines of the thread wait now. */
  count: number
  /** A sentence for the header, when the receipt names no line under which it could be shown. */
  text?: Wording
}

export function createMsgFate(deps: MsgFateDeps) {
  const { logEl, onScreen, onAction, onStopped = () => {}, onEditOvertaken = () => {} } = deps
  const lines = createLines({
    logEl,
    onScreen,
    onEditOvertaken,
    onPress: (entry, action) => pressAction(lines, entry, action, onAction),
  })
  const waitedAtDrop = table<number>()
  let turnsStarted = 0

  /** Registers a sent line. Without `el` its bubble is looked for once there is something to show. */
  function track(cmid: string, el: HTMLElement | undefined, brain: ThreadId, text: string): void {
    if (!cmid) return
    const entry = lines.getOrAdd(cmid)
    if (el) lines.bind(entry, el.closest<HTMLElement>('.bubble') ?? el)
    lines.update(entry, { brain: brain || entry.brain, text: text || entry.text })
  }

  function frame(receipt: Receipt, count: number): ReceiptOutcome {
    if (receipt.type === 'turn_input_stopped') {
      stopped(receipt.cmid ?? '')
      return { count: 0 }
    }
    if (!receipt.cmid) return unnamedReceipt(receipt, count)

    const entry = lines.getOrAdd(receipt.cmid)
    // Overtaken by the stop: no turn is left whose end would take the mark away again.
    if (entry.state === 'stopped' && receipt.type === 'turn_queued') return { count }
    if (entry.state === 'stopped') onStopped(entry.cmid, false)
    const { state, why, count: waiting } = fateStep(entry.state, receipt, count + ownBefore(receipt))
    if (state === 'uncertain' && entry.state !== state) {
      console.warn(`[msg-fate] uncertain cmid=${entry.cmid.slice(0, 8)} screen=none`)
    }
    lines.update(entry, { state, why, brain: entry.brain || receipt.brain || '', unheard: false })
    if (state === 'read' && entry.brain === 'assistant') entry.lead ??= runningLine(entry.brain)
    return { count: waiting }
  }

  function stopped(cmid: string): void {
    const entry = lines.get(cmid)
    if (entry?.state === 'read' || entry?.state === 'uncertain') return
    if (entry) lines.update(entry, { state: 'stopped' })
    onStopped(cmid, true)
  }

  /** From an older cloud, or about another device's lines: only the count moves. */
  function unnamedReceipt(receipt: StepReceipt, count: number): ReceiptOutcome {
    if (receipt.type === 'turn_queued') {
      const { position = 0 } = receipt
      const text: Wording =
        position > 1 ? { key: 'queue.received_n', vars: { n: position } } : { key: 'queue.received' }
      return { count: legacyCount(receipt, count), text }
    }
    if (receipt.type !== 'turn_merged_into_running') return { count }
    const here = receipt.brain ? linesOf(receipt.brain) : lines.all().filter(({ brain }) => onScreen(brain))
    const own = here.filter(({ state }) => isWaiting(state)).length
    // While lines of our own still wait, the sentence would read as if one of them had been taken in.
    return { count: Math.max(own, legacyCount(receipt, count)), text: own > 0 ? undefined : { key: 'queue.merged' } }
  }

  /** The line's own turn began. */
  function started(cmid: string): void {
    const entry = lines.get(cmid)
    if (entry) lines.update(entry, { state: 'started', started: ++turnsStarted })
    onStopped(cmid, false)
  }

  /** The thread's turn is over: lines that are seen later no longer join it. */
  function ended(thread: ThreadId): void {
    for (const entry of linesOf(thread)) entry.started = 0
  }

  /**
   * The thread has come to rest: nothing waits any more. Uncertain lines stay, for a receipt that may still come, and
   * so does one that is being edited: another device's turn may run, of which this one hears nothing.
   */
  function settle(thread: ThreadId): void {
    delete waitedAtDrop[thread]
    const over = linesOf(thread).filter((entry) => entry.state !== 'uncertain' && !isBeingEdited(entry))
    const riders = over.filter(({ state, lead }) => state === 'read' && lead?.state === 'started')
    const together = new Set(riders.flatMap((rider) => [rider, rider.lead]))
    for (const entry of over.reverse()) {
      if (together.has(entry)) lines.update(entry, { state: 'merged' })
      else if (isWaiting(entry.state) || entry.state === 'handed') lines.update(entry, { state: 'settled' })
      lines.remove(entry)
    }
  }

  /** An agent's chat turn ended without having seen the lines that were handed to it. */
  function agentDone({ agentId, chat }: Pick<Down<'agent_done'>, 'agentId' | 'chat'>): void {
    if (chat !== true) return
    for (const entry of linesOf(`agent:${agentId}`))
      if (entry.state === 'handed') lines.update(entry, { state: 'gone' })
  }

  /** After a redraw of the log. Newest first, so that of two equal sentences the newer takes the lower bubble. */
  function remount(): void {
    for (const entry of lines.all().reverse()) if (!entry.el?.isConnected) lines.update(entry)
  }

  /** Forgets every line, or those of one thread. */
  function reset(thread?: ThreadId): void {
    if (thread) delete waitedAtDrop[thread]
    else clearTable(waitedAtDrop)
    forget(thread ? linesOf(thread) : lines.all())
  }

  /** The connection is gone, and receipts may have gone with it. Whoever is editing a line goes on. */
  function lineLost(): void {
    for (const entry of lines.all()) {
      entry.unheard = true
      const { brain, state } = entry
      if (isWaiting(state)) waitedAtDrop[brain] = (waitedAtDrop[brain] ?? 0) + 1
    }
    forget(lines.all().filter((entry) => !isBeingEdited(entry)))
  }

  /** After a drop the count begins at 0, although what waited before it may wait still. */
  function ownBefore({ type, brain = '' }: StepReceipt): number {
    if (type !== 'turn_queued') return 0
    const before = waitedAtDrop[brain] ?? 0
    delete waitedAtDrop[brain]
    return before
  }

  function forget(entries: FateEntry[]): void {
    for (const entry of entries) {
      if (isWaiting(entry.state)) lines.update(entry, { state: '' })
      lines.remove(entry)
    }
  }

  /** The line whose new text the composer holds. What is typed in another thread is no edit of it. */
  function editing(): FateEntry | undefined {
    return lines.all().find((entry) => isBeingEdited(entry) && onScreen(entry.brain))
  }

  /** An earlier page was editing it. Whether it is still queued, the answer to the edit will tell. */
  function resumeEdit({ cmid, brain, text }: QueuedLine): void {
    lines.update(lines.getOrAdd(cmid), { brain, text, state: 'editing', unheard: true })
  }

  function sendingEdit(cmid: string, text: string): void {
    const entry = lines.get(cmid)
    if (entry) lines.update(entry, { busy: true, pendingText: text })
  }

  function linesOf(thread: ThreadId): FateEntry[] {
    return lines.all().filter(({ brain }) => brain === thread)
  }

  function runningLine(thread: ThreadId): FateEntry | undefined {
    const running = linesOf(thread).filter((entry) => entry.state === 'started' && entry.started > 0)
    return running.sort((a, b) => b.started - a.started)[0]
  }

  return {
    track,
    frame,
    started,
    ended,
    settle,
    agentDone,
    remount,
    reset,
    lineLost,
    editing,
    sendingEdit,
    resumeEdit,
    cancelEdit: (thread: ThreadId) => closeEdits(lines, thread),
    result: (answer: QueueOpAnswer, count: number) => applyAnswer(lines, answer, count),
  }
}
