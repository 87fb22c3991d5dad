/** Quoting a message: the bar above the composer while the answer is written, and the block above it afterwards. */

import { t } from '@/i18n'
import { activeBrain } from '@/net/active-brain'
import { backendToken } from '@/net/backend'
import { session } from '@/net/storage'
import { hasShellPlugin } from '@/util/native-shell'
import { personTable } from '@/util/person-table'
import { asList, asRecord } from '@/util/read'
import { onThreadCleared } from '@/util/thread-cleared'
import { tokenIdentity } from '@/util/token-identity'
import type { QuoteRef, ThreadId } from '@/wire/types'
import { h, setAttr } from '../dom'
import { icon } from '../icon'
import { withRoom } from '../lazy'
import { tools } from './deps'

const QUOTES_KEY = 'ew_quotes'

/** By thread: each has its own until the answer is sent. */
const pending = personTable<QuoteRef>('history sync, quote, search and menu')
onThreadCleared(clearQuote)
let shown: { quote: QuoteRef; bar: HTMLElement } | undefined

export function holdQuote(quote: QuoteRef): void {
  pending[activeBrain] = quote
  showQuote()
}

/** A reload keeps them, as it does the words that they go with. A composer of the shell's own keeps neither. */
export function takeQuotesFromLastPage(): void {
  const [person, quotes] = asList(session.getJson(QUOTES_KEY))
  const isOurs = person && person === tokenIdentity(backendToken())
  if (isOurs && !hasShellPlugin('NativeChatInteraction')) Object.assign(pending, asRecord(quotes))
  showQuote()
}

/** The quote stays until `clearQuote`, so that it survives a send that did not go out. */
export function peekQuote(thread: ThreadId = activeBrain): QuoteRef | undefined {
  return pending[thread]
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
  if (Object.keys(pending).length > 0) session.setJson(QUOTES_KEY, [tokenIdentity(backendToken()), pending])
  else session.remove(QUOTES_KEY)
  const quote = peekQuote()
  if (quote === shown?.quote) return
  shown?.bar.remove()
  shown = quote && { quote, bar: quoteBar(quote) }
  setAttr(tools.composer, 'aria-describedby', shown ? 'hqtext' : null)
  if (!shown) return
  // Where the shell draws the composer, ours is off the page.
  if (tools.composeRow.isConnected) tools.composeRow.before(shown.bar)
  else document.getElementById('logwrap')?.append(shown.bar)
}

/** Stands above the composer, with the key that takes the quote back. */
function quoteBar(quote: QuoteRef): HTMLElement {
  function onclick(click: Event): void {
    click.stopPropagation()
    clearQuote()
    tools.composer.focus()
  }
  const close = h('button', { class: 'iconbtn', 'aria-label': t('hist.quote_cancel'), onclick }, icon('x'))
  return h('div', { class: 'hqbar' }, h('div', { id: 'hqtext' }, ...wording(quote)), close)
}

/** Stands first in the quoting bubble; a tap goes to the quoted message. */
export function quoteBlock(quote: QuoteRef): HTMLElement {
  function onclick(click: Event): void {
    click.stopPropagation()
    withRoom(import('./search'), (room) => void room.jumpTo(quote))
  }
  return h('button', { type: 'button', class: 'qblk', onclick }, ...wording(quote))
}

export function speakerOf({ r, who }: Pick<QuoteRef, 'r' | 'who'>): string {
  return who || t(r === 'me' ? 'hist.quote_me' : 'hist.quote_other')
}

function wording(quote: QuoteRef): HTMLElement[] {
  return [h('b', { dir: 'auto' }, speakerOf(quote)), h('span', { dir: 'auto' }, quote.text)]
}
