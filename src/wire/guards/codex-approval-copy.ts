/**
 * The one line that asks the user to approve a Codex operation above its tier, and its translation. The facts in it
 * are what the user approves, so they are never shortened: a line that does not fit is not asked, which denies.
 */

import { frozen } from '../frozen'

export type CodexApprovalKey = keyof typeof CODEX_APPROVAL_EN
type Translate = (key: CodexApprovalKey) => unknown

export const CODEX_APPROVAL_EN = frozen({
  'codexAsk.command': 'Run this command once; save no rule.',
  'codexAsk.destination': 'Connect here now (shared by parallel requests to this destination); save no rule.',
  'codexAsk.files': 'Apply these full changes once; no session directory grant.',
  'codexAsk.turnNetwork': 'Allow network for the rest of this turn, not one operation; not next turn.',
  'codexAsk.why': 'Above current tier; approval needed.',
  'codexAsk.no': 'No: decline.',
  'codexAsk.noNetwork': 'No: keep network unchanged.',
})

/** For each kind, what approving grants and what declining means. */
const KINDS = [
  { kind: 'command', grant: 'codexAsk.command', decline: 'codexAsk.no' },
  { kind: 'destination', grant: 'codexAsk.destination', decline: 'codexAsk.no' },
  { kind: 'files', grant: 'codexAsk.files', decline: 'codexAsk.no' },
  { kind: 'turnNetwork', grant: 'codexAsk.turnNetwork', decline: 'codexAsk.noNetwork' },
] as const

/** The longest line that the question bar shows uncut. */
const LINE_MAX_CHARS = 240

/** Grant, facts, why and decline on one line; null when it cannot be asked whole. */
export function codexApprovalQuestion(kind: string, facts: unknown, translate: Translate = english): string | null {
  const keys = KINDS.find((entry) => entry.kind === kind)
  if (!keys) return null
  try {
    // Without a space of their own, the facts cannot pose as one of the sentences.
    const json: string | undefined = JSON.stringify(facts)?.replaceAll(' ', '\\u0020')
    const parts = [translate(keys.grant), json, translate('codexAsk.why'), translate(keys.decline)]
    if (!parts.every(isOneLine)) return null
    const line = parts.join(' ')
    return line.length <= LINE_MAX_CHARS ? line : null
  } catch {
    // Cyclic facts, or a translator that failed.
    return null
  }
}

/** An English approval line in the user's language. Any other question passes unchanged; null denies the request. */
export function localizeCodexApprovalQuestion(raw: unknown, translate?: Translate): string | null {
  if (typeof raw !== 'string') return null
  const keys = KINDS.find(({ grant }) => raw.startsWith(`${english(grant)} `))
  if (!keys) return raw
  const head = `${english(keys.grant)} `
  const tail = ` ${english('codexAsk.why')} ${english(keys.decline)}`
  const facts = parseFacts(raw.slice(head.length, -tail.length))
  // Only a line that this module would have written itself, to the character, is interpreted.
  if (codexApprovalQuestion(keys.kind, facts) !== raw) return null
  return codexApprovalQuestion(keys.kind, facts, translate)
}

function english(key: CodexApprovalKey): string {
  return CODEX_APPROVAL_EN[key]
}

function isOneLine(part: unknown): boolean {
  return typeof part === 'string' && /^[^\r\n\t]+$/.test(part)
}

function parseFacts(json: string): unknown {
  try {
    return JSON.parse(json)
  } catch {
    return undefined
  }
}
