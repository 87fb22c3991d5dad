/**
 * Turns text keys into texts of the display language.
 * Loading this module picks the language and fetches its pack, so that `t` never has to wait. The texts that the first
 * screen does not name come with the first room, which waits for them.
 */

import { LANG_NAMES, LANGS, LATER_PACKS, type Lang, PACKS, type Pack, RTL_LANGS as RTL_LIST } from '@/i18n/lang/langs'
import { mayFail, reportFailure } from '@/util/attempt'
import { within } from '@/util/wait'
import type tables from './src'

export type { Lang }
export type MessageKey = keyof typeof tables
export type Vars = Readonly<Record<string, string | number | boolean | null | undefined>>
/** A text that is worded when it is drawn. */
export interface Wording {
  key: MessageKey
  vars?: Vars
}

// Pure modules import `t`, so this one is compiled without the DOM library too and names the little it reads.
declare const localStorage: { getItem(key: string): string | null }
declare const navigator: { language: string }

export { LANG_NAMES }
export const DEFAULT_LANG = 'en'
export const LANG_KEY = 'ew_lang'
export const RTL_LANGS: ReadonlySet<string> = new Set(RTL_LIST)

/** A pack that hangs longer than this no longer holds the start; the loaded callback redraws when it arrives. */
const START_WAIT_MS = 4000
const PLACEHOLDER = /\{(\w+)\}/g

const packs: Partial<Record<Lang, Pack>> = {}
const laterPacks: Partial<Record<Lang, Pack>> = {}
let ownLater: Promise<void> | undefined
let curLang: Lang = bootLang()
let onLoaded: ((lang: Lang) => void) | undefined
let answeredInEnglish = false

/** Rises when texts arrive that had to be answered in English: what was drawn before is worded anew. */
export let wording = 0

// In the built app every `import()` of a room asks for this.
Object.assign(globalThis, { __laterTexts })

await within(START_WAIT_MS, Promise.all([...new Set<Lang>([curLang, DEFAULT_LANG])].map(loadLang)), [])

/** The text of `key` in the display language, else in English, else the key itself. Nothing is escaped. */
export function t(key: MessageKey, vars?: Vars): string {
  const text = lookUp(key, vars)
  if (text === undefined) reportFailure('i18n', `The text ${key} is not here`)
  return text ?? key
}

/** For keys built at run time from a code of the other end: nothing when the catalogue has no such text. */
export function lookUp(key: string, vars?: Vars): string | undefined {
  const text = textIn(curLang, key) ?? inEnglish(key)
  if (!text || !vars) return text
  return text.replace(PLACEHOLDER, (placeholder, name: string) => String(vars[name] ?? placeholder))
}

export function getCurLang(): Lang {
  return curLang
}

/** Takes effect at once; until a missing pack has arrived, `t` answers in English. */
export function setCurLang(lang: Lang): void {
  curLang = lang
  void loadLang(lang)
  if (ownLater !== undefined && !laterPacks[lang]) void mayFail('i18n', () => loadLater(lang))
}

/** Sets the one function that is told when a pack that the screen is waiting for has arrived. */
export function onLangLoaded(callback: (lang: Lang) => void): void {
  onLoaded = callback
}

/** "zh-CN" → "zh". */
export function normLang(tag: unknown): string {
  const text = String(tag ?? '')
    .toLowerCase()
    .trim()
  const dash = text.indexOf('-')
  return dash > 0 ? text.slice(0, dash) : text
}

/** The display language that `tag` means, or "" when we do not have it. */
export function pickLang(tag: unknown): Lang | '' {
  const code = normLang(tag)
  return LANGS.find((lang) => lang === code) ?? ''
}

export function availableLangs(): Lang[] {
  return [...LANGS]
}

/** The stored choice, else the device's language, else English. */
export function bootLang(): Lang {
  return offered(() => localStorage.getItem(LANG_KEY)) || offered(() => navigator.language) || DEFAULT_LANG
}

function offered(read: () => unknown): Lang | '' {
  try {
    return pickLang(read())
  } catch {
    return ''
  }
}

function inEnglish(key: string): string | undefined {
  const text = textIn(DEFAULT_LANG, key)
  answeredInEnglish ||= text !== undefined
  return text
}

function announce(lang: Lang): void {
  if (answeredInEnglish) wording++
  answeredInEnglish = false
  onLoaded?.(lang)
}

function textIn(lang: Lang, key: string): string | undefined {
  const text = packs[lang]?.[key] ?? laterPacks[lang]?.[key]
  return typeof text === 'string' ? text : undefined
}

/** Resolves also when the pack cannot be had. */
export async function loadLang(lang: Lang): Promise<void> {
  if (packs[lang]) return
  try {
    packs[lang] = (await PACKS[lang]()).L
    // Without its own pack the screen is waiting for English as well.
    if (lang === curLang || (lang === DEFAULT_LANG && !packs[curLang])) announce(curLang)
  } catch (error) {
    console.warn('[i18n]', lang, error)
  }
}

/** A room cannot do without English. The display language is waited for as at the start, and may follow. */
function __laterTexts(): Promise<unknown> {
  ownLater ??= within(
    START_WAIT_MS,
    mayFail('i18n', () => loadLater(curLang)),
    undefined,
  )
  return Promise.all([loadLater(DEFAULT_LANG), ownLater])
}

async function loadLater(lang: Lang): Promise<void> {
  const pack = await LATER_PACKS[lang]?.()
  if (!pack || laterPacks[lang]) return
  laterPacks[lang] = pack.default
  if (lang === curLang && lang !== DEFAULT_LANG) announce(lang)
}
