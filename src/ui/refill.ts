/** For small views that are simply built anew when they change, without the keyboard losing its place. */

import { getCurLang, t } from '@/i18n'
import { createSignature } from '@/util/signature'
import type { Child } from './dom'

/** `visible` is all that `build` draws from. A change of language counts by itself. */
export type Refill = (visible: unknown, build: () => Child[]) => void

/** Focus returns to the control with the same `data-key`; when that is gone, to the dialog around it. */
export function createRefill(host: HTMLElement): Refill {
  const drawn = createSignature()
  return (visible, build) => {
    // The texts of a language may come later than its choice.
    if (!drawn.changed([getCurLang(), t('common.close'), visible])) return
    // A select that gets new options keeps the focus itself.
    const { activeElement } = document
    const focused = activeElement !== host && host.contains(activeElement) ? activeElement : null
    host.replaceChildren(...build().filter((child) => child instanceof Node))
    if (!focused) return
    const key = CSS.escape(focused.getAttribute('data-key') ?? '')
    const heir = host.querySelector<HTMLElement>(`[data-key="${key}"]:enabled`) ?? host.closest('[role="dialog"]')
    heir?.focus({ preventScroll: true })
  }
}
