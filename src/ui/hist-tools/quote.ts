/** Quoting a message: the bar above the composer while the answer is written, and the block above it afterwards. */

import { t } from '@/i18n'
import type { QuoteRef } from '@/wire/types'
import { h } from '../dom'
import { tools } from './deps'
import { jumpTo } from './jump'

let pending: { quote: QuoteRef; bar: HTMLElement } | undefined

/** Puts it above the composer, with the key that takes it back. */
export function holdQuote(quote: QuoteRef, close: HTMLElement): void {
  clearQuote()
  pending = { quote, bar: h('div', { class: 'hqbar' }, h('div', { id: 'hqtext' }, ...wording(quote)), close) }
  // Where the shell draws the composer, ours is off the page.
  if (tools.composeRow.isConnected) tools.composeRow.before(pending.bar)
  else document.getElementById('logwrap')?.append(pending.bar)
  tools.composer.setAttribute('aria-describedby', 'hqtext')
}

/** The quote stays until `clearQuote`, so that it survives a send that did not go out. */
export function peekQuote(): QuoteRef | undefined {
  return pending?.quote
}

/** A message with attachments carries no quote. */
export function takeQuote(): QuoteRef | undefined {
  const quote = tools.hasStaged() ? undefined : peekQuote()
  clearQuote()
  return quote
}

export function clearQuote(): void {
  if (!pending) return
  pending.bar.remove()
  pending = undefined
  tools.composer.removeAttribute('aria-describedby')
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
