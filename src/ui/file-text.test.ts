import { expect, test, vi } from 'vitest'
import { readText } from './file-text'

const language = vi.hoisted(() => ({ now: 'en' }))
vi.mock('@/i18n', () => ({ getCurLang: () => language.now }))

test.each([
  ['a spreadsheet\'s "Unicode text"', 'en', '\xff\xfeA\0Km', 'A测'],
  ['the same from a Mac', 'en', '\xfe\xff\0AmK', 'A测'],
  ['UTF-8 with its mark', 'ru', '\xef\xbb\xbf\xc3\xbc', 'ü'],
  ['a beginning that ends within a letter', 'en', '\xc3\xbc\xc3', 'ü\uFFFD'],
  ['a log with a broken letter', 'zh', '\xc3\xbc\xc3\xbc\xff.', 'üü\uFFFD.'],
  ['an old French list', 'en', 'Th\xe9, caf\xe9', 'Thé, café'],
  ['a Chinese list', 'zh', '\xd5\xc5\xce\xb0', '张伟'],
  ['a Russian list', 'ru', '\xc8\xe2\xe0\xed', 'Иван'],
  ['a page that names its own', 'en', '<meta charset="koi8-r">\xe9', '<meta charset="koi8-r">И'],
  ['one that names none that there is', 'en', '<meta charset="x-own">\xe9', '<meta charset="x-own">é'],
])('%s is read as it was meant', async (_, lang, bytes, text) => {
  language.now = lang
  expect(await readText(new Blob([Uint8Array.from(bytes, (byte) => byte.charCodeAt(0))]))).toBe(text)
})
