/**
 * The read-only sheet of what the cloud assistant may use as tools. Connecting happens in the desktop app.
 * A list that has not been read is never shown as an empty one.
 */

import { getCurLang, t } from '@/i18n'
import type { GmailStatus } from '@/net/gmail-api'
import { watchIdentity } from '@/util/identity'
import { shellPlugin } from '@/util/native-shell'
import { asRecord, asText, recordsIn } from '@/util/read'
import { onWipe } from '@/util/wipe'
import type { McpEndpoint } from '@/wire/types'
import { type Child, h } from './dom'
import { openSheet } from './sheet'
import './me-sheets.css'

/** Each gives nothing for "not read", and none rejects. */
export interface MyApisDeps {
  getList(): McpEndpoint[] | undefined
  catalog(): Promise<unknown[] | undefined>
  gmailStatus(): Promise<GmailStatus | null>
}

let deps: MyApisDeps
let listEl: HTMLElement | undefined
let gmail: GmailStatus | undefined
/** Turns stored names into readable ones. It is the service's, not the person's. */
let catalog: unknown[] | undefined
let watchingReturns = false

onWipe('sheets', () => {
  gmail = undefined
})

export function openMyApis(record: MyApisDeps): void {
  if (listEl) return
  deps = record
  const title = t('apis.title')
  listEl = h('div', { class: 'me-list', tabindex: 0, role: 'group', 'aria-label': title })
  const sheet = openSheet(
    { id: 'myapis', label: title, onClose },
    h('h2', { class: 'cdphead' }, title),
    h('p', { class: 'me-hint' }, t('apis.ro_hint')),
    listEl,
    h('button', { class: 'cfmbtn me-done', onclick: () => sheet.close() }, t('apis.done')),
  )
  refreshMyApis()
  watchReturns()
  void Promise.all([readCatalog(), refreshGmail()])
}

export function refreshMyApis(): void {
  if (!listEl) return
  const list = deps.getList()
  const cards = recordsIn(list).map(endpointCard)
  if (gmail?.connected) cards.unshift(card(t('apis.gmail_label'), gmail.email || t('apis.gmail_blurb'), true))
  if (cards.length === 0) cards.push(h('p', { class: 'me-note' }, t(list ? 'apis.none_ro' : 'apis.reading')))
  listEl.replaceChildren(...cards)
}

function onClose(): void {
  listEl = undefined
}

async function readCatalog(): Promise<void> {
  catalog ??= await deps.catalog()
  refreshMyApis()
}

/** A read that fails never turns a known connection into a missing one. */
async function refreshGmail(): Promise<void> {
  const samePerson = watchIdentity()
  const status = await deps.gmailStatus()
  if (!status || !samePerson()) return
  gmail = status
  refreshMyApis()
}

/** No frame tells of a change to the mail link, so an open sheet asks whenever the person comes back to it. */
function watchReturns(): void {
  if (watchingReturns) return
  watchingReturns = true
  const onReturn = (active: unknown) => void (active && listEl && refreshGmail())
  document.addEventListener('visibilitychange', () => onReturn(!document.hidden))
  const listen = async () =>
    shellPlugin('App')?.addListener?.('appStateChange', (state: unknown) => onReturn(asRecord(state).isActive))
  listen().catch(() => {
    // An older shell has only the page's own event.
  })
}

function endpointCard({ name, oauth, probe }: McpEndpoint): HTMLElement {
  const plain = (text: unknown) => asText(text).trim().toLowerCase()
  const known = catalog?.map(asRecord).find((item) => plain(item.name) === plain(name))
  const blurb = known ? asText(asRecord(known.blurb)[getCurLang() === 'zh' ? 'zh' : 'en']) : t('apis.custom_blurb')
  const connected = oauth === true || probe?.ok === true
  const why = connected ? undefined : probe
  return card(
    asText(known?.label) || asText(name),
    blurb,
    connected,
    why && h('p', { class: 'apis-why' }, '⚠️ ', h('bdi', null, asText(why.detail))),
    why?.hint && h('p', { class: 'apis-advice' }, '💡 ', h('bdi', null, asText(why.hint))),
  )
}

function card(label: string, blurb: string, connected: boolean, ...reasons: Child[]): HTMLElement {
  const state = t(connected ? 'apis.connected' : 'apis.not_connected')
  return h(
    'div',
    { class: `me-card ${connected ? 'on' : ''}` },
    h('span', { class: 'me-top' }, h('b', null, h('bdi', null, label)), h('span', { class: 'me-badge' }, state)),
    h('span', { class: 'me-line' }, h('bdi', null, blurb)),
    ...reasons,
  )
}
