/** How devices hear of the stored conversation: all of it on connecting, then whatever is added, deleted or cleared. */

import { agentIdOf } from '@/util/brain-id'
import { asText } from '@/util/read'
import { FRAME } from '@/wire/frames'
import type { ThreadId } from '@/wire/types'
import { seenFrom } from './files'
import { originOf } from './http/exchange'
import type { Fields } from './service'
import { announce, type Instance, type Line, linesOf } from './socket/line'
import { type Account, agentOfThread, type Entry, entriesOf, epochOf, threadNamed } from './store'
import { letGoOf, stopThread } from './turns'
import { forgetBackground } from './work/background'

const RECENT_ENTRIES = 50

/** The newest entries of all threads. What lies below the `floor` is for the device to page through. */
export function sendFullHistory(line: Line, brain: ThreadId): void {
  const { account } = line
  const entries = account.entries.slice(Math.max(0, account.entries.length - account.historyWindow))
  line.send({
    type: FRAME.HISTORY,
    entries: wantedBy(line, entries),
    brain,
    resetEpoch: epochOf(account, brain),
    floor: String(entries[0]?.seq ?? account.lastSeq + 1),
    resetEpochs: account.resetEpochs,
  })
}

export function sendRecentHistory(line: Line, thread: ThreadId): void {
  sendEntries(line, thread, entriesOf(line.account, thread).slice(-RECENT_ENTRIES))
}

/** Tells every device, but the one that knows, of new or changed entries; not of those that were deleted meanwhile. */
export function announceEntries(account: Account, thread: ThreadId, entries: Entry[], knows?: Instance): void {
  const stored = account.entries.filter((entry) => entries.includes(entry))
  if (stored.length === 0) return
  for (const line of linesOf(account)) if (line.instance !== knows) sendEntries(line, thread, stored)
}

export function deleteEntry(account: Account, entry: Entry): void {
  const { brain, seq, ts } = entry
  const mark = { brain, seq, ts }
  // Whoever sent it may not know its number yet, and could not tell which of several lines is meant.
  announceEntries(account, brain, [entry])
  account.entries = account.entries.filter((other) => other !== entry)
  account.removed.push(mark)
  letGoOf(account, entry)
  announce(account, { type: FRAME.HISTORY_REMOVED, removed: [mark], brain, resetEpoch: epochOf(account, brain) })
}

/** The app asks up to three times with one id; only the first clears anything. */
export function startNewConversation({ account }: Line, frame: Fields): void {
  const brain = threadNamed(frame.brain)
  const clientMessageId = asText(frame.clientMessageId)
  const resetEpoch = account.epochsByRequest.get(clientMessageId) ?? clearThread(account, brain)
  if (clientMessageId) account.epochsByRequest.set(clientMessageId, resetEpoch)
  announce(account, { type: FRAME.SESSION_RESET, brain, clientMessageId, resetEpoch })
}

/** Gives the thread's new epoch. */
function clearThread(account: Account, thread: ThreadId): number {
  stopThread(account, thread)
  forgetBackground(account, agentIdOf(thread))
  account.entries = account.entries.filter(({ brain }) => brain !== thread)
  account.resetEpochs[thread] = epochOf(account, thread) + 1
  const agent = agentOfThread(account, thread)
  if (agent) agent.usage = { mark: 'reset' }
  return epochOf(account, thread)
}

function sendEntries(line: Line, brain: ThreadId, entries: Entry[]): void {
  const resetEpoch = epochOf(line.account, brain)
  line.send({ type: FRAME.HISTORY, entries: wantedBy(line, entries), brain, reconcile: true, resetEpoch })
}

function wantedBy({ wantsWork, request }: Line, entries: Entry[]): Entry[] {
  const origin = originOf(request)
  return entries.filter(({ text, work }) => wantsWork || text || !work).map((entry) => seenFrom(origin, entry))
}
