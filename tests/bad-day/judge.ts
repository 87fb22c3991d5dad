/** Compares the keys pressed, the service's store and what the pages show. It sees lists, and nothing of the app. */

import type { Entry } from '../../cloud/store'
import type { Decision, Finding, TypedLine } from './diary'
import type { Bubble, Reading } from './reading'
import { isPieceOverItself, PIECE_MS } from './sounds'

export type Stored = Pick<Entry, 'brain' | 'r' | 'text' | 'edited' | 'recalled' | 'rid' | 'delivered' | 'name'>

/** Stands between the words of two voices that were heard in one recording. */
export const MIXED_WITH = ' mixed with '
/** Lengths are heard in tens of milliseconds, and a piece that was cut is heard as two. */
const ROUNDING_MS = 20

/** The last word: every line stands in the store once, with its edit, and each page's lines in their order. */
export function judgeStore(lines: TypedLine[], store: Stored[]): Finding[] {
  const findings: Finding[] = []
  const places = new Map(lines.map((line) => [line, store.findIndex((entry) => isCopyOf(line, entry))]))
  const latest = new Map<string, TypedLine>()

  for (const [line, place] of places) {
    const { text, thread, page, atMs, edit, marked, spoken, file, withdrawn } = line
    const find = (kind: Finding['kind'], what: string) => findings.push({ kind, says: `"${text}" ${what}`, atMs })
    if (withdrawn === 'in time' && place >= 0) find('came back', `was taken back, and is in the store's ${thread}`)
    if (withdrawn && place < 0) continue
    if (place < 0) find('lost', `from ${page} is not in the store's ${thread}`)
    else if (edit && store[place]?.edited?.text !== edit) find('lost', 'lost its edit')
    else if (store[place]?.name !== file) find('lost', 'lost its file')
    if (place < 0 || marked || spoken === 'in a call') continue
    const before = latest.get(`${page} ${thread}`)
    if (before && place < (places.get(before) ?? 0)) find('out of order', `overtook "${before.text}" in the store`)
    latest.set(`${page} ${thread}`, line)
  }

  const worded = store.filter(({ text }) => text)
  const strangers = worded.filter((entry) => entry.r === 'me' && !lines.some((line) => isCopyOf(line, entry)))
  return [
    ...findings,
    ...repeatsIn(worded.map(({ text = '' }) => text)).map((text) => about(lines, text, 'doubled', 'in the store')),
    ...strangers.map(({ text = '', brain }) =>
      about(lines, text, text.includes(MIXED_WITH) ? 'mixed' : 'wrong', `in the store's ${brain} was not said there`),
    ),
  ]
}

/** A page reads like the store. Beyond that it may show only what has the resend mark, and must show its own such. */
export function judgePage({ page, threads, marks }: Reading, lines: TypedLine[], store: Stored[]): Finding[] {
  const findings: Finding[] = marks.map((mark) => ({ kind: 'stuck', says: `${page}: ${mark}` }))
  const find = (kind: Finding['kind'], text: string, what: string) =>
    findings.push(about(lines, text, kind, `${what} (${page})`))

  for (const [thread, all] of Object.entries(threads)) {
    const bubbles = all.filter((bubble) => !isRedVoice(bubble))
    const unsent = notIn(store, lines).filter((line) => line.spoken && line.thread === thread)
    if (all.length - bubbles.length > unsent.length) find('stuck', 'a voice message', 'is red, and the store has it')
    const entries = store.filter(({ brain, text }) => brain === thread && text)
    const stored = entries.map(({ text = '', edited }) => edited?.text ?? text)
    const shown = bubbles.map(({ text }) => text)

    for (const text of stored) if (!shown.includes(text)) find('lost', text, 'is not shown')
    for (const text of repeatsIn(shown)) find('doubled', text, 'is shown twice')
    for (const { text, red, recalled } of bubbles) {
      const entry = entries[stored.indexOf(text)]
      const isWithdrawn = lines.some((line) => line.withdrawn && line.thread === thread && line.text === text)
      if (!entry && isWithdrawn) find('came back', text, 'was taken back, and is shown')
      else if (!entry && !red) find('wrong', text, 'is shown without a mark, and the store lacks it')
      if (entry && red) find('stuck', text, 'has the resend mark, and the store has it')
      if (entry && recalled !== Boolean(entry.recalled)) find('wrong', text, 'and the store differ on its recall')
    }

    const common = [...new Set(shown)].filter((text) => stored.includes(text))
    const misplaced = [...new Set(stored)]
      .filter((text) => shown.includes(text))
      .find((text, at) => text !== common[at])
    if (misplaced) find('out of order', misplaced, 'is not where the store has it')
  }
  return findings
}

/** Before any cold start helps: what a page was given has arrived, or stands on that page with its resend mark. */
export function judgeUnsent(who: string, { threads }: Reading, lines: TypedLine[], store: Stored[]): Finding[] {
  const marks = new Set(Object.values(threads).flat())
  /** Each mark vouches for one line. */
  function takeMark({ thread, text, spoken }: TypedLine): boolean {
    const mark = threads[thread]?.find((one) => marks.has(one) && one.red && one.text === (spoken ? '' : text))
    return mark !== undefined && marks.delete(mark)
  }
  return notIn(store, lines)
    .filter((line) => line.page === who && !takeMark(line))
    .map(({ text, atMs }) => ({ kind: 'lost', says: `"${text}" is neither in the store nor marked on ${who}`, atMs }))
}

/** `onTheirWay`: acknowledgements that were sent, which counts while the service may still have lost them. */
export function judgeAcknowledgements(page: string, store: Stored[], onTheirWay = new Set<unknown>()): Finding[] {
  return store
    .filter(({ r, text, rid, delivered }) => r === 'cc' && text && !delivered && !onTheirWay.has(rid))
    .map(({ text }) => ({ kind: 'unacknowledged', says: `"${text}" is not acknowledged (${page})` }))
}

/** Every piece of every reply has a level of its own, so no level sounds for longer than one piece. */
export function judgeSound(who: string, heard: [level: number, ms: number][]): Finding[] {
  const totals = new Map<number, number>()
  for (const [level, ms] of heard) totals.set(level, (totals.get(level) ?? 0) + ms)
  return [...totals]
    .filter(([level, ms]) => ms > (isPieceOverItself(level) ? PIECE_MS / 2 : PIECE_MS + ROUNDING_MS))
    .map(([level, ms]) => ({ kind: 'played twice', says: `${who} played level ${level} for ${ms} ms` }))
}

/** Each answer takes a tap of its own: on that device, on that question, on that key. */
export function judgeDecisions(decisions: Decision[], taps: Decision[]): Finding[] {
  const wordsOf = ({ device, question, allow }: Decision) => `${device} said ${allow ? 'yes' : 'no'} to "${question}"`
  const unused = taps.map(wordsOf)
  return decisions
    .map(wordsOf)
    .filter((words) => !unused.includes(words) || !unused.splice(unused.indexOf(words), 1))
    .map((says) => ({ kind: 'answered untapped', says }))
}

/** While nobody holds the key and no call runs. */
export function judgeMicrophone(when: string, openStreams: number, atMs?: number): Finding[] {
  return openStreams > 0 ? [{ kind: 'microphone open', says: `${when}: ${openStreams} open`, atMs }] : []
}

/** Those that were taken back are missed by nobody. */
export function notIn(store: Stored[], lines: TypedLine[]): TypedLine[] {
  return lines.filter((line) => !line.withdrawn && !store.some((entry) => isCopyOf(line, entry)))
}

export function isCopyOf(line: TypedLine, { r, brain, text }: Stored): boolean {
  return r === 'me' && brain === line.thread && text === line.text
}

/** A voice message has no words until it has arrived. */
export function isRedVoice({ red, text }: Bubble): boolean {
  return red && text === ''
}

function repeatsIn(texts: string[]): string[] {
  return [...new Set(texts.filter((text, at) => texts.indexOf(text) !== at))]
}

/** A reply carries the number of its line, and so leads to the same moment. */
function about(lines: TypedLine[], text: string, kind: Finding['kind'], what: string): Finding {
  const number = /line \d+/.exec(text)?.[0]
  const line = number ? lines.find((one) => `${one.text} `.startsWith(`${number} `)) : undefined
  return { kind, says: `"${text}" ${what}`, atMs: line?.atMs }
}
