/** What goes on beside the turns: open questions, background tasks, dispatched tasks, and what edits changed. */

import { agentHelpersSync } from '@/wire/builders'
import { askSync } from '@/wire/fields-ask'
import { dispatchLiveSync } from '@/wire/fields-dispatch'
import type { DiffItem, Down } from '@/wire/types'
import type { Line } from './socket/line'
import type { Background } from './work/background'
import type { Dispatch } from './work/dispatches'
import type { Question } from './work/questions'
import type { Proposal } from './work/stop-all'

/** A restart of the process loses all of it. */
export interface Work {
  /** Aborted by that restart. */
  ended: AbortController
  questions: Map<string, Question>
  background: Background[]
  dispatches: Map<string, Dispatch>
  proposal?: Proposal
  /** Of the proposals that a device without a line may still show. */
  stopResults: Set<Down<'stop_all_result'>>
  /** The agents' text files, by folder and path, once they were edited. */
  texts: Map<string, string>
  /** By diff id. */
  edits: Map<string, DiffItem>
}

export function tellOfWork({ account: { work, clock }, send }: Line): void {
  send(agentHelpersSync({ items: work.background.map(({ task }) => task), at: clock.now() }))
  for (const result of work.stopResults) send(result)
  send(dispatchLiveSync({ items: Array.from(work.dispatches.values(), ({ live }) => live) }))
  for (const { frame } of work.questions.values()) send(frame)
  send(askSync([...work.questions.keys()]))
}
