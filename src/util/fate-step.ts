/** What a receipt of the cloud makes of one sent line, and of the number of lines that wait in its thread. */

import { lookUp } from '@/i18n'
import type { Down } from '@/wire/types'

export type FateState =
  /** Nothing heard yet. */
  | ''
  | 'queued'
  /** Queued, and its text is in the composer. */
  | 'editing'
  /** Given to the running turn; `read` once that turn has seen it. */
  | 'handed'
  | 'read'
  /** The cloud cannot tell whether the assistant saw it. */
  | 'uncertain'
  /** Its own turn began. */
  | 'started'
  /** One reply answered it together with other lines. */
  | 'merged'
  | 'settled'
  | 'stopped'
  | 'gone'
  | 'recalled'

/** The receipts that move a line; `turn_input_stopped` ends it instead. */
export type StepReceipt = Down<'turn_queued' | 'turn_merged_into_running' | 'turn_input_read' | 'turn_input_uncertain'>

export interface FateStep {
  state: FateState
  /** Why the line waits, when the cloud gave a reason that we have words for. */
  why: string
  count: number
}

export function isWaiting(state: FateState): boolean {
  return state === 'queued' || state === 'editing'
}

/** The words for a reason to wait; nothing for one we do not know. */
export function whyText(why: string): string | undefined {
  return lookUp(`msgfate.why.${why}`)
}

export function fateStep(prev: FateState, receipt: StepReceipt, count: number): FateStep {
  const withoutLine = isWaiting(prev) ? Math.max(0, count - 1) : count
  const seen = receipt.type === 'turn_input_read' || ('stage' in receipt && receipt.stage === 'read')

  if (receipt.type === 'turn_input_uncertain' || (prev === 'uncertain' && !seen)) {
    return { state: prev === 'read' ? 'read' : 'uncertain', why: '', count: withoutLine }
  }
  if (receipt.type !== 'turn_queued') {
    return { state: seen || prev === 'read' ? 'read' : 'handed', why: '', count: withoutLine }
  }
  const why = receipt.why && whyText(receipt.why) ? receipt.why : ''
  if (isWaiting(prev)) return { state: prev, why, count }
  // A line that comes back from the running turn goes to the head of the queue: its position says nothing of the rest.
  // A new one goes to the end, behind those of other devices too: of one's own there are no more than that.
  const cameBack = prev === 'handed' || prev === 'read'
  return { state: 'queued', why, count: cameBack ? count + 1 : Math.min(count + 1, receipt.position || Infinity) }
}

/** The count after a receipt that names no line. A merge without a number clears it, or it might never return to 0. */
export function legacyCount(receipt: Down<'turn_queued' | 'turn_merged_into_running'>, count: number): number {
  if (receipt.type === 'turn_queued') {
    const { position = 0 } = receipt
    return position > 0 ? Math.max(count, position) : count + 1
  }
  const { n = 0 } = receipt
  return n > 0 ? Math.max(0, count - n) : 0
}
