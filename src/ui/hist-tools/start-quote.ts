/** Making a quote of a message, to answer it. */

import { t } from '@/i18n'
import { type HistEntry, shownText } from '@/util/hist-entry'
import { table } from '@/util/table'
import { seqOf, timeOf } from '@/viewcore/chat-list'
import { toast } from '../notify'
import { tools } from './deps'
import { holdQuote } from './quote'

/** In code points. */
const QUOTE_MAX = 300
const WHO_MAX = 40

const PLACEHOLDERS = table({
  image: 'hist.q_image',
  video: 'hist.q_video',
  file: 'hist.q_file',
  voice: 'hist.q_voice',
} as const)

export function canQuote(entry: HistEntry): boolean {
  const spoken = entry.r === 'me' || entry.r === 'cc'
  return spoken && seqOf(entry) > 0 && !entry.pend && !entry.sys && quoteText(entry) !== ''
}

export function startQuote(entry: HistEntry): void {
  if (tools.hasStaged()) {
    toast(t('hist.quote_attach'))
    return
  }
  const who = cut(tools.whoOf(entry), WHO_MAX)
  const quote = { seq: seqOf(entry), ts: timeOf(entry), r: entry.r, text: quoteText(entry), ...(who && { who }) }
  holdQuote(quote)
  tools.composer.focus()
}

function quoteText(entry: HistEntry): string {
  const placeholder = PLACEHOLDERS[entry.kind ?? '']
  return cut(shownText(entry).trim() || entry.name || (placeholder ? t(placeholder) : ''), QUOTE_MAX)
}

function cut(text: string, codePoints: number): string {
  return [...text].slice(0, codePoints).join('')
}
