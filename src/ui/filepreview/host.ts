/** The layer that holds one document or one running page: over the whole app, or docked beside the chat. */

import './host.css'
import { onWipe } from '@/util/wipe'
import { logEl } from '../bubble'
import { keepForNextPage } from '../composer'
import { createDocPane } from '../cosmos-doc'
import { holdDialog, overlayOpen } from '../dialog'
import { h, isComposing } from '../dom'
import { type FileItem, fileItemOf } from '../file-item'
import { createRunPane, forgetSources } from '../htmlrun'
import { syncSplit, WIDE } from '../run-split'
import { groupOf, renderVersions } from '../run-versions'
import { guardTyping } from './typing-guard'

type Host = ReturnType<typeof buildHost>

let host: Host | undefined
/** Aborted by the next opening and by closing, so that late content never reaches the screen. */
let opening: AbortController | undefined
let letGo: (() => void) | undefined
let opener: Element | null = null

onWipe('viewers', () => {
  closeFilePreview()
  forgetSources()
})

export function openDocument(item: FileItem): void {
  const { el, doc, signal } = begin()
  el.classList.remove('run', 'full')
  el.ariaLabel = item.name
  layOut()
  void doc.open(item, signal)
}

/** Full screen outlasts a change of page or version. */
export function openRunChip(chip: HTMLAnchorElement): void {
  const { el, run, signal } = begin()
  const item = fileItemOf(chip)
  el.classList.add('run')
  el.ariaLabel = item.name
  renderVersions(run.versionBar, groupOf(chip, logEl), chip, openRunChip)
  layOut()
  // Where frames share the app's process, an endless loop in one can only be left by closing the tab.
  keepForNextPage()
  guardTyping(run.root, signal, closeFilePreview)
  void run.open(item, signal)
}

export function closeFilePreview(): void {
  // Docked, it is no dialog that would give the focus back.
  if (host?.el.contains(document.activeElement) && opener instanceof HTMLElement) opener.focus({ preventScroll: true })
  opening?.abort()
  host?.el.classList.remove('on', 'run', 'full')
  host?.el.removeAttribute('aria-label')
  host?.run.versionBar.replaceChildren()
  layOut()
}

function begin(): Host & { signal: AbortSignal } {
  host ??= buildHost()
  if (!host.el.contains(document.activeElement)) opener = document.activeElement
  opening?.abort()
  opening = new AbortController()
  host.el.classList.add('on')
  return { ...host, signal: opening.signal }
}

/** Docked, it leaves the chat and the keyboard alone. Otherwise it is a dialog. */
function layOut(): void {
  if (!host) return
  const { el, run } = host
  const full = el.classList.contains('full')
  const docked = syncSplit(el) && !full
  const covers = el.classList.contains('on') && !docked
  run.fullKey.ariaPressed = String(full)
  if (covers) letGo ??= holdDialog(el, closeFilePreview)
  else {
    letGo?.()
    letGo = undefined
  }
}

function buildHost() {
  const doc = createDocPane(closeFilePreview)
  const run = createRunPane(closeFilePreview)
  const el = h('div', { id: 'filepreview', class: 'filepreview', role: 'dialog' }, doc.root, run.root)
  el.addEventListener('click', ({ target }) => target === el && closeFilePreview())
  run.fullKey.addEventListener('click', () => {
    el.classList.toggle('full')
    layOut()
  })
  matchMedia(WIDE).addEventListener('change', layOut)
  // First of all: an Escape that closes a sheet or a menu over the chat is not meant for the page beside it.
  let escapeIsOurs = false
  const judge = () => {
    escapeIsOurs = el.classList.contains('split') && !overlayOpen()
  }
  window.addEventListener('keydown', judge, true)
  window.addEventListener('keydown', (key) => {
    if (escapeIsOurs && key.key === 'Escape' && !key.defaultPrevented && !isComposing(key)) closeFilePreview()
  })
  document.body.append(el)
  return { el, doc, run }
}
