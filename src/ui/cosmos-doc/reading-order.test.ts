import { expect, test } from 'vitest'
import { inReadingOrder } from './reading-order'

/** One piece for each text, from left to right, or as `places` say. */
function line(texts: string[], places = texts.map((_, at) => at)) {
  return texts.map((str, at) => ({
    str,
    dir: /[\u0590-\u06ff\ufe70-\ufeff]/.test(str) ? 'rtl' : 'ltr',
    transform: [1, 0, 0, 1, places[at] ?? 0, 0],
    hasEOL: at === texts.length - 1,
  }))
}

const CASES: [string, ReturnType<typeof line>, string][] = [
  ['letters as they stand on the paper', line([...'ﻢﻠﻗ اﺬﻫ']), 'هذا قلم'],
  ['with a number and a name', line([...'2.5 ﻢﻠﻗ اﺬﻫ ', 'PDF']), 'PDF هذا قلم 2.5'],
  ['within an English line', line(['The word', ...' ﻢﻠﻗ ', 'means', ' pen']), 'The word قلم means pen'],
  ['whole words, written as they are read', line(['هذا', ' ', 'قلم'], [9, 8, 5]), 'هذا قلم'],
  ['no such letters', line(['⽂件，', 'two']), '文件，two'],
]

test.each(CASES)('%s', (_, pieces, read) => {
  const ordered = inReadingOrder([...pieces, ...line(['next'])])
  const text = ordered.map(({ str, hasEOL }) => str + (hasEOL ? '\n' : '')).join('')
  expect(text).toBe(`${read}\nnext\n`)
})
