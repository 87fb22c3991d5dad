/** A revised page arrives as a new file, "chart_v2.html". The bar above the page switches between those in the log. */

import { t } from '@/i18n'
import { versionOf } from '@/util/run-page'
import { h } from './dom'
import { fileItemOf, isRunnable, liveChipsIn } from './file-item'

interface Version {
  v: number
  el: HTMLAnchorElement
}

/** Oldest first. Of two chips with one number, the later counts. */
export function groupOf(chip: HTMLAnchorElement, log: HTMLElement): Version[] {
  const { root, ext } = versionOf(fileItemOf(chip).name)
  const byNumber = new Map<number, Version>()
  for (const el of liveChipsIn(log).filter(isRunnable)) {
    const its = versionOf(fileItemOf(el).name)
    if (its.root === root && its.ext === ext) byNumber.set(its.v, { v: its.v, el })
  }
  return [...byNumber.values()].sort((a, b) => a.v - b.v)
}

export function renderVersions(
  bar: HTMLElement,
  group: Version[],
  current: HTMLAnchorElement,
  onPick: (chip: HTMLAnchorElement) => void,
): void {
  const hadFocus = bar.contains(document.activeElement)
  const keys = group.map(({ v, el }, at) => {
    // By address: the log may have drawn the same file anew since the bar was.
    const pressed = el.href === current.href
    const words = { 'aria-label': t('htmlrun.version', { n: v }), 'aria-pressed': String(pressed) }
    const latest = at === group.length - 1 && ` · ${t('htmlrun.latest')}`
    return h(
      'button',
      { class: 'runver-btn', 'data-v': v, ...words, onclick: () => pressed || onPick(el) },
      `v${v}`,
      latest,
    )
  })
  bar.hidden = keys.length < 2
  bar.replaceChildren(...(bar.hidden ? [] : keys))
  if (hadFocus) keys.find(({ ariaPressed }) => ariaPressed === 'true')?.focus()
}
