import { expect, test } from 'vitest'
import { CLAUSE_BREAK, sentencesOf, withoutSentences } from './claims-clause'

test.each<[unknown, string[]]>([
  ['好的。马上处理！', ['好的。', '马上处理！']],
  ['已处理\r\n还有一点', ['已处理\r\n', '还有一点']],
  ['完成。\n\n明天见', ['完成。', '\n', '\n', '明天见']],
  ['Done. All good… really', ['Done. All good… really']],
  ['真的吗？！', ['真的吗？', '！']],
  ['单价 3.5 元；数量 2', ['单价 3.5 元；', '数量 2']],
  ['a;b?c!d', ['a;', 'b?', 'c!', 'd']],
  [0, ['0']],
  ['', []],
  [null, []],
  [undefined, []],
])('cuts %j into sentences', (text, sentences) => {
  expect(sentencesOf(text)).toEqual(sentences)
})

test('a strip trims the ends and touches nothing else', () => {
  const isDone = (sentence: string) => sentence === '完成。'
  expect(withoutSentences('完成。\n\n明天见', isDone)).toBe('明天见')
  expect(withoutSentences(' 甲\n完成。\n乙\u3000', isDone)).toBe('甲\n\n乙')
})

test.each([
  ['传到你的聊天框', -1],
  ['发你的对话框', -1],
  ['放到我的桌面', -1],
  ['发给你的邮箱', 3],
  ['改好的版本', 2],
  ['那个', 0],
  ['改这一项', 1],
  ['那事', 0],
  ['这里那边这样', -1],
  ['时间', 0],
  ['前面', 0],
  ['然后', 1],
  ['甲、乙', 1],
])('the first clause break of %s is at %i', (text, at) => {
  expect(text.search(CLAUSE_BREAK)).toBe(at)
})
