/** A thread's stored history on request: pages of it, a search through it, and deleting one entry. */

import { seenFrom } from '../files'
import { deleteEntry } from '../history'
import type { Fields } from '../service'
import { type Account, type Entry, entriesOf, epochOf, threadNamed } from '../store'
import { type Answer, type Call, type Endpoints, fail, ok, signedIn } from './exchange'

const PAGE_USUAL = 50
const PAGE_MAX = 200
/** Characters on either side of a hit. */
const SNIPPET_MARGIN = 40

/** Each is the `seq` of an entry, though only the service knows that. */
const POSITIONS = ['floor', 'cursor', 'around', 'after', 'beforeSeq']

export const historyEndpoints: Endpoints = {
  'GET /me/history': reading(page),
  'GET /me/history/search': reading(search),
  'POST /me/history/delete': signedIn(remove),
}

interface Reading {
  /** The whole thread, oldest first. */
  entries: Entry[]
  resetEpoch: number
  limit: number
  query: URLSearchParams
}

function reading(read: (reading: Reading) => Fields) {
  return signedIn((account, { query, origin }) => {
    if (POSITIONS.some((key) => !/^\d+$/.test(query.get(key) ?? '0'))) return fail(400, 'bad_cursor')
    const thread = threadNamed(query.get('brain'))
    const asked = Math.trunc(Number(query.get('limit')))
    const limit = asked > 0 ? Math.min(asked, PAGE_MAX) : PAGE_USUAL
    const resetEpoch = epochOf(account, thread)
    const entries = entriesOf(account, thread).map((entry) => seenFrom(origin, entry))
    return ok({ result: read({ entries, resetEpoch, limit, query }) })
  })
}

function page(reading: Reading): Fields {
  const { entries, query, limit } = reading
  const countUpTo = (key: string) => entries.filter(({ seq }) => seq <= Number(query.get(key))).length
  if (query.has('after')) return pageFrom(reading, countUpTo('after'))
  if (query.has('around')) return pageFrom(reading, Math.max(0, countUpTo('around') - Math.ceil(limit / 2)))
  return olderPage(reading)
}

function pageFrom({ entries: all, resetEpoch, limit }: Reading, start: number): Fields {
  const entries = all.slice(start, start + limit)
  const hasNewer = start + limit < all.length
  return { entries, resetEpoch, hasNewer, newerCursor: hasNewer ? String(entries.at(-1)?.seq) : null }
}

function olderPage({ entries: all, resetEpoch, limit, query }: Reading): Fields {
  const older = below(all, query.get('cursor') ?? query.get('floor'))
  const entries = older.slice(-limit)
  const hasMore = older.length > limit
  return { entries, resetEpoch, hasMore, olderCursor: hasMore ? String(entries[0]?.seq) : null }
}

function search({ entries, limit, query }: Reading): Fields {
  const words = query.get('q')?.trim()
  // Not `toLowerCase`, which changes the length of some texts and would move the mark.
  const pattern = words ? new RegExp(words.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&'), 'iu') : undefined
  const hits = pattern ? below(entries, query.get('beforeSeq')).flatMap((entry) => hitIn(entry, pattern) ?? []) : []
  return { hits: hits.reverse().slice(0, limit), hasMore: hits.length > limit }
}

/** A file without a word to it is found by its name. */
function hitIn({ brain, seq, ts, r, text = '', name = '', edited }: Entry, pattern: RegExp): Fields | undefined {
  const words = wordsOf(edited?.text ?? text)
  const shown = pattern.test(words) ? words : name
  const match = pattern.exec(shown)
  if (!match) return
  const [found] = match
  const lead = [...shown.slice(0, match.index)].slice(-SNIPPET_MARGIN).join('')
  const tail = [...shown.slice(match.index + found.length)].slice(0, SNIPPET_MARGIN).join('')
  return { brain, seq, ts, r, snippet: lead + found + tail, at: lead.length, len: found.length }
}

/** As the app shows them, without the marks of their Markdown. */
function wordsOf(text: string): string {
  return text
    .replace(/^\|[-:| ]+\|$/gm, '')
    .replace(/^(?:#{1,3}|[-*]|\d+\.) |^```.*$|\*\*|`/gm, '')
    .replace(/ *\| */g, ' ')
}

function remove(account: Account, { body }: Call): Answer {
  const entry = entriesOf(account, threadNamed(body.brain)).find(({ seq, ts }) => seq === body.seq && ts === body.ts)
  if (!entry) return fail(404, 'not_found')
  deleteEntry(account, entry)
  return ok({ result: {} })
}

function below(entries: Entry[], position: string | null): Entry[] {
  return position === null ? entries : entries.filter(({ seq }) => seq < Number(position))
}
