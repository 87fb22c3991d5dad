import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Pack } from '@/i18n/lang/langs'

const PACKS: Record<string, Pack> = {
  en: { 'fmt.in_min': 'in {m} min', 'common.close': 'Close', 'common.back': 'Back' },
  es: { 'fmt.in_min': 'en {m} min', 'common.close': '' },
  ko: { 'common.close': '닫기' },
}

/** Starts the core anew on a device of our making. Packs named in `held` come only when `deliver` says so. */
function start({ stored = '', device = 'en', held = [''] } = {}) {
  const waiting = new Map<string, () => void>()
  const request = (lang: string) => async () => {
    if (held.includes(lang)) await new Promise<void>((arrive) => waiting.set(lang, arrive))
    return { L: PACKS[lang] }
  }
  const LANGS = Object.keys(PACKS)
  vi.doMock('@/i18n/lang/langs', () => ({
    LANGS,
    RTL_LANGS: [],
    LATER_PACKS: {},
    LANG_NAMES: {},
    PACKS: Object.fromEntries(LANGS.map((lang) => [lang, request(lang)])),
  }))
  vi.stubGlobal('localStorage', { getItem: () => stored })
  vi.stubGlobal('navigator', { language: device })
  const deliver = async (lang: string) => {
    waiting.get(lang)?.()
    await vi.advanceTimersByTimeAsync(0)
  }
  const asked = (lang: string) => expect.poll(() => waiting.has(lang)).toBe(true)
  return { loading: import('./index'), deliver, asked }
}

beforeEach(() => {
  vi.resetModules()
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

test.each([
  ['ES', 'ko-KR', 'es'],
  ['fr', 'ko-KR', 'ko'],
  ['', 'pt-BR', 'en'],
])('stored "%s" on a device in %s starts in %s', async (stored, device, lang) => {
  expect((await start({ stored, device }).loading).getCurLang()).toBe(lang)
})

test('a text falls back to English, then to its key; an empty text counts', async () => {
  const { t, lookUp } = await start({ stored: 'es' }).loading
  expect([t('common.back'), t('common.cancel'), t('common.close')]).toEqual(['Back', 'common.cancel', ''])
  expect(lookUp('constructor')).toBeUndefined()
})

test.each([
  [0, 'in 0 min'],
  [null, 'in {m} min'],
  ['$& {m}', 'in $& {m} min'],
])('the value %s is inserted literally', async (m, text) => {
  expect((await start().loading).t('fmt.in_min', { m })).toBe(text)
})

test('only the pack of the language that is still current calls back', async () => {
  const { loading, deliver } = start({ held: ['es', 'ko'] })
  const { t, setCurLang, onLangLoaded } = await loading
  const loaded = vi.fn()
  onLangLoaded(loaded)
  setCurLang('es')
  setCurLang('ko')
  expect(t('common.close')).toBe('Close')
  await deliver('es')
  await deliver('ko')
  expect(loaded.mock.calls).toEqual([['ko']])
})

test('a hanging pack holds the start for four seconds at most, and redraws when it comes', async () => {
  const { loading, deliver, asked } = start({ stored: 'ko', held: ['ko'] })
  await asked('ko')
  await vi.advanceTimersByTimeAsync(4000)
  const { t, onLangLoaded } = await loading
  expect(t('common.close')).toBe('Close')
  const loaded = vi.fn(() => t('common.close'))
  onLangLoaded(loaded)
  await deliver('ko')
  expect(loaded).toHaveReturnedWith('닫기')
})
