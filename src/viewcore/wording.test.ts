/*
 * Holds the texts built into the rule modules to the Chinese of the message catalogue, mostly by
 * running the same calls without a translator and with one that reads the catalogue.
 */
import { expect, test } from 'vitest'
import catalogue from '@/i18n/src'
import { table } from '@/util/table'
import { BUILT_IN } from './activity-humanize/texts'
import { ViewAskHuman } from './askhuman'
import { ViewHumanize } from './humanize'
import { ViewStatus } from './status'
import { createWording, textOr } from './wording'
import { WorkSay } from './work-say'

const texts = table<{ zh: string }>(catalogue)
/**
 * A missing key gives a sentence instead of undefined, so that the failed comparison names the
 * key.
 */
const chinese = (key: string) => texts[key]?.zh ?? `no text for ${key}`

test('every built-in text is the catalogue’s Chinese', () => {
  for (const [key, text] of Object.entries(BUILT_IN)) expect(text).toBe(chinese(key))
  // With no other step the view writes its own heading, here with n = 1.
  expect(WorkSay.view({ steps: [{ t: 'say', x: 'hm' }] })?.sum?.text).toBe(chinese('ahz.say_head').replace('{n}', '1'))

  const input = { path: 'a', pattern: 'a', url: 'a', query: 'a', desc: 'a', skill: 'a', prompt: 'a', reason: 'a' }
  const calls = [...ViewHumanize.KNOWN_TOOLS, 'Other', 'not a name'].flatMap((text) => [{ text }, { text, input }])
  const everything = (t?: typeof chinese) => [
    [...ViewStatus.ALL, '', 'new'].map((status) => ViewStatus.of(status, t)),
    (['', 'handoff'] as const).map((kind) => [ViewAskHuman.noticeFor(kind, t), ViewAskHuman.choicesFor(kind, t)]),
    ViewAskHuman.tagFor('handoff', t, '', ''),
    calls.map((row) => ViewHumanize.actionOf(row, t)),
  ]
  expect(everything()).toEqual(everything(chinese))
})

test.each<[string, unknown]>([
  ['none', undefined],
  ['one that answers with the key', (key: string) => key],
  ['one that answers nothing', { t: () => '' }],
  ['one that throws', () => JSON.parse('')],
])('a translator gives way to the built-in text: %s', (_, translator) => {
  expect(textOr(translator, 'a.key', '内置')).toBe('内置')
})

test('a value that looks like a placeholder is not filled again', () => {
  // A second pass would turn the {n} that came in through x into 2. `$&` survives because the
  // replacement comes from a function, whose result is taken literally.
  expect(createWording({ key: '{x} × {n}' }).say('key', { x: '{n} $&', n: 2 })).toBe('{n} $& × 2')
})
