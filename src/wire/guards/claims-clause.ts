/**
 * The sentence unit and the word tables that all claim detectors share.
 *
 * A detector says whether a reply reports work as already done. Its caller strikes what it flags, so every rule leans
 * one way: a true sentence is never a claim, and a false one may slip through. The lists are closed classes of words.
 */

import { anyOf, re } from './rule-pattern'

/** One character that does not end a sentence. */
export const ANY_IN_SENTENCE = /[^。！？!?\n]/

/** The punctuation between two clauses. */
export const CLAUSE_MARK = /[，,、：:；;]/

/** The chat box as a destination: 发到你的聊天框. */
export const CHAT_DEST = anyOf('聊天框 对话框 对话里 聊天里')

/** "This matter" turns what precedes it into a noun: in 发文件这件事记下了 the 了 belongs to another verb. */
export const NOMINALIZER = anyOf(/[这那]一?[件个项条份桩种次些回]/, '这事 那事')

/** The 的 of a relative clause (改好的版本), but not the possessive of a destination (放到我的桌面, 你的对话框). */
const RELATIVE_PARTICLE = re`(?<![到进入往至在][你我他她它您咱])的(?!${CHAT_DEST})`

/** After, before, when: 发送后, 发送前, 发送时. */
const TIME_MARKER = /[后前时]/

/** A place across which a verb and a completion mark cannot belong together. */
export const CLAUSE_BREAK = anyOf(CLAUSE_MARK, NOMINALIZER, RELATIVE_PARTICLE, TIME_MARKER)

/** One character of a window, the gap that a form allows between two of its words. */
export const NO_CLAUSE_BREAK = re`(?!${CLAUSE_BREAK})${ANY_IN_SENTENCE}`

/** An act still to come: 我马上发你. 再 stays out, or "已经发了，没收到再发" would be excused. */
export const FUTURE = anyOf(
  '这就 马上 立刻 立即 稍后 等下 等一下 一会儿 回头',
  '我去 我来 帮你去 准备 打算 要不要 需要我 想让我',
)

/** "I've" and "I have". */
export const I_HAVE = /\bI(?:['’]ve| have)/i

/** The gap between an English subject and its verb: I've just updated. */
export const THEN_ADVERB = /\s+(?:(?:just|already|now|also)\s+)?/i

const AFTER_END_MARK = /(?<=[。！？!?；;\n])/

/** Cuts after every end mark; joined again, the pieces are the text. The ASCII full stop does not cut ("3.5"). */
export function sentencesOf(s: unknown): string[] {
  return textOf(s).split(AFTER_END_MARK).filter(Boolean)
}

/** The sentence trimmed, or the empty text for a question, which asserts nothing. */
export function statementOf(sentence: string): string {
  const text = sentence.trim()
  return text.endsWith('?') || text.endsWith('？') ? '' : text
}

/** The reply without the sentences that `isClaim` flags, trimmed and otherwise untouched. */
export function withoutSentences(reply: unknown, isClaim: (sentence: string) => boolean): string {
  const kept = sentencesOf(reply).filter((sentence) => !isClaim(sentence))
  return kept.join('').trim()
}

export function textOf(value: unknown): string {
  return String(value ?? '')
}
