/** Transient notices at the foot of the screen, and the red error line under the name. */

import { t } from '@/i18n'
import { onWipe } from '@/util/wipe'
import { announce } from './announce'

const TOAST_MS = 2200
const TOAST_FADE_MS = 220
const ERROR_MS = 5000
/** What comes sooner needs no word that it is on its way. */
const LOADING_AFTER_MS = 300
/** On a line that has stalled a script may neither come nor fail. */
const LOADING_MAX_MS = 20_000

let toastBox: HTMLElement | null = null
let errorLine: HTMLElement | null = null
/** The words as the app put them. A browser's translator changes those on the page. */
let toastWords = ''
let errorWords = ''
let fallback: ((text: string) => void) | undefined
let showFrame = 0
let toastTimer = 0
let errorTimer = 0
/** What a tap has asked for, and is not here yet. */
const loads = new Set<object>()

export function initNotify(
  toastEl: HTMLElement | null,
  statusErrorEl: HTMLElement | null,
  /** Where a message goes when its element is missing. */
  onNoEl?: (text: string) => void,
): void {
  toastBox = toastEl
  errorLine = statusErrorEl
  fallback = onNoEl
}

/** Shows `text`; 0 keeps it until the next one. */
export function toast(text: string, ms = TOAST_MS): void {
  const box = toastBox
  if (!box) {
    fallback?.(text)
    return
  }
  cancelToastSteps()
  box.hidden = false
  box.textContent = toastWords = text
  showFrame = requestAnimationFrame(() => box.classList.add('show'))
  if (ms > 0) toastTimer = window.setTimeout(hideToast, ms)
}

export function hideToast(): void {
  cancelToastSteps()
  toastBox?.classList.remove('show')
  toastTimer = window.setTimeout(removeToast, TOAST_FADE_MS)
}

/** For what a tap has asked for, and a slow line delays. The result takes the words away again, and no others. */
export function sayLoading(): () => void {
  const load = {}
  const words = t('hist.gap_loading')
  loads.add(load)
  setTimeout(() => loads.has(load) && toast(words, 0), LOADING_AFTER_MS)
  setTimeout(() => loads.delete(load) && toast(t('auth.err.network')), LOADING_MAX_MS)
  return () => {
    if (loads.delete(load) && loads.size === 0 && toastWords === words) hideToast()
  }
}

/** Shows `text` in red; the empty text clears the line. It never stays for good: 0 means the default time. */
export function setError(text: string, ms = ERROR_MS): void {
  if (!errorLine) {
    fallback?.(text)
    return
  }
  // Behind a sheet or an agent's question nobody would see the line, nor hear it.
  if (text && document.querySelector('.cdpick, .askhuman:not([hidden])')) toast(text, ms || ERROR_MS)
  // Below a viewer it would only be silent.
  else if (errorLine.closest('[inert]')) announce(text)
  errorLine.textContent = errorWords = text
  errorLine.classList.toggle('show', text !== '')
  clearTimeout(errorTimer)
  if (text) errorTimer = window.setTimeout(() => setError(''), ms || ERROR_MS)
}

/** For words that have stopped being true. Whatever else the line says by now stays. */
export function takeBackError(text: string): void {
  if (errorWords === text) setError('')
}

export function resetNotifyForIdentity(): void {
  loads.clear()
  cancelToastSteps()
  removeToast()
  setError('')
}
onWipe('watchdogs and notices', resetNotifyForIdentity)

function cancelToastSteps(): void {
  cancelAnimationFrame(showFrame)
  clearTimeout(toastTimer)
}

function removeToast(): void {
  if (!toastBox) return
  toastBox.classList.remove('show')
  toastBox.hidden = true
  toastBox.textContent = toastWords = ''
}
