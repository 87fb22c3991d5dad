/** Takes the cloud's `history` and `history_removed` frames into the local list, and does what follows from them. */

import { activeBrain } from '@/net/active-brain'
import { ackRenderedReplies } from '@/net/reply-ack'
import { announceReply } from '@/ui/bubble'
import { onSyncChange } from '@/ui/hist-tools'
import { noteSaid } from '@/ui/stopped-agents'
import { endThinking } from '@/ui/thinkline'
import { freshReplyThreads, isNews } from '@/ui/unseen'
import { brainOf } from '@/util/brain-id'
import { type HistEntry, shownText } from '@/util/hist-entry'
import { applyHistFrame, applyRemoved } from '@/util/hist-frame'
import { histKey, histSweep } from '@/util/hist-key'
import { interimLandedOnly, isAssistantReply } from '@/util/hist-merge'
import { serverSkew } from '@/util/server-clock'
import { onWipe } from '@/util/wipe'
import { newestNumber, seqOf } from '@/viewcore/chat-list'
import { FRAME } from '@/wire/frames'
import type { Down, FrameHandlers, ThreadId } from '@/wire/types'
import { deps } from './deps'
import { _net, renderNews, renderThread } from './draw'
import { noteLive } from './live-order'
import { noteNewReply } from './new-reply'
import { setThreadSig } from './paint'
import { HS, hist, inOpenThread, isReadingBack, saveHist, setHist } from './store'

type HistoryFrame = Down<'history'>

export const frames: FrameHandlers = { [FRAME.HISTORY]: onHistory, [FRAME.HISTORY_REMOVED]: onHistoryRemoved }

/** The newest number on this device when the last full history had come. What is older comes back, and is no news. */
let seenUpTo: number | undefined
onWipe('local history', () => {
  seenUpTo = undefined
})

/** The path of an audit that is to run after the next history frame, or "". */
export let _auditAfterHistory = ''

export function setAuditAfterHistory(path: string): void {
  _auditAfterHistory = path
}

function onHistory(frame: HistoryFrame): void {
  const before = new Set(hist)
  const mark = _net.mark()
  // A history frame proves that the line works.
  _net.flush()

  // On a device that has no history yet, all of it is old.
  const since = seenUpTo ?? (newestNumber(hist) || Infinity)
  const { changed, landed } = merge(frame)
  const news = landed.filter((entry) => !seqOf(entry) || seqOf(entry) > since)
  // What is said now came after all that this device has heard, though only the cloud's copies have a number.
  if (frame.reconcile) for (const entry of news) if (!before.has(entry)) noteLive(entry)
  deps.onLanded(landed)
  void ackRenderedReplies(frame.entries)
  // Also when the frame is another thread's: a reply may have landed here while the phone slept.
  if (!frame.reconcile) renderThread()
  else if (changed && frame.brain === activeBrain) showNews(news, landed, before)
  noteFreshReplies([...before], news)
  if (!frame.reconcile) seenUpTo = newestNumber(hist)

  _net.afterMerge(pathOf(frame), landed.filter(inOpenThread), mark)
  if (_auditAfterHistory) _net.audit(_auditAfterHistory)
  _auditAfterHistory = ''
  deps.afterHistoryFrame(frame, before)
}

function onHistoryRemoved(frame: Down<'history_removed'>): void {
  const left = applyRemoved(HS, frame, hist, serverSkew())
  if (left.n === 0) return
  setHist(left.hist)
  saveHist()
  onSyncChange('', 'removed')
}

function merge(frame: HistoryFrame) {
  const merged = applyHistFrame(HS, frame, { hist: () => hist, key: histKey, sweep: histSweep, viewing: isReadingBack })
  setHist(merged.hist)
  // These were drawn live, and the thread without them could look unchanged.
  if (merged.dropped.some(inOpenThread)) setThreadSig(null)
  if (merged.changed || merged.ridFilled) saveHist()
  return merged
}

function showNews(news: HistEntry[], landed: HistEntry[], before: ReadonlySet<HistEntry>): void {
  const here = news.filter(inOpenThread)
  // The same frames bring lines from other devices and mere numbers; only a reply ends the thinking.
  if (here.some(isAssistantReply)) endThinking()
  renderNews(interimLandedOnly(landed, inOpenThread))
  const unheard = here.filter((entry) => isNews(entry) && !before.has(entry))
  announceReply(...unheard.map((entry) => shownText(entry) || entry.name || ''))
}

function noteFreshReplies(before: HistEntry[], landed: HistEntry[]): void {
  const noticesOnly = new Set<ThreadId>()
  noteSaid(landed)
  for (const thread of freshReplyThreads(before, landed, brainOf, noticesOnly)) {
    noteNewReply(thread, true, noticesOnly.has(thread))
  }
}

/** Names the branch that a frame took, for the net's report. */
function pathOf({ reconcile, brain }: HistoryFrame): string {
  const isOpen = brain === activeBrain
  if (reconcile) return isOpen ? 'history:reconcile' : 'history:reconcile-other-brain'
  return !brain || isOpen ? 'history:same-brain' : 'history:kept-own-thread'
}
