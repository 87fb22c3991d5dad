/** The sheet that searches the whole history of the open thread, in the cloud. */

import { t } from '@/i18n'
import { fmtTime } from '@/util/format'
import { asText } from '@/util/read'
import type { SearchHit } from '@/viewcore/hist-sync'
import { announce } from '../announce'
import { h, isComposing, isEnter } from '../dom'
import { icon } from '../icon'
import { openSheet, type Sheet } from '../sheet'
import { tools } from './deps'
import { jumpTo } from './jump'
import { speakerOf } from './quote'
import './search.css'

export { jumpTo }

const SEARCH_DEBOUNCE_MS = 300

export function openSearch(): Sheet {
  const line = tools.line()
  /** Only the answer to the latest request is shown. */
  let requests = 0
  let timer = 0
  let answered: { query: string; last?: SearchHit } = { query: '' }

  const field = h('input', {
    class: 'field',
    type: 'search',
    dir: 'auto',
    placeholder: t('hist.search_ph'),
    'aria-label': t('hist.search'),
    enterkeyhint: 'search',
    autocapitalize: 'off',
    autocorrect: 'off',
    autocomplete: 'off',
    'data-autofocus': true,
    oninput: () => searchIn(field.value.trim() ? SEARCH_DEBOUNCE_MS : 0),
    onkeydown(event) {
      if (isEnter(event)) searchIn(0)
    },
  })
  const close = h(
    'button',
    { class: 'iconbtn cdpx', 'aria-label': t('common.close'), onclick: () => sheet.close() },
    icon('x'),
  )
  const status = h('p', { class: 'hsearch-status', role: 'status' })
  const list = h('div')
  const more = h(
    'button',
    { class: 'hsearch-more', hidden: true, onclick: () => void runSearch(answered.query, answered.last) },
    t('hist.search_more'),
  )
  const found = h('div', { class: 'hsearch-found' }, list, more)
  const sheet = openSheet(
    { label: t('hist.search'), class: 'hsearch', onClose: forgetRequests },
    h('div', { class: 'sheethead' }, field, close),
    status,
    found,
  )
  sheet.panel.addEventListener('keydown', walkHits)
  return sheet

  function forgetRequests(): void {
    requests++
    clearTimeout(timer)
  }

  function searchIn(ms: number): void {
    clearTimeout(timer)
    const search = () => void runSearch(field.value.trim())
    if (ms > 0) timer = window.setTimeout(search, ms)
    else search()
  }

  /** With `before`, the hits go on behind that one. */
  async function runSearch(query: string, before?: SearchHit): Promise<void> {
    const request = ++requests
    if (query && !before) say(t('hist.searching'))
    const answer = await tools.sync.search(line, query, before)
    if (request !== requests) return
    if (!answer.ok) {
      // A reconnect overtook the answer, and the sheet is still waiting for one.
      if (answer.stale) return runSearch(query, before)
      return say(t('hist.search_failed'), () => void runSearch(query, before))
    }

    answered = { query, last: answer.hits.at(-1) ?? before }
    const rows = answer.hits.map(hitRow)
    if (!before) {
      list.replaceChildren()
      found.scrollTop = 0
    }
    list.append(...rows)
    if (document.activeElement === more) (rows[0] ?? field).focus()
    more.hidden = !answer.hasMore
    say(query && !list.firstChild ? t('hist.search_none') : '')
    // Seen at once, and otherwise not known.
    if (!before && rows.length > 0)
      announce(t('hist.search_found', { n: `${rows.length}${answer.hasMore ? '+' : ''}` }))
  }

  function say(words: string, retry?: () => void): void {
    function onclick({ detail }: MouseEvent): void {
      // The key goes with its words. From the field, Enter tries once more.
      if (detail === 0) field.focus()
      retry?.()
    }
    status.replaceChildren(retry ? h('button', { onclick }, words) : words)
  }

  function hitRow(hit: SearchHit): HTMLElement {
    const r = hit.r === 'me' ? 'me' : 'cc'
    const snippet = asText(hit.snippet)
    const start = Math.max(0, hit.at || 0)
    const end = start + Math.max(0, hit.len || 0)
    const match = h('mark', null, snippet.slice(start, end))
    function onclick(): void {
      sheet.close()
      void jumpTo(hit)
    }
    return h(
      'button',
      { class: `hs-hit ${r}`, onclick },
      h('small', null, h('bdi', null, speakerOf({ r, who: tools.whoOf({ r, brain: line }) })), ` · ${fmtTime(hit.ts)}`),
      h('span', null, h('bdi', null, snippet.slice(0, start), match, snippet.slice(end))),
    )
  }

  function walkHits(event: KeyboardEvent): void {
    if (isComposing(event) || (event.key !== 'ArrowDown' && event.key !== 'ArrowUp')) return
    event.preventDefault()
    const stops = [...sheet.panel.querySelectorAll<HTMLElement>('input, .hs-hit, .hsearch-more:not([hidden])')]
    stops[stops.findIndex((stop) => stop.matches(':focus')) + (event.key === 'ArrowDown' ? 1 : -1)]?.focus()
  }
}
