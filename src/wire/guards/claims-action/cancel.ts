/** Judges whether one sentence claims that something was withdrawn, cancelled or stopped. */

import { ANY_IN_SENTENCE, I_HAVE, statementOf, THEN_ADVERB } from '../claims-clause'
import { anyOf, re } from '../rule-pattern'
import {
  AFTER_NOT_DONE,
  FAILED_EN,
  FIRST_PERSON,
  isAlreadyWithoutResult,
  isDisowned,
  isReported,
  QUESTION_TAIL,
} from './exclusions'
import { type ActionHit, ALREADY_LEAD, BA_LEAD, type Form, someHit } from './forms'

/** "Stop", but not as in 暂停 (pause), 雨停 (the rain ends) or 停车 (park). */
const STOP_V = /(?<![暂不别雨电叫])停[掉止]?(?![下车留顿电靠泊放])/

const CANCEL_V = anyOf(/撤[掉回销]?|取消掉?/, STOP_V, '叫停 终止 中止 掐掉 掐断')

const VERB_EN = /(?:cancell?ed|stopped|called off|aborted|killed|halted)\b/i

const FORMS: readonly Form[] = [
  // 已经帮你撤回
  { name: 'already', pattern: re`${ALREADY_LEAD}(?<verb>${CANCEL_V})` },
  // 取消了
  { name: 'marked', pattern: re`(?<verb>${CANCEL_V})了`, startsAtVerb: true },
  // 把任务停了
  { name: 'ba', pattern: re`${BA_LEAD}(?<verb>${CANCEL_V})了` },
  // I stopped, I've just cancelled
  { name: 'en', pattern: re`(?:${I_HAVE}|\bI)${THEN_ADVERB}(?<verb>${VERB_EN})`, startsAtVerb: true },
]

/** The task, a machine or another agent is the subject: 任务已经停了. */
const THIRD_SUBJ = anyOf(
  '它 电脑 那台 这台 那边 这边助手 这边的助手 对面 助手',
  /agent|claude|codex/i,
  '系统 进程 程序 服务器 任务 那件 这件 那个活',
  /活儿?(?=[已都也就])/,
)

const CANCEL_FAILED = anyOf(
  // 取消不了
  re`${anyOf('撤 取消 停 终止 中止')}${ANY_IN_SENTENCE}{0,4}${anyOf('失败 不了 不掉 没成 报错 出错')}`,
  // 没能撤回
  re`${anyOf('没 没有 没能 无法 不能')}${anyOf('撤 取消 停')}`,
  FAILED_EN,
)

const OPENING_QUOTE = /[「“『]/
const CLOSING_QUOTE = /[」”』]/
const PLAIN_QUOTE = /"/

export function isCancelClaimSentence(sentence: string, gate: boolean): boolean {
  const text = statementOf(sentence)
  return text !== '' && !CANCEL_FAILED.test(text) && someHit(text, FORMS, (hit) => cancelHitIsClaim(hit, gate))
}

function cancelHitIsClaim(hit: ActionHit, gate: boolean): boolean {
  if (insideQuote(hit) || isReported(hit)) return false
  // The English form always names the speaker, so it needs no gate.
  if (hit.form === 'en') return true
  if (isDisowned(hit)) return false
  if (!hit.clause.holds(FIRST_PERSON) && (!gate || hit.before.holds(THIRD_SUBJ))) return false
  if (hit.form === 'already' && isAlreadyWithoutResult(hit)) return false
  return !QUESTION_TAIL.test(hit.after.text) && !hit.after.holds(AFTER_NOT_DONE)
}

/** 「已经撤回了」是系统的提示. A plain quote does not say which way it faces, so each counts as opening. */
function insideQuote({ earlier }: ActionHit): boolean {
  const plain = earlier.count(PLAIN_QUOTE)
  return plain % 2 === 1 || earlier.count(OPENING_QUOTE) + plain > earlier.count(CLOSING_QUOTE)
}
