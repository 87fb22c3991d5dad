/** The open-source software that is shipped, with its licences. The page names no package itself. */

import { local } from '@/net/storage'
import { byId, h } from '@/ui/dom'
import { asList, asRecord, asText } from '@/util/read'
import { adoptLang } from './lang'
import { LICENSES } from './licenses-texts'

const PLACES = [
  [/desktop-connector/, 'connector'],
  [/capacitor/i, 'mobile'],
  [/desktop-app/, 'desktop'],
  [/^public\//, 'web'],
] as const

const texts = LICENSES[adoptLang(local.get('ew_lang'))]
const field = byId('q', HTMLInputElement)
const message = byId('msg')

document.title = `${texts.ttl} · UVRA`
byId('ttl').textContent = texts.ttl
byId('back').textContent = texts.back
byId('back').addEventListener('click', goBack)
field.placeholder = texts.q
message.textContent = texts.load

readEntries().then(show, () => {
  message.textContent = texts.fail
  document.body.dataset.ready = 'fail'
})

function goBack(click: Event): void {
  if (history.length <= 1) return
  click.preventDefault()
  history.back()
}

async function readEntries(): Promise<Record<string, unknown>[]> {
  const response = await fetch('/oss-notices.json', { cache: 'no-cache' })
  if (!response.ok) throw new Error(`Answered ${response.status}`)
  return asList(asRecord(await response.json()).entries).map(asRecord)
}

function show(entries: Record<string, unknown>[]): void {
  const items = entries.map((entry) => ({
    el: itemOf(entry),
    words: `${asText(entry.name)} ${asText(entry.license)}`.toLowerCase(),
  }))
  byId('lead').textContent = texts.lead.replace('{n}', String(items.length))
  byId('list').append(...items.map(({ el }) => el))
  message.textContent = ''
  field.addEventListener('input', () => {
    const query = field.value.trim().toLowerCase()
    for (const { el, words } of items) el.hidden = !words.includes(query)
    message.textContent = items.every(({ el }) => el.hidden) ? texts.empty : ''
  })
  document.body.dataset.ready = String(items.length)
}

function itemOf({ name, version, license, where, text }: Record<string, unknown>): HTMLElement {
  const places = new Set(asList(where).map(asText).map(placeOf))
  const facts = h('small', null, h('bdi', null, asText(version)), h('bdi', { class: 'chip' }, asText(license)))
  return h(
    'details',
    null,
    h('summary', null, h('strong', null, h('bdi', null, asText(name))), facts),
    h('p', null, texts.where, [...places].join(' · ')),
    text ? h('pre', { dir: 'ltr', lang: 'en' }, asText(text)) : h('p', null, texts.none),
  )
}

function placeOf(label: string): string {
  const place = PLACES.find(([pattern]) => pattern.test(label))
  return place ? texts.w[place[1]] : label
}
