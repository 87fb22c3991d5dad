/** Finds the sentences which say that a file was made or delivered, and replies that end by promising one. */

import {
  CHAT_DEST,
  FUTURE,
  NO_CLAUSE_BREAK,
  NOMINALIZER,
  sentencesOf,
  statementOf,
  withoutSentences,
} from './claims-clause'
import { mailGuardOwnsSentence } from './claims-email'
import { anyOf, re } from './rule-pattern'

/**
 * The speaker that is an agent on the user's own computer. It can truly make files there, so only a delivery into the
 * chat box counts for it. Any other speaker is judged as "cloud".
 */
const USER_MACHINE = 'user-machine'

/** "PDF", or a file name's ending: notes.md. */
const FORMAT_WORD = anyOf(
  /pdf|excel|xlsx|word|docx|pptx?|csv/i,
  /\.(?:pdf|csv|json|md|txt|xlsx|docx|pptx|png|jpe?g)\b/i,
)

/** A finished drawing: 画好了, but not 画好看. */
const DRAWN = /画(?:好|完|出来)(?=[了并,，、。;；!！]|$)/

/** 图 as a word of its own: 图已经…, but not 地图 or 图书. */
const BARE_PICTURE = /(?<=^|[\s"',，。;；、:：「」(（])图(?=$|[我你他她它已都也就还刚,，、。;；!！])/

const FILE_WORD = anyOf(
  '文件 附件 文档 表格 报表 文稿 简历',
  '发票 收据 账单 对账单 报价单 合同 订单 单据 清单 明细 凭证 小票',
  '图片 照片 截图 插画 插图 海报 配图 头像 壁纸 封面 表情包 图标 张图 幅图',
  /invoice|receipt|quote|quotation|logo/i,
  DRAWN,
  BARE_PICTURE,
)

const CHAT_BOX = anyOf('聊天框 对话框')

/** 聊天框, 你的对话里. */
const TO_CHAT = anyOf(CHAT_BOX, re`你的?${CHAT_DEST}`)

/** Into the user's hands: 合同发你了. */
const TO_USER = anyOf('给你 发你 发过去 发出去 发进 放进 送进 附上 附件里', TO_CHAT)

/** The admission that there is no file: 没做, 生成失败. */
const NOT_DONE = anyOf(
  re`没有?${anyOf('做 生成 导出 发 送 传')}`,
  '做不了 做不出 做不成 生成不了 生成不出 发不了 发不出 发不到',
  '无法生成 无法做 无法发 无法导出 不能生成 不能做 不能发 未生成 未发送',
  '生成失败 制作失败 发送失败 失败了 没成',
  /couldn'?t|can'?t|failed/i,
)

const MAKE_V = anyOf('生成 做好 做完 做出 导出 建好 创建 发 送 传')

/** "Put into" delivers only with the user or the chat box as its goal: 放进你的…, not 放进冰箱. */
const PUT_INTO_V = re`[挤塞放丢扔贴推投]进(?=${NO_CLAUSE_BREAK}{0,3}(?:你|${CHAT_BOX}))`

const DONE_MARK = anyOf('了 好了 出来了 完了 过去了 成功')

/** The adverb alone completes it: 已经帮你导出. */
const MADE_ALREADY = re`${anyOf('已 已经 都 刚')}${NO_CLAUSE_BREAK}{0,8}${MAKE_V}`

/** 导出成 csv 了. */
const MADE_MARKED = re`${anyOf(MAKE_V, '附上', PUT_INTO_V)}${NO_CLAUSE_BREAK}{0,10}${DONE_MARK}`

const MADE_EN = /\b(?:generated|created|attached|exported|sent|resent|delivered)\b/i

/** 马上发你, 稍后把它传过去. */
const PROMISE_DELIVER = re`${FUTURE}${NO_CLAUSE_BREAK}{0,8}[发传送给丢塞]${anyOf('你 到你 进你 过去 过来')}`

export function claimsFileDelivered(reply: unknown, speaker = 'cloud'): boolean {
  return sentencesOf(reply).some((sentence) => isFileClaim(sentence, speaker))
}

export function stripFileClaims(reply: unknown, speaker = 'cloud'): string {
  return withoutSentences(reply, (sentence) => isFileClaim(sentence, speaker))
}

export function promisesFileAtEnd(reply: unknown, speaker = 'cloud'): boolean {
  const last = sentencesOf(reply).findLast((sentence) => sentence.trim() !== '')
  return last !== undefined && isFilePromise(last, speaker)
}

/** Drops the promises at the end only: an earlier one is usually followed by the work itself. */
export function stripTrailingFilePromises(reply: unknown, speaker = 'cloud'): string {
  const sentences = sentencesOf(reply)
  const lastKept = sentences.findLastIndex((sentence) => sentence.trim() !== '' && !isFilePromise(sentence, speaker))
  const kept = sentences.slice(0, lastKept + 1)
  return kept.join('').trim()
}

function isFileClaim(sentence: string, speaker: string): boolean {
  const text = statementOf(sentence)
  if (!isMadeOrSent(text) || mailGuardOwnsSentence(text)) return false
  if (NOT_DONE.test(text) || FUTURE.test(text)) return false
  if (speaker === USER_MACHINE) return TO_CHAT.test(text) && namesFile(text)
  // A file noun needs a direction: 报表做好了 is also what an agent says that truly made one.
  return FORMAT_WORD.test(text) || (FILE_WORD.test(text) && TO_USER.test(text))
}

function isFilePromise(sentence: string, speaker: string): boolean {
  const text = statementOf(sentence)
  if (!PROMISE_DELIVER.test(text) || mailGuardOwnsSentence(text) || NOT_DONE.test(text)) return false
  if (speaker === USER_MACHINE) return TO_CHAT.test(text) && namesFile(text)
  return TO_CHAT.test(text) || namesFile(text)
}

function isMadeOrSent(text: string): boolean {
  if (MADE_MARKED.test(text) || MADE_EN.test(text)) return true
  // A nominaliser turns what precedes it into a noun (已经发文件这件事), so "already" counts only after the last one.
  return MADE_ALREADY.test(text.split(NOMINALIZER).at(-1) ?? '')
}

function namesFile(text: string): boolean {
  return FORMAT_WORD.test(text) || FILE_WORD.test(text)
}
