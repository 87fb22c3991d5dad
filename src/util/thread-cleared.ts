/**
 * What a conversation loses when it is cleared, whoever did it and however this device learns of it. State that belongs
 * to a thread joins where it is declared, at the top level of its module, as a person's state does with `onWipe`.
 *
 *     const drafts = personTable<string>()
 *     onThreadCleared((thread) => delete drafts[thread])
 */

import type { ThreadId } from '@/wire/types'
import { attempt } from './attempt'

type Reset = (thread: ThreadId) => unknown

const resets: Reset[] = []

/** The thread comes as its key in every table. The root draws afterwards what all of them have left. */
export function onThreadCleared(reset: Reset): void {
  resets.push(reset)
}

/** Only `clearBrainData` calls this: it is the one road. */
export function threadCleared(thread: ThreadId): void {
  for (const reset of resets) attempt('thread cleared', () => reset(thread))
}
