/**
 * A signature of what entries are about to show: equal signatures need no redraw.
 * Every field takes part, not a chosen few. One too many costs a redraw; one too few would swallow a change.
 */

import { isRecord } from './read'

/** Fields that change by themselves without changing what is shown. Those that begin with "_" never count. */
export const SKIP_KEYS = new Set<string>()

const SEED = 5381
const MAX_DEPTH = 6

/** "count:characters:hash", so that a collision of the hash has to match two more numbers. */
export function threadSig(thread: string, agentKind: string, entries: readonly unknown[]): string {
  let hash = SEED
  let characters = 0

  mix(`brain:${thread}`)
  mix(`kind:${agentKind}`)
  entries.forEach((entry, at) => {
    mix(` #${at + 1}`)
    mixValue(entry, 0)
  })
  return `${entries.length}:${characters}:${(hash >>> 0).toString(36)}`

  /** Mixes `label` and `text` as one text, without joining them. */
  function mix(label: string, text = ''): void {
    let next = hash
    for (let at = 0; at < label.length; at++) next = Math.imul(next, 33) ^ label.charCodeAt(at)
    for (let at = 0; at < text.length; at++) next = Math.imul(next, 33) ^ text.charCodeAt(at)
    hash = next ^ (label.length + text.length)
  }

  function mixValue(value: unknown, depth: number): void {
    if (typeof value === 'string') characters += value.length
    if (value === null) mix(' null')
    else if (value === undefined) mix(' undef')
    else if (typeof value === 'function') mix(' fn')
    else if (typeof value !== 'object') mix(` ${typeof value}:`, String(value))
    else if (depth > MAX_DEPTH) mix(' deep')
    else if (Array.isArray(value)) mixList(value, depth)
    else if (isRecord(value) && !value.nodeType) mixRecord(value, depth)
    else mix(' node')
  }

  function mixList(list: unknown[], depth: number): void {
    mix(` [${list.length}`)
    for (const item of list) mixValue(item, depth + 1)
    mix(' ]')
  }

  function mixRecord(record: Record<string, unknown>, depth: number): void {
    const names = Object.keys(record).sort()
    mix(` {${names.length}`)
    for (const name of names) {
      if (name.startsWith('_') || SKIP_KEYS.has(name)) continue
      mix(' k', name)
      mixValue(record[name], depth + 1)
    }
    mix(' }')
  }
}
