/**
 * How the status of an orchestration step looks: its name, phase, icon and hint. A status that is missing or unknown
 * is reported as such, and never counts as finished. For the desktop app.
 */

import { table } from '@/util/table'
import { type TranslatorOption, textOr } from './wording'

const PHASES = ['run', 'wait', 'done', 'bad', 'unknown'] as const

export type Phase = (typeof PHASES)[number]

export interface StepStatusView {
  key: string
  raw: string
  known: boolean
  phase: Phase
  terminal: boolean
  icon: string
  i18nKey: string
  hintKey: string
  /** The built-in Chinese label and hint. */
  zh: string
  hint: string
  /** What to show. */
  label: string
  hintText: string
}

type Look = [phase: Phase, icon: string, zh: string, hint: string]

/** In the order in which views sort them. The first ten are the states of the cloud's ledger. */
const LOOKS = table<Look>({
  queued: ['wait', '○', '排队中', '还没发出去,在队列里等'],
  offered: ['wait', '◌', '已发单·等人接', '单发出去了,还没有人接'],
  accepted: ['wait', '◑', '已接单', '有人接了,还没有进度回执'],
  dispatched: ['wait', '◇', '已派出', '已派给执行方,还没有进度回执'],
  running: ['run', '▶', '正在跑', '真有进度在做'],
  done: ['done', '✓', '已完成', '终态'],
  failed: ['bad', '✗', '失败', '终态'],
  skipped: ['done', '⤫', '已跳过', '终态'],
  unknown: ['unknown', '⚠', '状态不明', '后端就是这么记的 —— 不替它猜'],
  needhuman: ['bad', '🙋', '要你管', '自动跑不下去了,等你定夺 —— 还没完'],
  verifying: ['run', '⟳', '质检中', '跑完了,正在核它做得对不对 —— 还没完'],
  retrying: ['run', '↻', '打回重做', '质检没过,正在重做 —— 还没完'],
  stuck: ['bad', '⏳', '没有新进度', '很久没有新进度了 —— 还没完'],
})
const NO_STATUS: Look = ['unknown', '⚠', '没有状态值', '这一步在后端没有状态字段']
const UNRECOGNIZED: Look = ['unknown', '⚠', '未知状态', '后端给的状态这版界面还不认识 —— 原文照登']
const TERMINAL = ['done', 'skipped', 'failed']

export const ViewStatus = {
  of,
  isTerminal: (raw: unknown) => of(raw).terminal,
  phaseOf: (raw: unknown) => of(raw).phase,
  /** Only what really moves may glow or move on a screen. */
  glows: (raw: unknown) => of(raw).phase === 'run',
  i18nKeyOf,
  hintKeyOf,
  PHASES: [...PHASES],
  ALL: Object.keys(LOOKS),
  BACKEND_10: Object.keys(LOOKS).slice(0, 10),
}
Object.assign(globalThis, { ViewStatus })

function of(status: unknown, opts?: TranslatorOption): StepStatusView {
  const text = String(status ?? '')
  const key = text.trim() ? text : ''
  const known = key in LOOKS
  const name = known ? key : key ? 'unrecognized' : 'nostatus'
  const [phase, icon, zh, hint] = LOOKS[key] ?? (key ? UNRECOGNIZED : NO_STATUS)
  const [i18nKey, hintKey] = [i18nKeyOf(name), hintKeyOf(name)]
  const words = { zh, hint, label: textOr(opts, i18nKey, zh), hintText: textOr(opts, hintKey, hint) }
  return { key, raw: key, known, phase, terminal: TERMINAL.includes(key), icon, i18nKey, hintKey, ...words }
}

function i18nKeyOf(status: string): string {
  return `orch.st.${status}`
}

function hintKeyOf(status: string): string {
  return `orch.st.hint.${status}`
}
