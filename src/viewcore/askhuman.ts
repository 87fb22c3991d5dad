/**
 * How an agent's question is shown and answered, on every screen alike. This is where a person lifts a limit on an
 * agent, so: the sentence that explains the choices is ours and never the question's; the default is the refusal; and
 * the question is shown as it came, less the characters that could disguise it.
 */

import { FRAME } from '@/wire/frames'
import { cutAt, INVISIBLE, type TranslatorOption, textOr } from './wording'

/** "handoff": the person has to do something on the computer. Else the agent wants to go beyond its tier. */
export type AskKind = 'handoff' | ''

export interface Ask {
  reqId?: unknown
  question?: unknown
  kind?: unknown
}

const LINE_MAX = 240
const LINES_MAX = 4

const HANDOFF = 'handoff'
/** As long as the connector waits. */
const HANDOFF_TTL_MS = 600_000

const RISK_KEY = 'askhuman.risk'
const RISK_NOTICE =
  '点【允许】= 这一次真的让它动你的电脑(装东西 / 改文件 / 联网)。拿不准就点【不行】,它会带着「这步没做成」继续往下跑。'
const HANDOFF_NOTICE = '点【我弄好了】= 告诉它你已经在那台电脑上弄好了,它会接着往下做。不想弄就点【不弄了】,它会收手。'

const TIER_CHOICES = [choice('deny', false, '不行'), choice('allow', true, '允许')]
const HANDOFF_CHOICES = [choice('handoffSkip', false, '不弄了'), choice('handoffDone', true, '我弄好了')]

export const ViewAskHuman = {
  RISK_KEY,
  RISK_NOTICE,
  CHOICES: TIER_CHOICES.map((one) => ({ ...one })),
  riskNotice: (opts?: TranslatorOption) => noticeFor('', opts),
  choices: (opts?: TranslatorOption) => choicesFor('', opts),
  parse,
  usable,
  decisionFrame,
  HANDOFF,
  HANDOFF_TTL_MS,
  HANDOFF_NOTICE,
  kindOf,
  noticeFor,
  choicesFor,
  tagFor,
  ttlFor,
}
Object.assign(globalThis, { ViewAskHuman })

/** Whether `parse` drops words. Its own `truncated` also counts blank lines. */
export function losesLines(question: unknown): boolean {
  return partsOf(question).filter(Boolean).length > LINES_MAX
}

function parse(question: unknown): { lines: string[]; truncated: boolean; empty: boolean } {
  const parts = partsOf(question)
  const lines = parts
    .filter(Boolean)
    .slice(0, LINES_MAX)
    .map((line) => cutAt(line, LINE_MAX))
  return { lines, truncated: lines.length === LINES_MAX && parts.length > LINES_MAX, empty: lines.length === 0 }
}

/** What cannot be answered, or has nothing to show, is never shown. */
function usable(ask: Ask | null | undefined): boolean {
  return String(ask?.reqId ?? '') !== '' && !parse(ask?.question).empty
}

/** Only the boolean true allows. */
function decisionFrame(reqId: unknown, allow: unknown) {
  return { type: FRAME.ULTRA_HUMAN_DECISION, reqId: String(reqId ?? ''), allow: allow === true }
}

function kindOf(ask: Ask | null | undefined): AskKind {
  return ask?.kind === HANDOFF ? HANDOFF : ''
}

function noticeFor(kind: AskKind, opts?: TranslatorOption): string {
  return kind === HANDOFF ? textOr(opts, 'askhuman.handoffRisk', HANDOFF_NOTICE) : textOr(opts, RISK_KEY, RISK_NOTICE)
}

function choicesFor(kind: AskKind, opts?: TranslatorOption) {
  const choices = kind === HANDOFF ? HANDOFF_CHOICES : TIER_CHOICES
  return choices.map((one) => ({ ...one, label: textOr(opts, one.i18nKey, one.zh) }))
}

function tagFor(kind: AskKind, opts: TranslatorOption, fallbackKey: string, fallbackZh: string): string {
  return kind === HANDOFF ? textOr(opts, 'askhuman.handoffTag', '要你动手') : textOr(opts, fallbackKey, fallbackZh)
}

/** 0: the screen decides. */
function ttlFor(kind: AskKind): number {
  return kind === HANDOFF ? HANDOFF_TTL_MS : 0
}

function partsOf(question: unknown): string[] {
  return String(question ?? '')
    .split('\n')
    .map((part) => part.replaceAll('\t', ' ').replace(INVISIBLE, '').replace(/ +/g, ' ').trim())
}

function choice(key: string, allow: boolean, zh: string) {
  return { key, allow, zh, primary: !allow, i18nKey: `askhuman.${key}` }
}
