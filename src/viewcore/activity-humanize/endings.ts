/** One sentence for background tasks that ended together: "Background tasks completed (2), failed (1)". */

import { recordsIn } from '@/util/read'
import { table } from '@/util/table'
import { say, type TextKey } from './texts'

/**
 * Sets the order in which outcomes are read out, whatever order the tasks came in; a state not
 * listed here counts as 'unknown'.
 */
const END_ORDER = ['done', 'failed', 'stopped', 'skipped', 'unknown'] as const
const NOUN = table<TextKey>({ cmd: 'ahz.end.k_cmd', team: 'ahz.end.k_flow' })

export function endedText(given: readonly { kind?: string; state?: string }[]): string {
  const tasks = recordsIn(given)
  // The set keeps distinct nouns, so a second one means mixed kinds and calls for the general
  // noun. With no tasks there is no noun, and the text is empty.
  const [noun, another] = new Set(tasks.map(({ kind = '' }) => NOUN[kind] ?? 'ahz.end.k_agent'))
  if (!noun) return ''
  const what = say(another ? 'ahz.end.k_any' : noun)
  const outcomes = tasks.map(({ state }) => END_ORDER.find((outcome) => outcome === state) ?? 'unknown')
  return END_ORDER.filter((outcome) => outcomes.includes(outcome))
    .map((outcome, at) => {
      const n = outcomes.filter((one) => one === outcome).length
      return say(at === 0 ? 'ahz.end.first' : 'ahz.end.more', { what, st: say(`ahz.end.${outcome}`), n })
    })
    .join(say('ahz.end.sep'))
}
