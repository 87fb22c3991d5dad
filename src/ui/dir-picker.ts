/** Chooses an agent's working folder without a path having to be typed. It only reports the choice. */

import './dir-picker.css'
import { t } from '@/i18n'
import type { SuggestedDir } from '@/wire/types'
import { type Child, h, isEnter } from './dom'
import { labelled, textField } from './fields'
import { toast } from './notify'
import { openSheet, type Sheet, sheetHead } from './sheet'

export interface DirOffers {
  /** Whether a new workspace of its own is offered. */
  allowNew?: boolean
  /** The folders of other agents, whose memory it would share. */
  inheritDirs?: SuggestedDir[]
  suggestedDirs?: SuggestedDir[]
}

export interface DirPickerOptions extends DirOffers {
  title?: string
  sub?: string
  curCwd?: string
  goLabel?: string
  /** Runs after the sheet is gone. The empty path asks for a new workspace. */
  onPick?(path: string): void
}

let slot: Sheet | undefined

export function openDirPicker({ title, sub, curCwd, goLabel, onPick, ...offers }: DirPickerOptions = {}): void {
  const field = textField('cagent.dir.custom_ph', { dir: 'auto', onkeydown: (key) => isEnter(key) && pickTyped() })
  openDirSheet(
    title || t('cagent.pick_dir.title'),
    sub && h('p', { class: 'dirnote' }, sub),
    curCwd && h('p', { class: 'dirnote' }, t('cagent.cur_dir'), pathEl(curCwd)),
    dirChoices(offers, pick),
    labelled('cagent.dir.custom', field),
    h('button', { class: 'cfmbtn cfmok', onclick: pickTyped }, goLabel || t('cagent.add.go')),
  )

  function pickTyped(): void {
    if (field.value.trim()) pick(field.value.trim())
    else toast(t('cagent.dir.custom_empty'))
  }

  function pick(path: string): void {
    closeDirPicker()
    onPick?.(path)
  }
}

/** At most one sheet about folders is open. A confirmation may stand over it. */
export function openDirSheet(title: string, ...content: Child[]): void {
  closeDirPicker()
  const body = h('div', { class: 'form' }, ...content)
  slot = openSheet({ label: title, id: 'dirpick' }, sheetHead(title, closeDirPicker), body)
}

export function closeDirPicker(): void {
  slot?.close()
}

export function dirChoices(offers: DirOffers, onTap: (path: string, choice: HTMLElement) => void): HTMLElement {
  const { allowNew = true, inheritDirs = [], suggestedDirs = [] } = offers
  const inherited = inheritDirs.filter(({ path }) => path)
  return h(
    'div',
    { class: 'choices' },
    allowNew && choice('', t('cagent.dir.new')),
    inherited.length > 0 && h('h3', null, t('cagent.dir.inherit_hd')),
    ...inherited.map(({ label, path }) => choice(path, t('cagent.dir.inherit_one', { name: label || path }))),
    ...suggestedDirs.map(({ label, path }) => (path ? choice(path, label || path) : null)),
  )

  function choice(path: string, title: string): HTMLElement {
    const el = choiceKey(title, path && pathEl(path), () => onTap(path, el), path ? '' : 'new')
    return el
  }
}

/** One of a list of `choices`: what it is, and a second line. */
export function choiceKey(title: Child, detail: Child, onclick: () => void, look = ''): HTMLElement {
  const lines = [h('b', null, title), detail ? h('small', null, detail) : null]
  return h('button', { type: 'button', class: `choice ${look}`, onclick }, ...lines)
}

export function pathEl(path: string): HTMLElement {
  return h('bdi', { class: 'path', dir: 'ltr' }, path)
}
