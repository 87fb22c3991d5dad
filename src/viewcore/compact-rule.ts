/** When compacting a conversation is offered, and why it may have to wait. The desktop app judges by the same rule. */

import { type TranslatorOption, textOr } from './wording'

export interface CompactVerdict {
  show: boolean
  disabled: boolean
  why: keyof typeof REASONS | ''
  note: string
}

interface Context {
  state: string
  used?: number
}

interface Thread {
  /** It is replying to the user. */
  busy?: boolean
  /** Something was said since the last compaction. */
  hasMsgs?: boolean
}

interface Agent {
  online?: boolean
  busy?: boolean
  compacting?: unknown
  /** Its connector reports how a compaction ended. Without that a press would never show an outcome. */
  compactOk?: unknown
}

interface Entry {
  kind?: string
  text?: string
  url?: string
  urls?: readonly string[]
}

const REASONS = {
  offline: ['ring.offline', '电脑离线'],
  compacting: ['acw.compacting', '正在压缩对话…'],
  busy: ['ring.compact_busy', '它正在回复，回完再压缩'],
  bgbusy: ['ring.compact_bgbusy', '它在忙别的事，忙完再压缩'],
} as const

const MEDIA_KINDS = ['image', 'video', 'file']
/** Anything but what a broken stream leaves behind: blanks, replacement marks and lone surrogates. */
const A_REAL_SIGN = /[^\s\ufffd\p{Surrogate}]/u

function worth({ state, used = 0 }: Context, hasMsgs = false): boolean {
  return state === 'ok' ? used > 0 : state !== 'na' && hasMsgs
}

function why(thread: Thread = {}, agent: Agent = {}, T?: TranslatorOption): Pick<CompactVerdict, 'why' | 'note'> {
  const reason = reasonToWait(thread, agent)
  if (!reason) return { why: '', note: '' }
  const [key, builtIn] = REASONS[reason]
  return { why: reason, note: textOr(T, key, builtIn) }
}

function of(context: Context, thread: Thread = {}, agent: Agent = {}, T?: TranslatorOption): CompactVerdict {
  const wait = why(thread, agent, T)
  return { show: Boolean(agent.compactOk) && worth(context, thread.hasMsgs), disabled: wait.why !== '', ...wait }
}

/** Whether anything was said since the last compaction that succeeded. */
function talkedSince<One extends Entry>(entries: readonly One[], liveText = '', belongs?: (entry: One) => boolean) {
  const last = entries.findLast(
    (entry) => entry && belongs?.(entry) !== false && (entry.kind === 'compact' || isTalk(entry)),
  )
  return last ? last.kind !== 'compact' : liveText !== ''
}

function reasonToWait(thread: Thread, agent: Agent): CompactVerdict['why'] {
  if (agent.online === false) return 'offline'
  if (agent.compacting) return 'compacting'
  if (thread.busy) return 'busy'
  return agent.busy ? 'bgbusy' : ''
}

function isTalk({ kind = '', text = '', url, urls }: Entry): boolean {
  return kind !== 'compact_fail' && (A_REAL_SIGN.test(text) || !!url || !!urls?.length || MEDIA_KINDS.includes(kind))
}

export const ViewCompact = { worth, why, of, talkedSince }

Object.assign(globalThis, { ViewCompact })
