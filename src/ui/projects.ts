/** The read-only sheet of the person's projects: the list, and one project's tasks. It lays out what it is told. */

import { lookUp, t } from '@/i18n'
import type { ApiResult } from '@/net/me-api'
import { projectDetail, projectsList } from '@/net/projects-api'
import { intlLocale } from '@/util/format'
import { asList, asNumber, asRecord, asText, isRecord } from '@/util/read'
import { type Child, h } from './dom'
import { openSheet } from './sheet'
import './me-sheets.css'

type Fields = Record<string, unknown>

/** The project of work that belongs to none. */
const INBOX = 'inbox'

/** Closing the sheet, as the wipe does, voids every answer that is still on its way. */
export function openProjects(): void {
  const title = h('h2', { class: 'cdphead', tabindex: -1 })
  const back = h(
    'button',
    { class: 'proj-back', 'aria-label': t('proj.back'), onclick: showList },
    `‹ ${t('proj.title')}`,
  )
  const body = h('div', { class: 'me-list', tabindex: 0, role: 'group', 'aria-label': t('proj.title') })
  const done = h('button', { class: 'cfmbtn me-done', onclick: () => sheet.close() }, t('proj.close'))
  let generation = 0
  const sheet = openSheet(
    { id: 'projects', label: t('proj.title'), onClose: () => generation++ },
    back,
    title,
    body,
    done,
  )
  showList()

  function showList(): void {
    void show('list', t('proj.title'), projectsList(), ({ projects }) => {
      const rows = visibleRows(projects).map((row) => rowEl(row, () => showDetail(row)))
      return rows.length > 0 ? rows : [note(t('proj.empty'))]
    })
  }

  function showDetail(row: Fields): void {
    void show('detail', nameOf(row), projectDetail(asText(row.projectId)), detailEls)
  }

  async function show(
    view: 'list' | 'detail',
    heading: string,
    reading: Promise<ApiResult>,
    draw: (result: Fields) => Child[],
  ) {
    const mine = ++generation
    back.hidden = view === 'list'
    title.textContent = heading
    body.replaceChildren(note(t('proj.reading')))
    // What had the focus has just gone.
    title.focus()

    const answer = await reading
    if (mine !== generation) return
    if (answer.ok) return body.replaceChildren(h('div', null, ...draw(answer.result)))
    console.warn(`[projects] ${view} not read:`, answer.status, answer.reason)
    body.replaceChildren(note(t(answer.reason === 'signed_out' ? 'proj.signed_out' : 'proj.load_fail')))
  }
}

/** An empty inbox is a placeholder, not work that somebody did. */
function visibleRows(rows: unknown): Fields[] {
  return asList(rows)
    .filter(isRecord)
    .filter((row) => row.projectId !== INBOX || row.total || row.requirementCount)
}

function rowEl(row: Fields, onclick: () => void): HTMLElement {
  return h(
    'button',
    { class: `me-card proj-row ${row.projectId === INBOX ? 'inbox' : ''}`, onclick },
    h('span', { class: 'me-top' }, h('b', null, h('bdi', null, nameOf(row))), timeEl(row)),
    pathEl(row),
    countsEl(row),
  )
}

function detailEls(result: Fields): Child[] {
  const project = asRecord(result.project)
  const requirements = asList(result.requirements).map((one) =>
    h('li', null, h('bdi', null, asText(asRecord(one).text))),
  )
  const items = asList(result.workItems).filter(isRecord).map(itemEl)
  return [
    pathEl(project),
    Boolean(project.projectId) && countsEl(project),
    ...(requirements.length > 0 ? [h('h3', null, t('proj.reqs')), h('ul', null, ...requirements)] : []),
    h('h3', null, t('proj.items')),
    ...(items.length > 0 ? items : [note(t('proj.no_items'))]),
    result.truncated === true && note(t('proj.more', { n: items.length })),
  ]
}

function itemEl(item: Fields): HTMLElement {
  const state = asText(item.state) || 'open'
  const badge = h('span', { class: 'me-badge', 'data-state': state }, lookUp(`proj.st.${state}`) ?? state)
  return h(
    'div',
    { class: 'me-card' },
    h('span', { class: 'me-top' }, h('b', null, h('bdi', null, asText(item.title) || asText(item.workItemId))), badge),
    Boolean(item.lastResult) && h('p', { class: 'proj-result', dir: 'auto' }, asText(item.lastResult)),
    timeEl(item),
  )
}

function nameOf({ projectId, name, path }: Fields): string {
  return projectId === INBOX ? t('proj.inbox') : asText(name) || asText(path) || asText(projectId)
}

function pathEl(row: Fields): Child {
  const path = asText(row.path)
  return path && h('span', { class: 'me-line', title: path }, h('bdi', { dir: 'ltr' }, path))
}

function countsEl(row: Fields): HTMLElement {
  const counts = (['open', 'done', 'failed', 'cancelled'] as const).flatMap((state) => {
    const n = asNumber(row[`${state}Count`]) ?? 0
    return n > 0 || state === 'open' || state === 'done' ? t(`proj.${state}`, { n }) : []
  })
  return h('span', { class: 'proj-counts' }, counts.join(' · '))
}

function timeEl({ lastActivityAt }: Fields): Child {
  const at = new Date(asNumber(lastActivityAt) ?? 0)
  const format = { month: 'numeric', day: 'numeric', hour: '2-digit', minute: '2-digit' } as const
  return at.getTime() > 0 && h('time', null, at.toLocaleString(intlLocale(), format))
}

function note(text: string): HTMLElement {
  return h('p', { class: 'me-note', role: 'status' }, text)
}
