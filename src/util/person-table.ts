/** Tables whose contents belong to whoever is signed in, or to one of their conversations. */

import { clearTable, table } from './table'
import { onThreadCleared } from './thread-cleared'
import { onWipe, type WipeStep } from './wipe'

/** Like `table`, and emptied by the wipe. For the top level of a module. */
export function personTable<Value>(step: WipeStep = 'caches by thread and agent'): ReturnType<typeof table<Value>> {
  const made = table<Value>()
  onWipe(step, () => clearTable(made))
  return made
}

/** Thread → value. A cleared conversation loses its own. */
export function conversationTable<Value>(): ReturnType<typeof table<Value>> {
  const made = personTable<Value>()
  onThreadCleared((thread) => delete made[thread])
  return made
}
