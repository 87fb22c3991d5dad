/** Quoting a message: the bar above the composer while the answer is written, and the block above it afterwards. */

import { t } from '@/i18n'
import { type HistEntry, shownText } from '@/util/hist-entry'
import { table } from '@/util/table'
import { seqOf, timeOf } from '@/viewcore/chat-list'
import type { QuoteRef } from '@/wire/types'
import { h } from '../dom'
import { icon } from '../icon'
import { toast } from '../notify'
import { tools } from './deps'
import { jumpTo } from './jump'

/** In code points. */
const QUOTE_MAX = 300
const WHO_MAX = 40

const PLACEHOLDERS = table({
  image: 'hist.q_image',
  video: 'hist.q_video',
  file: 'hist.q_file',
  voice: 'hist.q_voice',
} as const)

let pending: { quote: QuoteRef; bar: HTMLElement } | undefined

export function canQuote(entry: HistEntry): boolean {
  const spoken = entry.r === 'me' || entry.r === 'cc'
  return spoken && seqOf(entry) > 0 && !entry.pend && !entry.sys && quoteText(entry) !== ''
}

export function startQuote(entry: HistEntry): void {
  if (tools.hasStaged()) {
    toast(t('hist.quote_attach'))
    return
  }
  clearQuote()
  const who = cut(tools.whoOf(entry), WHO_MAX)
  const quote = { seq: seqOf(entry), ts: timeOf(entry), r: entry.r, text: quoteText(entry), ...(who && { who }) }
  const close = h('button', { class: 'iconbtn', 'aria-label': t('hist.quote_cancel'), onclick: cancel }, icon('x'))
  pending = { quote, bar: h('div', { class: 'hqbar' }, h('div', { id: 'hqtext' }, ...wording(quote)), close) }
  // Where the shell draws the composer, ours is off the page.
  if (tools.composeRow.isConnected) tools.composeRow.before(pending.bar)
  else document.getElementById('logwrap')?.append(pending.bar)
  tools.composer.setAttribute('aria-describedby', 'hqtext')
  tools.composer.focus()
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

function cancel(click: Event): void {
  click.stopPropagation()
  clearQuote()
  tools.composer.focus()
}

function wording(quote: QuoteRef): HTMLElement[] {
  return [h('b', { dir: 'auto' }, speakerOf(quote)), h('span', { dir: 'auto' }, quote.text)]
}

function quoteText(entry: HistEntry): string {
  const placeholder = PLACEHOLDERS[entry.kind ?? '']
  return cut(shownText(entry).trim() || entry.name || (placeholder ? t(placeholder) : ''), QUOTE_MAX)
}

function cut(text: string, codePoints: number): string {
  return [...text].slice(0, codePoints).join('')
}
