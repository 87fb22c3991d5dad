/** The agents' small text files, and what each edit really changed in them. */

import { asList, asText } from '@/util/read'
import { diffIdOf } from '@/viewcore/activity-humanize/edits'
import { diffResult } from '@/wire/builders'
import type { DiffHunk, DiffItem } from '@/wire/types'
import type { Fields } from '../service'
import type { Line } from '../socket/line'
import { type Account, agentsOf } from '../store'
import type { Tool, Turn } from '../turns/turn'

const CONTEXT_LINES = 3

/** The step that turns the file `path` into `change` of its text. A file that was never edited reads `fresh`. */
export function rewrite({ account, agent }: Turn, path: string, change: (text: string) => string, fresh = ''): Tool {
  const key = `${agent?.cwd}/${path}`
  const before = account.work.texts.get(key) ?? fresh
  const after = change(before)
  account.work.texts.set(key, after)
  const hunks = hunksBetween(before, after)
  const count = (mark: string) => hunks.flatMap(({ lines }) => lines).filter((line) => line[0] === mark).length
  return { name: 'Edit', label: `Editing ${path}`, input: { path, add: count('+'), del: count('-') }, hunks }
}

/** Keeps an edit for whoever asks later. Without `hunks` the engine gave no comparison. */
export function keepEdit({ work }: Account, toolUseId: string, { input: { path }, hunks }: Tool): void {
  const id = diffIdOf(toolUseId)
  work.edits.set(id, hunks ? { id, st: 'ok', path, hunks } : { id, st: 'none', why: 'agent' })
}

export function fetchDiff({ account, send }: Line, frame: Fields): void {
  const asked = { agentId: asText(frame.agentId), reqId: asText(frame.reqId) }
  const online = agentsOf(account).find(({ agentId }) => agentId === asked.agentId)?.online
  const items = asList(frame.ids)
    .map(asText)
    .map((id): DiffItem => account.work.edits.get(id) ?? { id, st: 'gone' })
  send(diffResult(online ? { ...asked, status: 'ok', items } : { ...asked, status: 'rejected', reason: 'offline' }))
}

export function hunksBetween(before: string, after: string): DiffHunk[] {
  const marked = markLines(linesOf(before), linesOf(after))
  const hunks: DiffHunk[] = []
  let hunk: DiffHunk | undefined
  let [os, ns] = [1, 1]
  for (const [at, line] of marked.entries()) {
    const near = marked.slice(Math.max(0, at - CONTEXT_LINES), at + CONTEXT_LINES + 1)
    const [inOld, inNew] = [Number(line[0] !== '+'), Number(line[0] !== '-')]
    if (near.every((one) => one[0] === ' ')) hunk = undefined
    else {
      hunk ??= { os, ol: 0, ns, nl: 0, lines: [] }
      if (hunk.lines.push(line) === 1) hunks.push(hunk)
      hunk.ol += inOld
      hunk.nl += inNew
    }
    os += inOld
    ns += inNew
  }
  // A side without lines names the line before the place.
  return hunks.map((one) => ({ ...one, os: one.os - Number(!one.ol), ns: one.ns - Number(!one.nl) }))
}

/** Every line of both, marked " ", "-" or "+", with as many unchanged as there can be. */
function markLines(old: string[], fresh: string[]): string[] {
  const width = fresh.length + 1
  const shared = new Uint32Array((old.length + 1) * width)
  const from = (o: number, n: number) => shared[o * width + n] ?? 0
  for (let o = old.length - 1; o >= 0; o--) {
    for (let n = fresh.length - 1; n >= 0; n--) {
      shared[o * width + n] = old[o] === fresh[n] ? from(o + 1, n + 1) + 1 : Math.max(from(o + 1, n), from(o, n + 1))
    }
  }
  const marked: string[] = []
  for (let [o, n] = [0, 0]; o < old.length || n < fresh.length; ) {
    if (old[o] === fresh[n]) {
      marked.push(` ${old[o++]}`)
      n++
    } else if (o < old.length && from(o + 1, n) >= from(o, n + 1)) marked.push(`-${old[o++]}`)
    else marked.push(`+${fresh[n++]}`)
  }
  return marked
}

function linesOf(text: string): string[] {
  return text ? text.replace(/\n$/, '').split('\n') : []
}
