/** The home list: the cloud assistant, then each computer with its agents. It only draws; every action is its caller's. */

import { t } from '@/i18n'
import { local } from '@/net/storage'
import { validKind } from '@/util/agent-filter'
import { findAgent } from '@/util/agent-normalize'
import { asRecord } from '@/util/read'
import { table } from '@/util/table'
import { onWipe } from '@/util/wipe'
import type { ThreadId } from '@/wire/types'
import { watchClocks } from './chatlist/clock'
import { arrange, createPool } from './chatlist/keep'
import { type GroupModel, type ListFacts, type ListModel, listInputs, listModel, type RowModel } from './chatlist/model'
import { type ChipModel, chipView, groupHeadView, rowView } from './chatlist/views'
import { h, setAttr, setText } from './dom'
import { beginInlineRename, type InlineEditor, type OnRename } from './inline-rename'

export interface ChatListDeps {
  el: HTMLElement
  getFacts(): ListFacts
  onPick(thread: ThreadId): void
  onRename: OnRename
}

const LIST_KIND_KEY = 'ew_list_kind'
const COLLAPSED_KEY = 'ew_list_collapsed'
/** Not every press ends in a click, and on a touch screen that comes a moment after the finger has left. */
const NO_CLICK_MS = 100

const choices = { kind: 'all', folded: table() }
onWipe('roster', () => {
  choices.kind = 'all'
})

/** Returns `renderChatList`, which may be called at any time: when nothing visible changed it touches no element. */
export function createChatList({ el, getFacts, onPick, onRename }: ChatListDeps): () => void {
  choices.kind = validKind(local.get(LIST_KIND_KEY))
  choices.folded = table(asRecord(local.getJson(COLLAPSED_KEY)))
  const syncClocks = watchClocks(el)
  const filterBar = h('div', { class: 'chatfilter', role: 'group' })
  const note = h('p', { class: 'chatlist-empty' })
  const chips = createPool((chip: ChipModel) => chipView(chip, chooseKind))
  const heads = createPool((group: GroupModel) => groupHeadView(group, toggleGroup))
  const rows = createPool((row: RowModel) =>
    rowView(row, { pick: onPick, rename: ({ agentId, name }) => onRename(agentId, name), renameInPlace }),
  )
  let drawn: unknown[] = []
  let order = ''
  let pressed = false
  let edit: { agentId: string; editor: InlineEditor } | undefined

  let release = 0
  el.addEventListener('pointerdown', ({ button }) => {
    clearTimeout(release)
    pressed = button === 0
  })
  document.addEventListener('pointerup', () => {
    if (pressed) release = window.setTimeout(letGo, NO_CLICK_MS)
  })
  for (const end of ['click', 'pointercancel']) document.addEventListener(end, letGo, { capture: true })
  return renderChatList

  function renderChatList(): void {
    const facts = getFacts()
    if (edit) {
      // The list holds still under an open editor, and is drawn once when that closes.
      const { agentId, editor } = edit
      if (!findAgent(facts.computers, agentId)) editor.cancel()
      return
    }
    const inputs = listInputs(facts, choices)
    if (inputs.length === drawn.length && inputs.every((value, at) => value === drawn[at])) return
    const model = listModel(facts, choices)
    const nextOrder = orderOf(model)
    // Nothing moves away from under a finger, or the tap would be lost, or meet another row.
    if (pressed && nextOrder !== order) return
    drawn = inputs
    order = nextOrder
    draw(model)
  }

  function letGo(): void {
    if (!pressed) return
    pressed = false
    renderChatList()
  }

  function draw(model: ListModel): void {
    const { master, groups } = model
    const parts: HTMLElement[] = model.chips.length > 0 ? [filterBar] : []
    setAttr(filterBar, 'aria-label', t('list.filter.aria'))
    arrange(
      filterBar,
      model.chips.map((chip) => chips.take(chip.k, { ...chip, on: chip.k === model.kind })),
    )

    if (master) parts.push(rows.take(master.thread, master))
    if (model.note) parts.push(note)
    setText(note, model.note)
    for (const group of groups) {
      parts.push(heads.take(group.computerId, group), ...group.rows.map((row) => rows.take(row.thread, row)))
    }
    arrange(el, parts)
    el.classList.toggle('stale', model.stale)
    for (const pool of [chips, heads, rows]) pool.sweep()
    syncClocks()
  }

  function chooseKind(kind: string): void {
    choices.kind = kind
    local.set(LIST_KIND_KEY, kind)
    renderChatList()
  }

  function toggleGroup(computerId: string): void {
    choices.folded[computerId] = choices.folded[computerId] !== true
    local.setJson(COLLAPSED_KEY, choices.folded)
    renderChatList()
  }

  function renameInPlace({ agentId, name }: RowModel, label: HTMLElement, host: HTMLElement): void {
    if (edit || !host.offsetParent) return
    edit = { agentId, editor: beginInlineRename({ label, host, agentId, name, onRename, onFinish }) }
  }

  function onFinish(): void {
    edit = undefined
    renderChatList()
  }
}

/** What stands in the list, from top to bottom. */
function orderOf({ chips, master, note, groups }: ListModel): string {
  const parts = groups.flatMap(({ computerId, rows }) => [computerId, ...rows.map(({ thread }) => thread)])
  return JSON.stringify([chips.length > 0, master !== null, note !== '', ...parts])
}

/** The footer lies over the list, and grows with a draft, a quote or attachments. */
export function keepAboveFooter(list: HTMLElement, footer: HTMLElement | null): void {
  const follow = () => list.style.setProperty('--footer-h', `${footer?.offsetHeight}px`)
  // A frame later: the list's own size is observed too, and must not change while observers run.
  if (footer) new ResizeObserver(() => requestAnimationFrame(follow)).observe(footer)
}
