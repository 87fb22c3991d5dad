/** The pages' own texts. They load nothing of the app, so the app's catalogue is not theirs. */

import { local } from '@/net/storage'
import { ar } from './texts/ar'
import { en } from './texts/en'
import { es } from './texts/es'
import { ko } from './texts/ko'
import { ru } from './texts/ru'
import { zh } from './texts/zh'

export type TextKey = keyof typeof en

const T = { ar, en, es, ko, ru, zh }
const SUPPORTED = ['ar', 'en', 'es', 'ko', 'ru', 'zh'] as const
const RTL_LANGS = ['ar']

let texts = en

/** Chooses the page's language, once, and fills every element that names a text. */
export function applyLang(): void {
  const lang = pickLang()
  texts = T[lang]
  document.documentElement.lang = lang
  document.documentElement.dir = RTL_LANGS.includes(lang) ? 'rtl' : 'ltr'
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

/** The first source that says anything decides, also when we do not have what it asks for. */
function pickLang(): keyof typeof T {
  const wish = new URLSearchParams(location.search).get('lang') || local.get('ew_lang') || navigator.language
  return SUPPORTED.find((code) => wish.toLowerCase().startsWith(code)) ?? 'en'
}
