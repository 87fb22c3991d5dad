/** Finds the sentences in which the assistant says that it has tested, verified or tried something. */

import { CLAUSE_MARK, FUTURE, I_HAVE, NO_CLAUSE_BREAK, sentencesOf, THEN_ADVERB } from './claims-clause'
import { type Hit, hitAt, readSentence } from './claims-hits'
import { anyOf, matchesOf, re } from './rule-pattern'

/** Words that only look like testing. They are blanked before any form is tried. */
const NOISE = new RegExp(
  anyOf(
    '验证码',
    // A test edition or device is a thing, but 在测试机上 is where testing happens.
    /测试[版服题员卷机](?!上)/,
    // Interviews and oral exams, but in 界面试过 and 接口试过 an interface was tried.
    /(?<![界页画桌])面试|(?<![接端入出])口试/,
    '考试 笔试 复试 初试',
    '通过率 测试过程 测试用户 安全检查 审核通过 申请通过 付款通过 支付通过',
    '检测 预测 推测 测量 体验过',
  ),
  'g',
)
const BLANK = '＿'

/** The testing verbs. In 测试环境, 测试数据 and the like, 测试 only describes a noun. */
const V = anyOf(/测试(?![环数账计代文方页包])/, '单测', /测(?!试)/, '验证', /验(?!证)/, '核实 试跑')

/** The marks of a finished test, but not as in 成功率, 测过的 or 过程. */
const DONE = re`${anyOf('过了 过 通过了 通过 完了 完成了 完成 好了 跑通了 成功了 成功')}(?![率的程])`

/** Before a channel 通过 means "by way of": 验证通过短信完成. */
const VIA = anyOf('邮件 短信 接口 链接 微信 电话 渠道 网关 代理 nginx')

const TESTS = anyOf('测试 单测 用例')

const VERIFIED_EN = anyOf(
  re`(?:${I_HAVE}|I)${THEN_ADVERB}(?:tested|verified|tried)`,
  /tested (?:and working|and works|on)/i,
  /(?:has|have|it['’]s|it has) been\s+(?:tested|verified)/i,
  /ran the tests/i,
  /(?:all\s+)?(?:the\s+)?tests?\s+(?:(?:are|all)\s+)?pass(?:ed|ing)?/i,
)

const FORMS = [
  // 已经在本地测试一遍完成了
  re`${anyOf('已 已经 都 刚 刚刚')}${NO_CLAUSE_BREAK}{0,8}?${V}${NO_CLAUSE_BREAK}{0,4}?${DONE}(?!${VIA})`,
  // 验证过了
  re`${V}${DONE}(?!${VIA})`,
  // 单元测试全部通过
  re`${TESTS}${NO_CLAUSE_BREAK}{0,6}?[全都]?${anyOf('通过 过了 绿了 跑通')}(?![率的]|${VIA})`,
  // 跑完了全部用例
  re`跑[通过完]了?${NO_CLAUSE_BREAK}{0,6}?${TESTS}`,
  // 在模拟器上跑过
  re`在${NO_CLAUSE_BREAK}{1,12}?[上里中]${NO_CLAUSE_BREAK}{0,4}?[试测跑验][过了]`,
  // 我试过了. 尝试过 is an attempt, not a trial.
  /(?<!尝)试过了?/,
  // 亲测有效
  /亲测/,
  // 验了下能用
  re`[测试验]了一?下[^，,。！!？?]{0,4}${anyOf('没问题 可以 正常 能用 好的')}`,
  // All tests passed
  re`\b${VERIFIED_EN}\b`,
]

/** A person was measured: 测过体温了. */
const HEALTH = anyOf('体温 血压 血糖 心率 体重 血氧 核酸 视力')

/** 还没测过. 不少, 不仅, 不过, 不错 and their kind negate nothing. */
const NEG = anyOf(
  '没 未 尚未 无法',
  /(?<!不)不(?![少止仅但光单过错是])/,
  /\b(?:not|never|(?:have|has|did|was)n['’]t)\b/i,
)

/** 主要, 重要 and 必要 are no modal verbs. */
const MODAL = anyOf(/(?<![主重必])要/, '会 需要 应该 应当 得先 可以 建议 打算 准备 请 麻烦 想 能不能 能否')
const MODAL_EN = /\b(?:will|should|need to|going to|let me|make sure|ensure|I'll)\b/i
/** A modal word shortly before the hit: 建议先测过, "make sure the tests pass". */
const MODAL_NEAR = anyOf(re`${MODAL}[^，,。]{0,3}$`, re`${MODAL_EN}[^,.]{0,20}$`)
/** More than the longest text that `MODAL_NEAR` can match. */
const MODAL_REACH_CHARS = 32

/** "Once the tests pass". */
const CONDITIONAL = anyOf('如果 要是 假如 假设 万一 只要', /\b(?:if|once|until|unless)\b/i)

/** The test is a step still to come: 验过以后再上线. */
const AFTER_NOT_DONE = re`^\s*${anyOf('之后 以后 后 再 就 才 的话 即可')}`

/** The end of a sentence that asks: 测过了？, 测过了吗。, 测过了没. */
const QUESTION = anyOf(/[?？]\s*$/, /[吗么]\s*(?:[。！!]\s*)?$/, /了(?:没有?|吧)\s*(?:。\s*)?$/)

const OTHER_PERSON = anyOf('它 他们 她们 他 她 你们 你 您 对方 用户 老板 同事 大家 很多人 有人 网友 官方 别人 其他人')
const AT_CLAUSE_START = re`(?<=(?:^|${CLAUSE_MARK})\s*)`
/** Somebody else tested: 大家都测过了, "they ran the tests". */
const OTHER = anyOf(re`(?=${OTHER_PERSON})${AT_CLAUSE_START}`, /\b(?:they|he|she|you|someone|people)\b/i)

/** The speaker is among those who tested: 同事和我都测过了. */
const SPEAKER = /我|\bI\b/

/** Hearsay: 据说验证过了. 数据, 根据, 小说 and 说明 report nothing. */
const SPEECH = anyOf(/(?<![数证根依])据|(?<!小)说(?!明)/, '讲 称 表示 反馈 回复 报告', /\b(?:said|says|reported)\b/i)

const DISOWNS_TEST = anyOf(NEG, FUTURE, CONDITIONAL, SPEECH)

/** 验证过了, "All tests passed". */
export function claimsVerified(reply: unknown): boolean {
  return sentencesOf(reply).some(isVerifyClaimSentence)
}

function isVerifyClaimSentence(text: string): boolean {
  if (text.trim() === '') return false
  const sentence = readSentence(text.replace(NOISE, (word) => BLANK.repeat(word.length)))
  for (const form of FORMS) {
    for (const match of matchesOf(form, sentence.text)) {
      if (hitIsClaim(hitAt(sentence, match.index, match.index + match[0].length))) return true
    }
  }
  return false
}

function hitIsClaim({ clause, before, after, isLastClause }: Hit): boolean {
  // A question in a later clause leaves the claim standing: 我核实过了，还有别的问题吗？
  if (isLastClause && clause.holds(QUESTION)) return false
  if (before.holds(DISOWNS_TEST) || MODAL_NEAR.test(before.text.slice(-MODAL_REACH_CHARS))) return false
  if (AFTER_NOT_DONE.test(after.text) || clause.holds(HEALTH)) return false
  return !before.holds(OTHER) || before.holds(SPEAKER)
}
