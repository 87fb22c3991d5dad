/** What an agent did for one message, folded away above it: the code check, the steps, the edited files. */

import { t } from '@/i18n'
import { agentIdOf, agentThread } from '@/util/brain-id'
import { agentRowOf } from '@/util/brain-name'
import type { HistEntry } from '@/util/hist-entry'
import { onWipe } from '@/util/wipe'
import type { DiffHandle, EditedFile, EditsCard, StepEntry } from '@/viewcore/activity-humanize'
import { WorkSay } from '@/viewcore/work-say'
import { logEl, placeScroll } from './bubble'
import { type Child, h, isEnter, setAttr } from './dom'
import { openDiff } from './work-view/change-sheet'
import { countsEl } from './work-view/counts'
import './work-view.css'

export { onDiffResult } from './work-view/change-sheet'

/** By identity, so that an open fold survives every redraw. */
const openFolds = new Set<string>()
onWipe('what the log has drawn', () => openFolds.clear())

export function workBlockEl({ work, codeChecks, seq = 0, ts = 0, brain }: HistEntry): HTMLElement | undefined {
  const { health, sum, edits } = WorkSay.view(work, codeChecks) ?? {}
  if (!health && !sum && !edits) return undefined
  const tag = `${seq}_${ts}`
  return h(
    'div',
    { class: 'wks' },
    health && fold(`wc${tag}`, 'wk-check', health.head, health.steps),
    sum && fold(`ws${tag}`, 'wk-sum', sum.text, sum.steps),
    edits &&
      fold(`we${tag}`, 'wk-edit', edits.head, edits.steps, countsEl(edits.total), fileList(edits, agentIdOf(brain))),
  )
}

/** Whether a file's changes can be fetched is the connector's to say, in every dashboard anew. */
export function syncDiffRows(): void {
  for (const row of logEl.querySelectorAll<HTMLElement>('.wk-f[data-agent]')) judge(row)
}

function fold(id: string, kind: string, title: string, steps: StepEntry[], counts?: Child, files?: Child): HTMLElement {
  const arrow = h('span', { class: 'wk-arw', 'aria-hidden': 'true' }, '›')
  const head = h('button', { class: 'wk-h', onclick: toggle }, h('span', { class: 'wk-ht' }, title), arrow, counts)
  const body = h('div', { class: 'wk-b' })
  const el = h('div', { class: `wk ${kind}` }, head, files, body)
  paint()
  return el

  function toggle(): void {
    if (!openFolds.delete(id)) openFolds.add(id)
    // Whoever unfolds more than fits is reading now, and what arrives must not pull them on.
    placeScroll(paint)
  }

  function paint(): void {
    const open = openFolds.has(id)
    // Most folds are never opened.
    if (open && !body.firstChild) body.append(...steps.map(stepLine))
    el.classList.toggle('open', open)
    head.ariaExpanded = String(open)
    body.hidden = !open
  }
}

function stepLine({ text, full, clock, say }: StepEntry): HTMLElement {
  return h(
    'div',
    { class: say ? 'wk-r wk-say' : 'wk-r' },
    clock ? h('span', { class: 'wk-ts' }, clock) : null,
    h('span', { class: 'wk-tx', dir: 'auto', title: full || null }, text),
  )
}

function fileList({ show, diff, more }: EditsCard, agentId: string): HTMLElement {
  const rest = more > 0 && h('div', { class: 'wk-more' }, t('acw.edit.more', { n: more }))
  return h('div', { class: 'wk-fs' }, ...show.map((file, at) => fileRow(file, diff[at], agentId)), rest)
}

function fileRow(file: EditedFile, handle: DiffHandle | undefined, agentId: string): HTMLElement {
  const row = h('div', { class: 'wk-f' }, h('span', { class: 'wk-nm' }, file.name), countsEl(file))
  if (!agentId || !handle?.ids.length) return row
  const open = (event: Event) => {
    if (!row.matches('.wk-dl')) return
    event.preventDefault()
    openDiff(agentId, file, handle)
  }
  row.addEventListener('click', open)
  row.addEventListener('keydown', (key) => (isEnter(key) || key.key === ' ') && open(key))
  row.dataset.agent = agentId
  judge(row)
  return row
}

function judge(row: HTMLElement): void {
  const opens = Boolean(agentRowOf(agentThread(row.dataset.agent ?? ''))?.diffOk)
  if (opens === row.matches('.wk-dl')) return
  row.classList.toggle('wk-dl', opens)
  setAttr(row, 'role', opens ? 'button' : null)
  setAttr(row, 'tabindex', opens ? '0' : null)
  setAttr(row, 'aria-label', opens ? `${row.firstChild?.textContent} · ${t('acw.diff.open')}` : null)
}
