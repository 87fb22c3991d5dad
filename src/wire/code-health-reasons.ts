/** Why the code check of a turn has no result: stable codes, the numbers they carry, and their English sentences. */

import { frozen } from './frozen'

export type CodeHealthReason = keyof typeof CODE_HEALTH_REASONS

/** Shown when the catalogue has nothing under "acw.check.reason." and the code. */
export const CODE_HEALTH_REASONS = frozen({
  codex_plain_reply: 'Plain text reply; code health not run',
  codex_incomplete_paths: 'Incomplete file-change paths; code health not run',
  codex_missing_paths: 'No identifiable changed-file paths',
  codex_no_operations: 'No file changes or commands observed; code health not run',
  codex_check_unavailable: 'Code health unavailable',
  failsafe: 'The code checker hit an internal error',
  plain_reply: 'Text-only reply with no tools; nothing to check',
  no_workdir: 'No working folder to check',
  workdir_unreadable: "The working folder can't be read",
  timeout: "Didn't finish within the {ms} ms check budget; no partial result",
  no_code_files: 'No recognizable code files',
  no_touched_code_files: 'This change touched no recognizable code files',
  too_many_files: 'Too many code files (over {max}); skipped rather than check half',
  unreadable_files: 'The candidate files were all binary or unreadable',
})

/** The only numbers that a code may carry. */
export const CODE_HEALTH_REASON_ARGS: Readonly<Partial<Record<CodeHealthReason, readonly string[]>>> = frozen({
  timeout: frozen(['ms']),
  too_many_files: frozen(['max']),
})

const DECIMAL = /^\s*\d+(\.\d+)?\s*$/

export function codeHealthReasonCode(code: unknown): CodeHealthReason | undefined {
  return isReason(code) ? code : undefined
}

/** The usable numbers of `raw` for `code`, rounded; nothing when there is none. */
export function codeHealthReasonArgs(code: unknown, raw: unknown): Record<string, number> | undefined {
  if (!isReason(code) || typeof raw !== 'object' || raw === null || Array.isArray(raw)) return undefined
  const kept = (CODE_HEALTH_REASON_ARGS[code] ?? []).flatMap((name) => {
    const value = numberOf(Reflect.get(raw, name))
    return Number.isFinite(value) && value >= 0 ? [[name, Math.round(value)] as const] : []
  })
  return kept.length > 0 ? Object.fromEntries(kept) : undefined
}

/** Empty for an unknown code. A placeholder without its number stays; the reader then shows the sender's own text. */
export function codeHealthReasonEnglish(code: unknown, args?: unknown): string {
  if (!isReason(code)) return ''
  const numbers = codeHealthReasonArgs(code, args)
  return CODE_HEALTH_REASONS[code].replace(
    /\{(\w+)\}/g,
    (placeholder, name: string) => `${numbers?.[name] ?? placeholder}`,
  )
}

function isReason(code: unknown): code is CodeHealthReason {
  return typeof code === 'string' && Object.hasOwn(CODE_HEALTH_REASONS, code)
}

/** Stricter than `Number`, which would turn null or an empty text into "0 ms". */
function numberOf(value: unknown): number {
  if (typeof value === 'number') return value
  return typeof value === 'string' && DECIMAL.test(value) ? Number(value) : Number.NaN
}
