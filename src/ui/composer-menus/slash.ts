/** The assistant's skills, commands and tools: opened by a slash in the composer, or from the plus menu to search. */

import { t } from '@/i18n'
import { type AgentSkills, matchSkills, type SkillEntry } from '@/util/agent-skills'
import { createSignature } from '@/util/signature'
import { showTextField } from '../compose-mode'
import { closestTo, h, isComposing, setAttr } from '../dom'
import { listOf, type SkillView } from './rows'

export interface SlashMenuDeps {
  ta: HTMLTextAreaElement
  menu: HTMLElement
  /** True when the native composer took the chosen text. */
  onFill(text: string): boolean
  getSkills(): AgentSkills
}

interface OpenMenu {
  view: SkillView
  query: string
  list: HTMLElement
  /** Where the user types: the composer, or the menu's own search field. */
  field: HTMLElement
  rows: SkillEntry[]
  highlighted: number
}

/** Nothing but a slash and the beginning of a word. */
const SLASH_DRAFT = /^\/\S*$/
const OTHER_SKILL = /^\/[^\s/]+\s+/
const LIST_ID = 'composer-skill-list'

const signature = createSignature()
let deps: SlashMenuDeps
let open: OpenMenu | undefined

export function initSlashMenu(given: SlashMenuDeps): void {
  deps = given
  const { ta, menu } = given
  let composing = false
  menu.classList.add('composer-menu')
  menu.role = 'dialog'
  ta.setAttribute('aria-autocomplete', 'list')

  ta.addEventListener('input', () => composing || updateSlashDraft(ta.value))
  ta.addEventListener('compositionstart', () => {
    composing = true
  })
  ta.addEventListener('compositionend', () => {
    composing = false
    updateSlashDraft(ta.value)
  })
  for (const el of [ta, menu]) el.addEventListener('keydown', onKey)
  // The focus stays where the user types, and with it a phone's keyboard.
  menu.addEventListener('mousedown', (press) => closestTo(press, '[data-cmd]') && press.preventDefault())
  menu.addEventListener('click', (click) => choose(closestTo(click, '[data-cmd]')?.dataset.cmd))
  const closeUnlessInside = (press: Event) =>
    press.composedPath().some((el) => el === menu || el === ta) || closeSlashMenu()
  document.addEventListener('pointerdown', closeUnlessInside, true)
}

/** True only while Enter has a row to choose. Otherwise "/etc" could never be sent. */
export function slashMenuOpen(): boolean {
  return chosenName() !== undefined
}

/** The menu shows while the whole text is such a draft. */
export function updateSlashDraft(text: string, composing = false): void {
  if (composing || !SLASH_DRAFT.test(text)) closeSlashMenu()
  else show('skills', text.slice(1), deps.ta)
}

export function openSkillMenu(view: SkillView): void {
  const words = t('skills.search')
  const search = h('input', {
    type: 'search',
    class: 'field composer-menu-search',
    placeholder: words,
    'aria-label': words,
  })
  search.addEventListener('input', () => {
    if (open) open.query = search.value
    slashRefresh()
  })
  show(view, '', search)
  search.focus()
}

export function closeSlashMenu(): void {
  if (!open) return
  open = undefined
  deps.menu.hidden = true
  deps.menu.replaceChildren()
  deps.ta.removeAttribute('aria-activedescendant')
  deps.ta.removeAttribute('aria-controls')
}

/** Leaves list and highlight alone unless something visible has changed: a dashboard comes every three seconds. */
export function slashRefresh(): void {
  if (!open) return
  const { view, query } = open
  const state = deps.getSkills()
  if (!signature.changed([state, view, query, t('skills.use')])) return
  const { items, connectors } = state
  const offered = view === 'plugins' ? [...items.filter(({ source }) => source === 'plugin'), ...connectors] : items
  open.rows = matchSkills(offered, query)
  open.list.replaceChildren(...listOf(open.rows, state, view, query))
  // A list box must hold options.
  open.list.role = open.rows.length > 0 ? 'listbox' : 'group'
  highlight(open, 0)
}

function show(view: SkillView, query: string, field: HTMLElement): void {
  closeSlashMenu()
  const { menu, ta } = deps
  const list = h('div', { id: LIST_ID, class: LIST_ID, 'aria-label': t('skills.use'), tabindex: -1 })
  open = { view, query, list, field, rows: [], highlighted: 0 }
  field.setAttribute('aria-controls', LIST_ID)
  menu.ariaLabel = t(view === 'plugins' ? 'skills.plugins' : 'skills.use')
  menu.append(...(field === ta ? [list] : [field, list]))
  menu.hidden = false
  signature.forget()
  slashRefresh()
}

function highlight(menu: OpenMenu, index: number): Element | undefined {
  const options = [...menu.list.querySelectorAll('.slashrow')]
  menu.highlighted = (index + options.length) % options.length || 0
  const current = options[menu.highlighted]
  for (const option of options) option.ariaSelected = String(option.classList.toggle('on', option === current))
  setAttr(menu.field, 'aria-activedescendant', current?.id ?? null)
  return current
}

function onKey(event: KeyboardEvent): void {
  if (!open || isComposing(event)) return
  const { key } = event
  const step = Number(key === 'ArrowDown') - Number(key === 'ArrowUp')
  const chooses = (key === 'Enter' || key === 'Tab') && open.rows.length > 0
  if (step || chooses || key === 'Escape') event.preventDefault()

  if (step) highlight(open, open.highlighted + step)?.scrollIntoView({ block: 'nearest' })
  if (chooses) choose(chosenName())
  if (key === 'Escape') {
    closeSlashMenu()
    deps.ta.focus()
  }
}

function chosenName(): string | undefined {
  const entry = open?.rows[open.highlighted]
  return entry?.connector ? undefined : entry?.name
}

function choose(name: string | undefined): void {
  if (name === undefined) return
  const { ta, onFill } = deps
  // From the plus menu it comes before what has been written, in the place of another.
  const draft = ta.value.trim()
  const text = `/${name} ${SLASH_DRAFT.test(draft) ? '' : draft.replace(OTHER_SKILL, '')}`
  ta.value = text
  closeSlashMenu()
  if (onFill(text)) return
  showTextField()
  ta.focus()
  ta.setSelectionRange(text.length, text.length)
  ta.dispatchEvent(new Event('input', { bubbles: true }))
}
