/** What was picked for each thread, and the strip above the composer that shows the open thread's share of it. */

import { t } from '@/i18n'
import { isOpenThread, uplinkBrain } from '@/net/active-brain'
import { abortUploads } from '@/net/upload'
import { brainNameOf } from '@/util/brain-name'
import { trueMime } from '@/util/file-ending'
import { mediaKindOf, tooBigForUpload } from '@/util/upload-rules'
import { onWipe } from '@/util/wipe'
import type { ThreadId } from '@/wire/types'
import { h } from '../dom'
import { fileLabel, standOut } from '../incoming-file'
import { toast } from '../notify'
import { previewUrl, showPreview } from './preview'

export interface StagedItem {
  file: File
  /** Its preview, revoked when the item leaves the trays for good. */
  url: string
  /** A spoken message has already told that it is too big. */
  bigSaid?: boolean
  /** The user was told that it stayed behind. */
  stayHinted?: boolean
}

export interface TrayTake {
  items: StagedItem[]
  /** How many files over the limit this message must report. They stay in the tray. */
  big: number
  identity: number
}

export interface TrayDeps {
  attachPrev: HTMLElement
  ta: HTMLTextAreaElement
  compose: HTMLElement
  /** The open thread's tray has changed. */
  onTrayChange(): void
}

export const MAX_N = 6

/** Advances at every change of person, and voids whatever was taken before. */
export let identityGeneration = 0

const trays = new Map<ThreadId, StagedItem[]>()
/** A redraw must not decode six photos again. */
const cells = new WeakMap<StagedItem, HTMLElement>()
let riding = false
let deps: TrayDeps | undefined
let home: HTMLElement | null = null

onWipe('attachments', clearStaged)

export function initTray(given: TrayDeps): void {
  deps = given
  home = given.attachPrev.parentElement
  renderStaged()
}

export function trayOf(thread: ThreadId = uplinkBrain()): readonly StagedItem[] {
  return trays.get(thread) ?? []
}

export function hasStaged(thread?: ThreadId): boolean {
  return trayOf(thread).length > 0
}

/** In any thread. */
export function hasStagedAnywhere(): boolean {
  return [...trays.values()].some((tray) => tray.length > 0)
}

/** Of several files, each refusal is told even when the next one found room. `note`: what else there is to say. */
export function stageFor(thread: ThreadId, files: readonly File[], note = ''): void {
  const tray = [...trayOf(thread)]
  const isOpen = isOpenThread(thread)
  const refusals = files.map(withTrueType).map((file) => {
    const refusal = refusalOf(file, tray)
    if (!refusal) tray.push({ file, url: previewUrl(file) })
    return refusal
  })
  // Before the page changes, or it would be laid out once more.
  if (isOpen && refusals.includes('')) deps?.ta.focus()
  const told = [...new Set([...refusals, note])].filter(Boolean).join(' · ')
  if (told || files.length > 0) tell(thread, told || t('attach.staged'))
  setTray(thread, tray)
}

/** Takes these items out of the thread's tray. Their previews are the caller's from now on. */
export function removeStaged(items: readonly StagedItem[], thread: ThreadId): void {
  const left = trayOf(thread).filter((item) => !items.includes(item))
  setTray(thread, left)
}

/** Puts items back at the front of their tray, which may push others out, and says so. Gives how many of them are in. */
export function restoreStaged(items: readonly StagedItem[], thread: ThreadId, identity: number): number {
  if (identity !== identityGeneration) {
    releaseStagedItems(items)
    return 0
  }
  const target = thread || uplinkBrain()
  const tray: StagedItem[] = []
  for (const item of new Set([...items, ...trayOf(target)])) {
    const refusal = refusalOf(item.file, tray)
    if (!refusal) tray.push(item)
    else {
      releaseStagedItems([item])
      tell(target, refusal)
    }
  }
  setTray(target, tray)
  return items.filter((item) => tray.includes(item)).length
}

export function releaseStagedItems(items: readonly StagedItem[]): void {
  for (const { url } of items) URL.revokeObjectURL(url)
}

/** True when the tray holds something about which the user has not been told yet. */
export function markTrayStayedOnce(): boolean {
  const untold = trayOf().filter(({ stayHinted }) => !stayHinted)
  for (const item of untold) item.stayHinted = true
  return untold.length > 0
}

/** Rings what a held push-to-talk message would take along. */
export function markStagedRiding(on: boolean): void {
  riding = on && trayOf().some(({ file }) => !tooBigForUpload(file))
  deps?.attachPrev.classList.toggle('riding', riding)
}

/** Nothing that one person picked is shown to, or sent for, the next. */
export function clearStaged(): void {
  identityGeneration++
  abortUploads()
  releaseStagedItems([...trays.values()].flat())
  trays.clear()
  renderStaged()
}

export function renderStaged(): void {
  if (!deps) return
  const { attachPrev, compose } = deps
  const tray = trayOf()
  place(attachPrev)
  const shown = tray.map(cellOf)
  // Put back in its place, a cell would lose the focus.
  if (shown.length !== attachPrev.childElementCount - 1 || shown.some((cell, at) => cell !== attachPrev.children[at])) {
    const count = h('span', { class: 'attachcount' }, `${tray.length}/${MAX_N}`)
    attachPrev.replaceChildren(...(tray.length > 0 ? [...shown, count] : []))
  }
  attachPrev.hidden = tray.length === 0
  compose.classList.toggle('hasstaged', tray.length > 0)
  markStagedRiding(riding)
  deps.onTrayChange()
}

function tell(thread: ThreadId, outcome: string): void {
  toast(isOpenThread(thread) ? outcome : `${brainNameOf(thread)}: ${outcome}`)
}

function setTray(thread: ThreadId, items: StagedItem[]): void {
  trays.set(thread, items)
  renderStaged()
}

/** Every end goes by the type that we name. */
function withTrueType(file: File): File {
  const type = trueMime(file.name, file.type)
  return type === file.type ? file : new File([file], file.name, { type, lastModified: file.lastModified })
}

/** Why the file has no place in this tray; "" when it has. */
function refusalOf(file: File, tray: readonly StagedItem[]): string {
  const isVideo = ({ type }: File) => mediaKindOf(type) === 'video'
  if (tray.length >= MAX_N) return t('attach.limit', { n: MAX_N })
  return isVideo(file) && tray.some((item) => isVideo(item.file)) ? t('attach.video_limit') : ''
}

/** The shell's own bar replaces the footer, and the strip then floats above that. */
function place(strip: HTMLElement): void {
  const floats = document.documentElement.dataset.nativeShell === '1'
  strip.classList.toggle('attachprev-native', floats)
  if (floats && strip.parentElement !== document.body) document.body.append(strip)
  if (!floats && strip.parentElement !== home) home?.prepend(strip)
}

function cellOf(item: StagedItem): HTMLElement {
  const cell = cells.get(item) ?? buildCell(item)
  cells.set(item, cell)
  return cell
}

function buildCell(item: StagedItem): HTMLElement {
  const { file, url } = item
  const name = file.name || t('attach.default')
  const label = h('span', { class: 'pname' }, ...fileLabel(name, file.type))
  const isImage = mediaKindOf(file.type) === 'image'
  const picture = {
    alt: name,
    decoding: 'async',
    onload: (loaded: Event) => standOut(loaded, name, file.type),
    onerror: () => face.replaceWith(label),
  }
  const face = isImage ? h('img', picture) : label
  if (face instanceof HTMLImageElement) showPreview(face, file, url)

  function unstage(tap: MouseEvent): void {
    releaseStagedItems([item])
    removeStaged([item], uplinkBrain())
    if (!tap.detail) deps?.ta.focus()
  }

  const words = { title: t('attach.remove'), 'data-i18n-title': 'attach.remove' }
  const spoken = { 'aria-label': t('attach.remove'), 'data-i18n-aria': 'attach.remove', 'aria-describedby': 'untold' }
  return h(
    'div',
    { class: tooBigForUpload(file) ? 'attachcell big' : 'attachcell', role: 'group', 'aria-label': name },
    face,
    h('button', { type: 'button', class: 'rm', ...words, ...spoken, onclick: unstage }, '×'),
  )
}
