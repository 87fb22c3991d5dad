/** The elements of the home list: a row, a computer's head, a filter chip. Each is built once and then only updated. */

import { t } from '@/i18n'
import type { FilterChip } from '@/util/agent-filter'
import { serverNow } from '@/util/server-clock'
import type { ThreadId } from '@/wire/types'
import { runText } from '../agent-row-state'
import { h, setAttr, setText, setTip } from '../dom'
import { syncHeadAvatar } from '../head-avatar'
import { icon } from '../icon'
import type { View } from './keep'
import type { GroupModel, RowModel } from './model'
import { bindListRename } from './rename-gestures'

export interface RowActions {
  pick(thread: ThreadId): void
  /** Asks for the name in a sheet. */
  rename(row: RowModel): void
  renameInPlace(row: RowModel, label: HTMLElement, host: HTMLElement): void
}

/** An offline row opens like any other: reading what was said needs no computer. */
export function rowView(first: RowModel, actions: RowActions): View<RowModel> {
  let model = first
  const isAgent = first.thread !== 'assistant'
  const dot = h('i')
  const face = h('span', { class: isAgent ? 'chatrow-av' : 'chatrow-av master' }, dot)
  const name = h('span', { class: 'nmtxt', dir: 'auto' })
  const fresh = h('i', { class: 'chatrow-new', role: 'img' })
  const words = h('span')
  const place = h('bdi')
  const separator = h('span', { class: 'chatrow-sep' })
  const row = h(
    'button',
    {
      class: isAgent ? 'chatrow chatrow-emp' : 'chatrow',
      'data-k': first.thread,
      onclick: () => actions.pick(first.thread),
    },
    face,
    h('span', { class: 'chatrow-nm' }, name, fresh),
    h('span', { class: 'chatrow-sub' }, words, separator, h('span', { class: 'chatrow-wh' }, place)),
  )
  if (!first.agentId) return { el: row, show: showRow }

  // Beside the row, never in it: a tap can only ever mean one of the two.
  const pen = h(
    'button',
    { class: 'chatrow-ren', 'data-ren': first.agentId, onclick: () => actions.rename(model) },
    icon('pencil'),
  )
  const wrap = h('div', { class: 'chatrow-wrap' }, row, pen)
  bindListRename(row, name, () => actions.renameInPlace(model, name, wrap))
  return { el: wrap, show: showRenamable }

  function showRow(next: RowModel): void {
    model = next
    const { k, text, since } = next.state
    row.classList.toggle('active', next.active)
    row.classList.toggle('off', k === 'off')
    row.classList.toggle('hasnew', next.fresh !== '')
    setAttr(row, 'aria-current', next.active ? 'true' : null)
    syncHeadAvatar(face, next.kind)
    setAttr(dot, 'class', k === 'off' ? 'cdot off' : `cdot st-${k}`)
    setText(name, next.name)
    fresh.toggleAttribute('hidden', !next.fresh)
    setAttr(fresh, 'aria-label', next.fresh || null)
    setAttr(words, 'class', `chatrow-st st-${k}`)
    setAttr(words, 'data-since', since ? String(since) : null)
    setText(words, since ? runText(since, serverNow()) : text)
    setText(separator, next.place && ' · ')
    setText(place, next.place)
  }

  function showRenamable(next: RowModel): void {
    showRow(next)
    setTip(pen, t('rename.entry_aria', { name: next.name }))
    setAttr(name, 'title', t('rename.inline_hint'))
  }
}

export function groupHeadView({ computerId }: GroupModel, toggle: (computerId: string) => void): View<GroupModel> {
  const name = h('span', { class: 'chatgrp-nm', dir: 'auto' })
  const dot = h('i', { class: 'chatgrp-dot' })
  const count = h('span', { class: 'chatgrp-ct' })
  const el = h(
    'button',
    { class: 'chatgrp-hd', 'data-cid': computerId, onclick: () => toggle(computerId) },
    name,
    dot,
    count,
    h('span', { class: 'chatgrp-chev' }, icon('chevron-down')),
  )
  return {
    el,
    show(group) {
      setAttr(el, 'aria-expanded', String(!group.folded))
      setText(name, group.name)
      dot.classList.toggle('off', !group.online)
      setText(count, group.count)
    },
  }
}

export type ChipModel = FilterChip & { on: boolean }

export function chipView({ k }: ChipModel, choose: (kind: string) => void): View<ChipModel> {
  const el = h('button', { class: 'chatfilter-chip', 'data-kind': k, onclick: () => choose(k) })
  return {
    el,
    show({ label, on }) {
      setText(el, label)
      el.classList.toggle('on', on)
      setAttr(el, 'aria-pressed', String(on))
    },
  }
}
