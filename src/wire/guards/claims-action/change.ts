/** Judges whether one sentence claims that something was changed, recorded, set, added or deleted. */

import { ANY_IN_SENTENCE, I_HAVE, NO_CLAUSE_BREAK, NOMINALIZER, statementOf, THEN_ADVERB } from '../claims-clause'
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

/** A verb with its result complement. 加好友 adds a friend. */
const RESULT_V = anyOf(
  '改好 改完 改成 改掉 改为 改到 改过来 改正 改对',
  '更新好 更新完 更新成 更新为 更新到',
  /加好(?!友)/,
  '加进 添上 补上 补好 补录 补进',
  '删掉 删好 删完',
  '记上 记好 记进',
  '标好 标上 标成 标为 标记好 标记成 标记为',
  '设好 设成 设为 设置好 设置成 设置为 设定好',
  '调好 调成 调到 调整好 调整成 调整为 调整到',
  '录好 录上 录进 录入',
)

/** In a sum it means "plus", so it counts only after 已 or right before 了. */
const TIGHT_V = /加上/

/** The verbs that "already" completes. 改天 and 改善 change nothing; 增加了 describes data. */
const ALREADY_V = anyOf(
  RESULT_V,
  TIGHT_V,
  /改(?![天变善口进革])/,
  '修改 更改 更新 添加 删除 删',
  /记(?=[了账])/,
  '入账 作废 标记 设置 调整',
  /(?<![增追参附外叠])加(?=了)/,
)

/** Often nouns (修改意见), so they count only right before 了. 忘记 and 笔记 record nothing. */
const BARE_V = anyOf('更新 修改 更改 删除 添加 录入 入账 作废 删', TIGHT_V, /(?<![忘笔日印登标])记/)

const VERB_EN = /(?:changed|updated|edited|added|deleted|recorded|marked|set|removed)\b/i

const NUMBER = /\d[\d,.]*/
const CURRENCY = anyOf('块 块钱 元 刀 美元 美金')
const TO_NEW_NUMBER = re`\s*(?:${CURRENCY}\s*)?(?<verb>${anyOf('改成 改为 改到 调成 调到')})了?\s*\d`

const FORMS: readonly Form[] = [
  // 已经帮你改好
  { name: 'already', pattern: re`${ALREADY_LEAD}(?<verb>${ALREADY_V})` },
  // 改成红色了
  { name: 'marked', pattern: re`(?<verb>${RESULT_V})${NO_CLAUSE_BREAK}{0,10}?了`, startsAtVerb: true },
  // 更新了
  { name: 'bare', pattern: re`(?<verb>${BARE_V})了`, startsAtVerb: true },
  // 把备注删了
  { name: 'ba', pattern: re`${BA_LEAD}(?<verb>改了|删了)` },
  // 80块改成95. A lone number matches too, so that the search does not try again at each of its digits.
  { name: 'fromto', pattern: re`${NUMBER}${TO_NEW_NUMBER}?` },
  // I've just updated
  { name: 'en', pattern: re`${I_HAVE}${THEN_ADVERB}(?<verb>${VERB_EN})`, startsAtVerb: true },
]

/** Mostly describes a state (已设置为空, 已入账), so it counts only with the speaker named. */
const NEEDS_AGENT_V = /[为到]$|^(?:入账|作废)$/

/** The edited text follows, so only text in the conversation was changed: 改好了，见下. */
const SHOWS_RESULT = anyOf('： : 如下 以下 下面 这是 这样 见下 👇', /\b(?:here|below)\b/i)

const TRIED_V = anyOf('改 删 加 记 标 设 调 录 更新 修改 更改 删除 添加 保存 提交 写入 生效')

/** The change itself failed; a failure of something else excuses nothing. */
const CHANGE_FAILED = anyOf(
  // 保存时报错
  re`${TRIED_V}${ANY_IN_SENTENCE}{0,4}${anyOf('失败 不了 不成 不掉 没成 报错 出错')}`,
  // 没有生效
  re`没有?${anyOf('改成 删成 删掉 保存 生效 成功 改上 写进 写入')}`,
  // 无法更新
  re`${anyOf('没能 无法 不能')}${anyOf('改 删 加 记 保存 更新 修改 写')}`,
  FAILED_EN,
)

const BA = /把/
const DONE_PARTICLE = /了/
const ATTRIBUTE_PARTICLE = /的/

export function isChangeClaimSentence(sentence: string): boolean {
  const text = statementOf(sentence)
  return text !== '' && !CHANGE_FAILED.test(text) && someHit(text, FORMS, hitIsClaim)
}

function hitIsClaim(hit: ActionHit): boolean {
  if (hit.later.holds(SHOWS_RESULT)) return false
  if (hit.form === 'en') return true
  if (isDisowned(hit) || isReported(hit)) return false
  if (NEEDS_AGENT_V.test(hit.verb) && !hit.clause.holds(FIRST_PERSON)) return false
  // 把价格从80改成95 repeats the request.
  if (hit.form === 'fromto' && hit.before.holds(BA)) return false
  if (hit.form === 'already') {
    return !isAlreadyWithoutResult(hit) && !isPartOfNoun(hit) && !hit.after.holds(AFTER_NOT_DONE)
  }
  return !QUESTION_TAIL.test(hit.after.text) && !hit.afterVerb.holds(AFTER_NOT_DONE)
}

/** 已经改成红色的按钮放在右边了, 已经把改好这件事记下了: the 了 belongs to another verb. */
function isPartOfNoun({ after }: ActionHit): boolean {
  return after.upTo(DONE_PARTICLE).holds(ATTRIBUTE_PARTICLE) || after.holds(NOMINALIZER)
}
