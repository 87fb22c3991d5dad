/** A table whose contents belong to whoever is signed in. */

import { clearTable, table } from './table'
import { onWipe, type WipeStep } from './wipe'

/** Like `table`, and emptied by the wipe. For the top level of a module. */
export function personTable<Value>(step: WipeStep = 'caches by thread and agent'): ReturnType<typeof table<Value>> {
  const made = table<Value>()
  onWipe(step, () => clearTable(made))
  return made
}
