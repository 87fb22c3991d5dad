import { expect, test } from 'vitest'
import { type MessageKey, t } from '@/i18n'
import { NATIVE_LABEL_KEYS, nativeLabels } from './native-labels'

test('the shell gets every label under its key, in the order of the list', () => {
  const labels = nativeLabels(t)
  expect(Object.keys(labels)).toEqual(NATIVE_LABEL_KEYS)
  expect(labels['native.logout.title']).toBe(t('native.logout.title'))
})

test('a text that is empty, or only its key, is left to the shell', () => {
  const texts: Partial<Record<MessageKey, string>> = { 'send.aria': '보내기', 'talk.start': '' }
  expect(nativeLabels((key) => texts[key] ?? key)).toEqual({ 'send.aria': '보내기' })
})
