/** A computer's answer about what an agent changed in a file: as numbered rows to read, and as a patch to copy. */

import { asList, asRecord } from '@/util/read'
import { table } from '@/util/table'
import { numberOf, textOf } from './rows'
import { say, type TextKey } from './texts'

export interface DiffRow {
  k: 'hunk' | 'ctx' | 'add' | 'del' | 'meta'
  /** The line's number in the old file and in the new; 0 where it has none. */
  o: number
  n: number
  t: string
}

/** One edit. Every text may be empty. */
export interface DiffBlock {
  head: string
  path: string
  /** Stands in the place of the rows. */
  say: string
  cut: string
  rows: DiffRow[]
  /** How many rows are folded away. */
  more: number
}

export interface DiffSheet {
  note: string
  blocks: DiffBlock[]
  part: string
}

type Fields = Record<string, unknown>

export const DIFF_FOLD_AT = 400
export const DIFF_FOLD_SHOW = 200

const REFUSALS = table<TextKey>({
  offline: 'acw.diff.offline',
  unsupported: 'acw.diff.old',
  rate_limited: 'acw.diff.busy',
})

/** `part`: the file has more edits than were asked for. `unfolded`: by position, the blocks to show whole. */
export function diffView(answer: unknown, part = false, unfolded?: Readonly<Record<number, boolean>>): DiffSheet {
  const trouble = diffStatusSay(answer ? asRecord(answer) : { status: 'timeout' })
  if (trouble) return { note: trouble, blocks: [], part: '' }

  const blocks = itemsOf(answer).map((item, at, { length }) =>
    diffBlock(item, length > 1 ? say('acw.diff.nth', { n: at + 1 }) : '', unfolded?.[at] === true),
  )
  const first = blocks[0]?.say ?? say('acw.diff.fail')
  const note = blocks.every((block) => block.say === first) ? first : ''
  return { note, blocks: note ? [] : blocks, part: part ? say('acw.diff.part') : '' }
}

/** A unified diff, as other tools read it; empty when there is nothing to copy. */
export function diffText(answer: unknown, name = ''): string {
  if (asRecord(answer).status !== 'ok') return ''
  return itemsOf(answer)
    .filter(hasPatch)
    .flatMap((item) => {
      const path = textOf(item.path) || name
      const hunks = hunksOf(item).flatMap((hunk) => [headerOf(hunk, '-'), ...asList(hunk.lines).map(textOf)])
      return `--- a/${path}\n+++ b/${path}\n${hunks.join('\n')}\n`
    })
    .join('')
}

/** Whether `diffText` has anything to give, without building it. */
export function hasDiffText(answer: unknown): boolean {
  return asRecord(answer).status === 'ok' && itemsOf(answer).some(hasPatch)
}

function diffStatusSay({ status, reason }: Fields): string {
  if (status === 'timeout' || status === 'unsent') return say(`acw.diff.${status}`)
  return status === 'rejected' ? say(REFUSALS[textOf(reason)] ?? 'acw.diff.fail') : ''
}

function diffItemSay(item: Fields): string {
  if (item.st === 'gone') return say('acw.diff.gone')
  if (item.st === 'none') return say(item.why === 'err' ? 'acw.diff.err' : 'acw.diff.none')
  return hunksOf(item).length > 0 ? '' : say('acw.diff.same')
}

/** Its rows are made when they are first asked for: a reader sees one block of twenty. */
function diffBlock(item: Fields, head: string, whole: boolean): DiffBlock {
  const sentence = diffItemSay(item)
  const hunks = sentence ? [] : hunksOf(item)
  const count = hunks.reduce((sum, { lines }) => sum + 1 + asList(lines).length, 0)
  const shown = whole || count <= DIFF_FOLD_AT ? count : DIFF_FOLD_SHOW
  const rows: DiffRow[] = []
  const cut = item.st === 'ok' && item.cut === 1 ? say('acw.diff.cut') : ''
  return {
    head,
    path: textOf(item.path),
    say: sentence,
    cut,
    get rows() {
      if (rows.length === 0) for (const row of diffRowsOf(hunks)) if (rows.push(row) === shown) break
      return rows
    },
    more: count - shown,
  }
}

/** One by one, so that what is folded away costs nothing. */
function* diffRowsOf(hunks: Fields[]): Generator<DiffRow> {
  for (const hunk of hunks) {
    yield { k: 'hunk', o: 0, n: 0, t: headerOf(hunk, '−') }
    let o = whole(hunk.os)
    let n = whole(hunk.ns)
    for (const given of asList(hunk.lines)) {
      const line = textOf(given)
      const t = line.slice(1)
      if (line[0] === '+') yield { k: 'add', o: 0, n: n++, t }
      else if (line[0] === '-') yield { k: 'del', o: o++, n: 0, t }
      else if (line[0] === '\\') yield { k: 'meta', o: 0, n: 0, t: t.trim() }
      else yield { k: 'ctx', o: o++, n: n++, t }
    }
  }
}

function headerOf({ os, ol, ns, nl }: Fields, minus: string): string {
  return `@@ ${minus}${whole(os)},${whole(ol)} +${whole(ns)},${whole(nl)} @@`
}

function hasPatch(item: Fields): boolean {
  return item.st === 'ok' && hunksOf(item).length > 0
}

/** An item that is missing was not found; "nothing changed" would be a claim. */
function itemsOf(answer: unknown): Fields[] {
  return asList(asRecord(answer).items).map((item) => (item ? asRecord(item) : { st: 'gone' }))
}

function hunksOf(item: Fields): Fields[] {
  return asList(item.hunks).map(asRecord)
}

function whole(value: unknown): number {
  return Math.floor(numberOf(value))
}
