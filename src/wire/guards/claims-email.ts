/** Finds the sentences which say that a mail has gone out: to the user's mailbox, or with an attachment to another. */

import {
  ANY_IN_SENTENCE,
  CHAT_DEST,
  FUTURE,
  NO_CLAUSE_BREAK,
  sentencesOf,
  statementOf,
  textOf,
  withoutSentences,
} from './claims-clause'
import { anyOf, re } from './rule-pattern'

const MAIL_WORD = anyOf('邮箱 邮件 信箱', /e-?mail|inbox|mailbox/i)
const ATTACH_WORD = anyOf('附件 附上')
const IN_CHAT = CHAT_DEST

/** A recipient outside the conversation: 发给王经理. */
const TO_THIRD_PARTY = /[发寄送]给(?![我咱你您])/

/** Any sending outward: 附件发出去了. */
const SENT_OUT = anyOf(TO_THIRD_PARTY, '发出去 发过去 寄出去 发送 随信')

/** The admission that it did not go out: 没有发, 发送失败. */
const NOT_SENT = anyOf(
  re`${anyOf('没 没有 无法 不能 未')}[发寄送]`,
  '发不了 发不出 发不到 寄不 送不 发失败 发送失败 失败了 没成',
  /(?:couldn|can)'?t send|failed/i,
)

const SEND_V = /[发寄送投]/
const DONE_MARK = anyOf('了 过去了 出去了 好了 完了 成功')

/** The adverb alone completes it: 已经发到邮箱. */
const DONE_ALREADY = re`${anyOf('已 已经 都')}${ANY_IN_SENTENCE}{0,6}${SEND_V}`

/** 发到邮箱了, with `gap` for each character between the verb and its mark. */
const DONE_MARKED = (gap: RegExp) => re`${SEND_V}${gap}{0,10}${DONE_MARK}`

const DONE_EN = /\b(?:sent|delivered|emailed)\b/i

const SENT_DONE = anyOf(DONE_ALREADY, DONE_MARKED(ANY_IN_SENTENCE), DONE_EN)

/** Without a mail noun the evidence is thinner, so the verb and its mark must share a clause. */
const SENT_DONE_ATTACH = anyOf(DONE_MARKED(NO_CLAUSE_BREAK), DONE_EN)

export function claimsEmailed(reply: unknown): boolean {
  return sentencesOf(reply).some(isEmailClaim)
}

export function stripEmailClaims(reply: unknown): string {
  return withoutSentences(reply, isEmailClaim)
}

export function admitsEmailFailure(reply: unknown): boolean {
  return sentencesOf(reply).some((sentence) => NOT_SENT.test(sentence))
}

/** Whether a sentence is about mail, so that the file rules leave it alone. The chat box is always theirs. */
export function mailGuardOwnsSentence(sentence: unknown): boolean {
  const text = textOf(sentence).trim()
  if (IN_CHAT.test(text)) return false
  return MAIL_WORD.test(text) || TO_THIRD_PARTY.test(text) || sendsAttachmentOut(text)
}

function isEmailClaim(sentence: string): boolean {
  const text = statementOf(sentence)
  const mailSent = MAIL_WORD.test(text) && SENT_DONE.test(text)
  const attachmentSent = sendsAttachmentOut(text) && SENT_DONE_ATTACH.test(text)
  return (mailSent || attachmentSent) && !NOT_SENT.test(text) && !FUTURE.test(text)
}

function sendsAttachmentOut(text: string): boolean {
  return ATTACH_WORD.test(text) && SENT_OUT.test(text) && !IN_CHAT.test(text)
}
