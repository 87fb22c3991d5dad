/** Entries whose own views are still to come, shown in plain words so that nothing of a conversation is hidden. */

import { type HistEntry, trimmedText } from '@/util/hist-entry'
import { recordsIn } from '@/util/read'
import { h } from './dom'

/** The steps of work that ended without a word. Beside a reply they are detail, and can wait for their fold. */
export function plainWork(entry: HistEntry): HTMLElement | undefined {
  if (trimmedText(entry)) return undefined
  return plainLines(recordsIn(entry.work?.steps).map((step) => step.x ?? `${step.t} ${step.a ?? ''}`))
}

function plainLines(lines: string[]): HTMLElement | undefined {
  const text = lines.join('\n').trim()
  return text ? h('div', { class: 'plainlines', dir: 'auto' }, text) : undefined
}
