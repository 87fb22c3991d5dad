/** What a tool of the assistant really did, above its reply. Only the cloud's receipt says so, never the wording. */

import { t } from '@/i18n'
import type { HistEntry } from '@/util/hist-entry'
import { asText, recordsIn } from '@/util/read'
import { table } from '@/util/table'
import { h } from './dom'

const KINDS = table({ memory: 'rcpt.memory' } as const)

/** A kind that this version does not know is left out, never guessed at. */
export function receiptsEl({ receipts }: HistEntry): HTMLElement | undefined {
  const rows = recordsIn(receipts).flatMap((receipt) => {
    const key = KINDS[asText(receipt.k)]
    const text = asText(receipt.t).trim()
    if (!key || !text) return []
    const mark = h('span', { class: 'rcpt-ic', 'aria-hidden': 'true' }, '✓')
    return h(
      'div',
      { class: 'rcpt-r', 'data-k': receipt.k },
      mark,
      h('span', { class: 'rcpt-tx' }, t(key, { t: text })),
    )
  })
  return rows.length > 0 ? h('div', { class: 'rcpt' }, ...rows) : undefined
}
