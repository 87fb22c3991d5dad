/** Which files a stretch of work edited, and by how many lines. A count that is not whole is no count at all. */

import { recordsIn } from '@/util/read'
import { DIFF_CAPS } from '@/wire/fields/diffs'
import { baseName } from '../wording'
import { type ActivityRow, catOf, changeCount, clip, inputOf, isMainAction, nameOf, rawArg, textOf } from './rows'

/** Lines added and deleted; null where that is not known. */
export interface LineCounts {
  add: number | null
  del: number | null
}

export interface EditedFile extends LineCounts {
  name: string
}

/** What to ask the computer for. `part`: some of the file's edits are missing from it. */
export interface DiffHandle {
  ids: string[]
  part: boolean
}

export interface EditTally {
  files: EditedFile[]
  total: LineCounts | null
  rows: ActivityRow[]
  /** Files, with those whose names Codex keeps to itself. */
  n: number
  /** One for each of `files`. */
  diff: DiffHandle[]
}

export const DIFF_ID_TAIL = DIFF_CAPS.idTail
export const DIFF_IDS = DIFF_CAPS.ids
const FILE_NAME_MAX = 60

export function editsOf(given: readonly ActivityRow[]): EditTally | null {
  const rows = recordsIn(given).filter((row) => isMainAction(row) && catOf(row) === 'edit')
  if (rows.length === 0) return null
  const byFile = new Map<string, { name: string; edits: ActivityRow[] }>()
  let nameless = 0
  for (const row of rows) {
    if (nameOf(row).toLowerCase() === 'file_change') nameless += changeCount(row)
    else {
      const { key, name } = editFileOf(row)
      const file = byFile.get(key) ?? { name, edits: [] }
      byFile.set(key, file)
      file.edits.push(row)
    }
  }
  const files = Array.from(byFile.values(), ({ name, edits }) => ({ name, ...sumOf(countsOfMade(edits)) }))
  const diff = Array.from(byFile.values(), ({ edits }) => handleOf(edits))
  return { files, total: nameless > 0 ? null : known(sumOf(files)), rows, n: files.length + nameless, diff }
}

/** How an edit is named to the computer that keeps it. */
export function diffIdOf(toolUseId: unknown): string {
  return textOf(toolUseId)
    .replace(/[^\w-]/g, '')
    .slice(-DIFF_ID_TAIL)
}

/** A count from the cloud, which may write it in digits. What is none never turns into 0. */
export function countOf(value: unknown): number | null {
  if (typeof value === 'string') return /^\d{1,7}$/.test(value.trim()) ? Number(value) : null
  return typeof value === 'number' && Number.isFinite(value) && value >= 0 ? Math.round(value) : null
}

export function known(counts: LineCounts): LineCounts | null {
  return counts.add === null && counts.del === null ? null : counts
}

function editFileOf(row: ActivityRow): { key: string; name: string } {
  const path = rawArg(row, 'edit')
  const label = textOf(row.label).trim()
  const name = baseName(path || label.split(/\s+/).at(-1) || nameOf(row))
  return { key: path || label || nameOf(row), name: clip(name, FILE_NAME_MAX) }
}

function countsOfMade(edits: ActivityRow[]): LineCounts[] {
  return edits
    .map(inputOf)
    .filter(({ err }) => countOf(err) !== 1)
    .map(({ add, del }) => ({ add: countOf(add), del: countOf(del) }))
}

function sumOf(counts: LineCounts[]): LineCounts {
  const sum = (side: keyof LineCounts) =>
    counts.length > 0 && counts.every((one) => one[side] !== null)
      ? counts.reduce((total, one) => total + (one[side] ?? 0), 0)
      : null
  return { add: sum('add'), del: sum('del') }
}

function handleOf(edits: ActivityRow[]): DiffHandle {
  const ids = [...new Set(edits.map((row) => diffIdOf(row.tuid || row.toolUseId)))].filter(Boolean)
  return { ids: ids.slice(-DIFF_IDS), part: ids.length > DIFF_IDS }
}
