import { expect, test } from 'vitest'
import { hitAt, readSentence } from './claims-hits'

test('a hit knows its clause, also when it holds punctuation itself', () => {
  const hit = hitAt(readSentence('好，从1,000改成9元、谢谢'), 3, 11)
  expect([hit.before.text, hit.text, hit.after.text, hit.isLastClause]).toEqual(['从', '1,000改成9', '元', false])
})

test.each([/要(?!求)/, /得(?=改)/, /上个月/, /\bif\b/])(
  'a long stretch holds %s exactly when its text does',
  (words) => {
    const filler = '啊'.repeat(150)
    const text = `${filler}要求 得改 上个月 iffy${filler}`
    const sentence = readSentence(text)
    for (const from of [0, 170]) {
      for (let to = from; to <= text.length; to++) {
        expect(sentence.stretch(from, to).holds(words), `${from}..${to}`).toBe(words.test(text.slice(from, to)))
      }
    }
  },
)
