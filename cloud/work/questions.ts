/** An agent asks the person, on all devices at once. The first answer holds; silence counts as no. */

import { randomUUID } from 'node:crypto'
import { asText } from '@/util/read'
import { FRAME } from '@/wire/frames'
import type { Down, ThreadId } from '@/wire/types'
import { announceEntries } from '../history'
import type { Fields } from '../service'
import { announce, type Line } from '../socket/line'
import { type Account, addEntry } from '../store'

/**
 * One entry in work.questions, stored under the reqId of its frame. Closing it a second time has
 * no effect.
 */
export interface Question {
  frame: Down<'ultra_ask_human'>
  close(allowed: boolean): void
}

const OPEN_MS = 120_000
const HANDOFF_OPEN_MS = 600_000

/** Whether it was allowed. The question is withdrawn when `signal` is aborted. */
export function ask(account: Account, thread: ThreadId, question: string, kind?: 'handoff', signal?: AbortSignal) {
  const { work, clock } = account
  const reqId = `ask-${randomUUID()}`
  const frame = { type: FRAME.ULTRA_ASK_HUMAN, reqId, question, kind }

  return new Promise<boolean>((answer) => {
    function close(allowed: boolean): void {
      // Deleting the entry is what claims the question: an answer, an abort and the timeout all
      // come through here, and whichever is first settles it. Later calls find nothing to delete
      // and stay silent.
      if (!work.questions.delete(reqId)) return
      announce(account, { type: FRAME.ASK_DROP, reqId })
      answer(allowed)
    }
    function runOut(): void {
      // Checked before closing, because close does not report whether it did anything; without
      // this an answered question would still get the notice below.
      if (!work.questions.has(reqId)) return
      close(false)
      const text = 'A request for your approval ran out unanswered, and counted as a no.'
      announceEntries(account, thread, [addEntry(account, thread, { kind: 'notice', sys: 1, text })])
    }
    // Stored before it is announced, so that decide finds the entry however soon an answer comes.
    work.questions.set(reqId, { frame, close })
    announce(account, frame)
    signal?.addEventListener('abort', () => close(false))
    clock.after(kind ? HANDOFF_OPEN_MS : OPEN_MS, runOut, work.ended.signal)
  })
}

export function decide({ account }: Line, { reqId, allow }: Fields): void {
  // Only a literal true allows. An id that is already closed finds no entry and changes nothing.
  account.work.questions.get(asText(reqId))?.close(allow === true)
}
