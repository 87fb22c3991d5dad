/** Lines added and deleted. A count that is not known is not drawn. */

import type { LineCounts } from '@/viewcore/activity-humanize'
import { h } from '../dom'

export function countsEl(counts: LineCounts | null): HTMLElement | null {
  const { add = null, del = null } = counts ?? {}
  if (add === null && del === null) return null
  return h(
    'span',
    { class: 'wk-n' },
    add !== null && h('span', { class: 'wk-add' }, `+${add}`),
    del !== null && h('span', { class: 'wk-del' }, `−${del}`),
  )
}
