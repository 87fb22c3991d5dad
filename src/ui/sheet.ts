/** The bottom sheet: mask, dialog semantics, and one way out that always takes it off the page. */

import { t } from '@/i18n'
import { onWipe } from '@/util/wipe'
import { holdDialog } from './dialog'
import { type Child, h } from './dom'
import { icon } from './icon'

export interface SheetOptions {
  /** The dialog's accessible name. */
  label: string
  id?: string
  /** More classes for the wrapper, and for the panel in it. */
  class?: string
  panelClass?: string
  role?: 'dialog' | 'alertdialog'
  /** Runs once, however the sheet went away. */
  onClose?: () => void
}

export interface Sheet {
  el: HTMLElement
  panel: HTMLElement
  close(): void
}

const open = new Set<Sheet>()

export function openSheet(options: SheetOptions, ...content: Child[]): Sheet {
  const { label, id, role = 'dialog', panelClass = '', onClose } = options
  const panel = h('div', { class: `cdpsheet ${panelClass}`, role, 'aria-label': label }, ...content)
  const mask = h('div', { id: id && `${id}Mask`, class: 'cdpmask', onclick: close })
  const el = h('div', { id, class: `cdpick open ${options.class ?? ''}` }, mask, panel)
  const sheet = { el, panel, close }

  // The second of two quick taps, both of which had to wait for the sheet's code.
  for (const other of open) if (id && other.el.id === id) other.close()
  open.add(sheet)
  document.body.append(el)
  const release = holdDialog(panel, close)
  return sheet

  function close(): void {
    if (!open.delete(sheet)) return
    el.remove()
    release()
    onClose?.()
  }
}

/** A sheet's title row with its close key. */
export function sheetHead(title: string, close: () => void, closeId?: string): HTMLElement {
  const key = h(
    'button',
    { id: closeId, class: 'iconbtn cdpx', 'aria-label': t('common.close'), onclick: close },
    icon('x'),
  )
  return h('div', { class: 'sheethead' }, h('h2', null, title), key)
}

/** No sheet outlives the person who opened it. */
export function closeAllSheets(): void {
  for (const sheet of [...open].reverse()) sheet.close()
}
onWipe('sheets', closeAllSheets)
