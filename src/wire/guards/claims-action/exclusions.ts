/** What keeps a completed verb from being the speaker's own finished act, for changes and cancellations alike. */

import { CLAUSE_MARK, FUTURE } from '../claims-clause'
import { anyOf, re } from '../rule-pattern'
import type { ActionHit } from './forms'

/** The speaker acts: 我, or "for you" as in 帮你改好了. */
export const FIRST_PERSON = /我|[帮给替为][你您]/

/** A suggestion, a condition or the next step: 改好了就发你. */
export const AFTER_NOT_DONE = anyOf('就 即可 再 之后 以后 的话 才')

/** The verb is asked about: 改好了没. */
export const QUESTION_TAIL = /^[吗么没吧呢]/

/** An admission in English: "I couldn't save it". */
export const FAILED_EN = /\b(?:failed|couldn['’]t|can['’]t|unable)\b/i

/** 还没改好. */
const NEG = anyOf('没 未 不 别 无法 尚未')

/** A wish, a request or a condition: 请改成…, 如果改好了. 要求 and 想法 are nouns. */
const MODAL = anyOf(
  '应该 应当 需要 可以 打算 准备 建议 必须 请 麻烦',
  /要(?!求)|想(?!法)/,
  /[得该能](?=[改删加记标设调更录补修添入作])/,
  '如果 要是 假如 只要 一旦 万一 倘若 等 待',
)

const PRONOUN = anyOf('他们 她们 你们 他 她 你 您 对方 人家')
/** Makes the pronoun after it an object or a beneficiary: 帮你, 让他. */
const TAKES_OBJECT = /[帮给替为跟和对让叫把向被同]/
/** Makes the pronoun before it an owner: 你的, 你那单, 你说的. */
const OWNED = /[的们]|[这那][单张笔条个份项些]|[说讲要提发给]的/
/** Only addresses the user: 你放心, 您好. */
const ADDRESS = anyOf('放心 看 瞧 稍 查收 好')
/** Somebody else is the subject: 您已经撤回了. */
const OTHER_SUBJ = re`(?<!${TAKES_OBJECT})${PRONOUN}(?!${OWNED}|${ADDRESS})`

/** Read off a record: 页面显示地址已经更新好了. */
const EVIDENTIAL = anyOf('显示 写着 写的 标着 注明 看到 看了 查到 查了 发现', /记录(?=[里上中显])|历史(?=[里上中])/)

/** Another occasion: 去年已经停掉了, 3号改好了. */
const PAST = anyOf(
  '昨天 前天 上周 上星期 上礼拜 上月 上个月 去年',
  '早就 早已 当时 那天 上次 那次 之前 以前',
  /\d\s*[月号日]/,
)

/** A near miss: 我差点把备注删了. */
const AVERTED = anyOf('差点 差一点 险些 好险 好悬 就差 差一步 眼看')

/** 财务自己改好了. */
const SOMEONE_ELSE_SELF = /(?<!我)自己/

const DISOWNS_ACT = anyOf(NEG, MODAL, OTHER_SUBJ, EVIDENTIAL, PAST, AVERTED, SOMEONE_ELSE_SELF)

/** 地址被改掉了. "By me" is still the speaker. */
const PASSIVE = /被(?!我)/

const SPEECH_VERB = anyOf('说 讲 称 表示 反馈 回复 提到 听说 据说')
/** Opens the speaker's own words: 跟你说, 按你说的. */
const TO_THE_USER = /[跟和对给同向按照依如][你您]/
/** 同事说表格改完了. */
const SPEECH = re`(?<!${TO_THE_USER})${SPEECH_VERB}(?![的好实])`

/** A clause that ends by asking or guessing: 已经停了吧。 */
const ASKING_PARTICLE = re`[吧吗呢么][。！？!?…\s]*(?:${CLAUSE_MARK}|$)`

/** Makes the verb an experience (已经改过), an attribute (已删除的照片) or otherwise no result. */
const ALREADY_TAIL_NOT_CLAIM = /^(?:过(?!来)|[的得不没着])/

export function isReported(hit: ActionHit): boolean {
  return hit.earlier.holds(SPEECH)
}

/** The clause promises, asks, denies or wishes, or speaks of another actor or another time. */
export function isDisowned({ clause, before, throughHit }: ActionHit): boolean {
  return before.holds(DISOWNS_ACT) || clause.holds(FUTURE) || clause.holds(ASKING_PARTICLE) || throughHit.holds(PASSIVE)
}

/** "Already" without a result: 已经不能改了, 已经改过. */
export function isAlreadyWithoutResult({ text, after }: ActionHit): boolean {
  return NEG.test(text) || MODAL.test(text) || ALREADY_TAIL_NOT_CLAIM.test(after.text)
}
