/** Reads a file as the program that wrote it meant it. Old ones and spreadsheets still write other than UTF-8. */

import { getCurLang, type Lang } from '@/i18n'

/** What programs write where this language is spoken. */
const LOCAL_ENCODINGS: Record<Lang, string> = {
  zh: 'gb18030',
  en: 'windows-1252',
  ko: 'euc-kr',
  ru: 'windows-1251',
  es: 'windows-1252',
  ar: 'windows-1256',
}

export async function readText(file: Blob): Promise<string> {
  const bytes = new Uint8Array(await file.arrayBuffer())
  const decode = (encoding: string) => new TextDecoder(encoding).decode(bytes)
  const [first = 0, second = 0] = bytes
  if (first + second === 0xfe + 0xff) return decode(first === 0xff ? 'utf-16le' : 'utf-16be')

  const text = decode('utf-8')
  const countOf = (letters: RegExp) => text.match(letters)?.length ?? 0
  // A log with a broken letter or two is still one in UTF-8, and so is a beginning that ends within a letter.
  if (countOf(/\uFFFD/g) <= countOf(/[\u0080-\uFFFC]/g)) return text
  const [, named = ''] = /^.{0,1024}?\b(?:charset|encoding)\s*=\s*["']?([\w-]+)/is.exec(text) ?? []
  try {
    return decode(named || LOCAL_ENCODINGS[getCurLang()])
  } catch {
    return decode(LOCAL_ENCODINGS[getCurLang()])
  }
}
