import { expect, test } from 'vitest'
import catalogue from '@/i18n/src'
import { ar } from './texts/ar'
import { en } from './texts/en'
import { es } from './texts/es'
import { ko } from './texts/ko'
import { ru } from './texts/ru'
import { zh } from './texts/zh'

/** "Sign in" as a link that leads there, which some languages word unlike the button. */
const LINKS = ['tryLogin', 'goLogin']
const GATE = Object.entries(catalogue).filter(([key]) => key.startsWith('auth.'))

test.each([
  ['zh', zh],
  ['ko', ko],
  ['ru', ru],
  ['es', es],
  ['ar', ar],
] as const)("what the app's gate says too is worded alike in %s", (lang, texts) => {
  const shared = Object.entries(en).flatMap(([key, english]) => {
    const twin = GATE.find(([, entry]) => entry.en === english)?.[1]
    // These pages isolate an address with an element, the catalogue with marks.
    return twin && !LINKS.includes(key) ? [[key, twin[lang].replace(/[\u2068\u2069]/g, '')]] : []
  })
  expect(shared).not.toEqual([])
  expect(texts).toMatchObject(Object.fromEntries(shared))
})
