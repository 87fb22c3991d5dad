/** The pages' own texts. They load nothing of the app, so the app's catalogue is not theirs. */

import { local } from '@/net/storage'
import { adoptLang, askedLang } from '@/pages/lang'
import { ar } from './texts/ar'
import { en } from './texts/en'
import { es } from './texts/es'
import { ko } from './texts/ko'
import { ru } from './texts/ru'
import { zh } from './texts/zh'

export type TextKey = keyof typeof en

const T = { ar, en, es, ko, ru, zh }

let texts = en

/** Chooses the page's language, once, and fills every element that names a text. */
export function applyLang(): void {
  texts = T[adoptLang(askedLang() || local.get('ew_lang'))]
  for (const [key, text] of Object.entries(texts)) {
    for (const el of document.querySelectorAll(`[data-text="${key}"]`)) el.textContent = text
  }
}

export function tt(key: TextKey): string {
  return texts[key]
}

/** A text with nodes in the place of its `{name}` marks. */
export function ttWith(key: TextKey, parts: Record<string, Node | string>): (Node | string)[] {
  return tt(key)
    .split(/\{(\w+)\}/)
    .map((piece, at) => (at % 2 === 1 ? (parts[piece] ?? piece) : piece))
}
