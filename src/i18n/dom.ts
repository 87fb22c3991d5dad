/** Fills the static texts of the page from their `data-i18n…` keys. */

import { lookUp } from './index'

const FILLS: Record<string, (el: Element, text: string) => void> = {
  'data-i18n': (el, text) => el.replaceChildren(text),
  // Only our own catalogue ever comes this way.
  'data-i18n-html': (el, text) => {
    el.innerHTML = text
  },
  'data-i18n-ph': (el, text) => el.setAttribute('placeholder', text),
  'data-i18n-title': (el, text) => el.setAttribute('title', text),
  'data-i18n-aria': (el, text) => el.setAttribute('aria-label', text),
}

/** Fills everything below `root`, not `root` itself. */
export function applyI18nDom(root: ParentNode = document): void {
  for (const [attribute, fill] of Object.entries(FILLS)) {
    for (const el of root.querySelectorAll(`[${attribute}]`)) {
      const key = el.getAttribute(attribute)
      if (key) fill(el, lookUp(key) ?? key)
    }
  }
}
