/** What the thread block needs from the root and from the blocks beside it. */

import type { HistToolsDeps } from '@/ui/hist-tools'
import type { HistEntry } from '@/util/hist-entry'
import type { Down, ThreadId } from '@/wire/types'

export interface ThreadDeps {
  tools: Pick<HistToolsDeps, 'composer' | 'composeRow' | 'headRight' | 'nameButton' | 'searchButton' | 'hasStaged'>

  markTextSendFailed(bubble: HTMLElement, line: HistEntry): void

  /** What the spoken replies that came live are doing in the log. */
  liveBusy(): boolean
  coveredByLive(entry: HistEntry): boolean

  /** Whether its agent is at work. Undefined while the cloud has not said so on this connection. */
  isWorking(thread: ThreadId): boolean | undefined

  /** Another thread is on screen. Each step is guarded by itself. */
  onThreadChange: ((thread: ThreadId) => void)[]
  /** A thread was asked for, also when it was open already. */
  onThreadAsked: ((thread: ThreadId) => void)[]
  /** What a merge has brought, before any of it is drawn. */
  onLanded(entries: HistEntry[]): void
  /** `before` holds the entries that were there before the frame was merged. */
  afterHistoryFrame(frame: Down<'history'>, before: ReadonlySet<HistEntry>): void
}

export let deps: ThreadDeps

export function setDeps(record: ThreadDeps): void {
  deps = record
}
