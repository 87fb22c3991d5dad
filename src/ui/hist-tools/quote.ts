/** Quoting a message: the bar above the composer while the answer is written, and the block above it afterwards. */

import { t } from '@/i18n'
import { activeBrain } from '@/net/active-brain'
import { personTable } from '@/util/person-table'
import { onThreadCleared } from '@/util/thread-cleared'
import type { QuoteRef, ThreadId } from '@/wire/types'
import { h, setAttr } from '../dom'
import { tools } from './deps'
import { jumpTo } from './jump'

/** By thread: each has its own until the answer is sent. */
const pending = personTable<{ quote: QuoteRef; bar: HTMLElement }>('history sync, quote, search and menu')
onThreadCleared(clearQuote)
let shown: HTMLElement | undefined

/** Puts it above the composer, with the key that takes it back. */
export function holdQuote(quote: QuoteRef, close: HTMLElement): void {
  pending[activeBrain] = {
    quote,
    bar: h('div', { class: 'hqbar' }, h('div', { id: 'hqtext' }, ...wording(quote)), close),
  }
  showQuote()
}

/** The quote stays until `clearQuote`, so that it survives a send that did not go out. */
export function peekQuote(): QuoteRef | undefined {
  return pending[activeBrain]?.quote
}

/** A message with attachments carries no quote. */
export function takeQuote(): QuoteRef | undefined {
  const quote = tools.hasStaged() ? undefined : peekQuote()
  clearQuote()
  return quote
}

export function clearQuote(thread: ThreadId = activeBrain): void {
  delete pending[thread]
  showQuote()
}

/** The open thread's, or none. */
export function showQuote(): void {
  const bar = pending[activeBrain]?.bar
  if (bar === shown) return
  shown?.remove()
  shown = bar
  setAttr(tools.composer, 'aria-describedby', bar ? 'hqtext' : null)
  if (!bar) return
  // Where the shell draws the composer, ours is off the page.
  if (tools.composeRow.isConnected) tools.composeRow.before(bar)
  else document.getElementById('logwrap')?.append(bar)
}

/** Stands first in the quoting bubble; a tap goes to the quoted message. */
export function quoteBlock(quote: QuoteRef): HTMLElement {
  function onclick(click: Event): void {
    click.stopPropagation()
    void jumpTo(quote)
  }
  return h('button', { type: 'button', class: 'qblk', onclick }, ...wording(quote))
}

export function speakerOf({ r, who }: Pick<QuoteRef, 'r' | 'who'>): string {
  return who || t(r === 'me' ? 'hist.quote_me' : 'hist.quote_other')
}

function wording(quote: QuoteRef): HTMLElement[] {
  return [h('b', { dir: 'auto' }, speakerOf(quote)), h('span', { dir: 'auto' }, quote.text)]
}
