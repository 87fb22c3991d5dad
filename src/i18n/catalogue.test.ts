/** One check over all tables: what a translator, or a hurried new key, can get wrong without the compiler noticing. */

import { expect, test } from 'vitest'
import type { MessageKey } from './index'
import catalogue from './src'
import type { Entry, Table } from './table'

type Lang = keyof Entry

const LANGS: Lang[] = ['zh', 'en', 'ko', 'ru', 'es', 'ar']
const ENTRIES: [string, Entry][] = Object.entries(catalogue)
const PLACEHOLDER = /\{\w+\}/g

/** The keys that are filled through `data-i18n-html` and hold elements. */
const MARKUP_KEYS = ['pair.step1', 'pair.step3']

/** What is written in Latin letters in every language: products, technical terms, keys of the keyboard, examples. */
const NAMES = new RegExp(
  [
    'UVRA|Claude(?: Code)?|Codex|Gmail|Google|Android|iOS|iPhone|Mac|Windows',
    'DeepSeek|Groq|MiniMax|DuckDuckGo|Anthropic|OpenAI|Moonshot|Mistral|Alibaba Cloud|xAI',
    'API(?: key)?|MCP|PDF|AI|ID|MB|App|Enter|Esc|baseUrl|[Pp]ush|token|bug|\\.env',
    '[\\w@]+\\.example|claude-sonnet-4|gpt-5\\.5|my-laptop|sk-|C:\\\\\\S+',
  ].join('|'),
  'g',
)

/** Spanish shares the script, so there only a text equal to the English stands out. These rightly are. */
const SAME_IN_SPANISH = ['acw.hp.hour', 'backend.local', 'err.generic', 'setpg.grp.general', 'tabnav.chat']

/** Texts that tell the user to tap a control, and that control. */
const MENTIONS: [text: MessageKey, control: MessageKey][] = [
  ['agentlogin.failed', 'agentlogin.btn'],
  ['agentlogin.noreply', 'agentlogin.btn'],
  ['agentlogin.notsent', 'agentlogin.btn'],
  ['agentlogin.timeout', 'agentlogin.btn'],
  ['askhuman.expired', 'askhuman.deny'],
  ['askhuman.handoffRisk', 'askhuman.handoffDone'],
  ['askhuman.handoffRisk', 'askhuman.handoffSkip'],
  ['askhuman.risk', 'askhuman.allow'],
  ['askhuman.risk', 'askhuman.deny'],
  ['attach.voice_left_tray', 'send.aria'],
  ['auth.delete_account.retry', 'auth.delete_account'],
  ['auth.err.code_expired_resend', 'auth.verify.resend'],
  ['auth.err.code_too_many_resend', 'auth.verify.resend'],
  ['eng.key_ph_set', 'eng.save'],
  ['err.call_start_failed', 'talk.start'],
  ['err.mic_busy', 'talk.start'],
  ['err.mic_denied_native', 'talk.start'],
  ['err.mic_denied_native_ios17', 'talk.start'],
  ['msgmenu.copy_fail', 'msgmenu.select'],
  ['native.consent.accepted', 'native.acct.consent'],
  ['native.consent.accepted', 'tabnav.me'],
]

test('every table is part of the catalogue, and no key lives in two', () => {
  const modules = import.meta.glob<{ default?: Table }>(['./src/**/*.ts', '!./src/index.ts'], { eager: true })
  const keys = Object.values(modules).flatMap((module) => Object.keys(module.default ?? {}))
  expect(keys.sort()).toEqual(Object.keys(catalogue).sort())
})

test('every key has six texts, each one line and none blank', () => {
  expect(offenders((text) => !text?.trim() || text.includes('\n'))).toEqual([])
})

test('every text has the placeholders of the English', () => {
  // Arabic takes hours and minutes together with their unit word.
  const placeholders = (text: string) =>
    String(
      text
        .replace(/\{([hm])u\}/g, '{$1}')
        .match(PLACEHOLDER)
        ?.sort(),
    )
  expect(offenders((text, { en }) => placeholders(text) !== placeholders(en))).toEqual([])
  expect(keysOf(offenders((text) => /\{[hm]u\}/.test(text)))).toEqual([
    'ring.reset.h',
    'ring.reset.hm',
    'ring.reset.min',
  ])
})

test('markup stands only where it is inserted as markup, and is the same in every language', () => {
  const tags = (text: string) => String(text.match(/<[^>]*>/g))
  expect(keysOf(offenders((text) => /[<>]|&\w+;/.test(text)))).toEqual(MARKUP_KEYS)
  expect(offenders((text, { en }) => tags(text) !== tags(en))).toEqual([])
})

test('no English is left over', () => {
  const hasLatinWord = (text: string) => /[a-z]{3}/i.test(text.replace(/<[^>]*>|\{\w+\}/g, '').replace(NAMES, ''))
  expect(offenders((text, _, lang) => lang !== 'en' && lang !== 'es' && hasLatinWord(text))).toEqual([])
  expect(keysOf(offenders((text, { en }, lang) => lang === 'es' && text === en && hasLatinWord(text)))).toEqual(
    SAME_IN_SPANISH,
  )
})

test('Arabic isolates addresses and paths, or 123@mail.example would read mail.example@123', () => {
  expect(offenders((text, _, lang) => lang === 'ar' && /(?<!\u2068)\{(email|path|dir)\}/.test(text))).toEqual([])
})

test.each(MENTIONS)('%s names %s by its label', (text, control) => {
  const names = (lang: Lang) => catalogue[text][lang].toLowerCase().includes(catalogue[control][lang].toLowerCase())
  expect(LANGS.filter((lang) => !names(lang))).toEqual([])
})

/** Every text that has the fault, as "key language", so that a failure lists them all at once. */
function offenders(hasFault: (text: string, entry: Entry, lang: Lang) => boolean): string[] {
  return ENTRIES.flatMap(([key, entry]) =>
    LANGS.filter((lang) => hasFault(entry[lang], entry, lang)).map((lang) => `${key} ${lang}`),
  )
}

function keysOf(found: string[]): string[] {
  return [...new Set(found.map((offender) => offender.replace(/ \w+$/, '')))].sort()
}
