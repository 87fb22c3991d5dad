/** The rule across the log where a conversation was compacted, or could not be. The cloud writes its sentence. */

import { type HistEntry, shownText } from '@/util/hist-entry'
import { h } from './dom'

export function compactMarkEl(entry: HistEntry): HTMLElement {
  const text = shownText(entry)
  const look = entry.kind === 'compact' ? 'cmp-mark' : 'cmp-mark fail'
  return h('div', { class: look, role: 'separator', 'aria-label': text }, h('span', null, text))
}
