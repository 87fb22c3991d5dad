/** The outbox in storage. All tabs share one document, so a write leaves the lines of the others where they are. */

import { mayFail } from '@/util/attempt'
import { uKey } from '@/util/brain-id'
import { asList, asNumber, asRecord, asText, isRecord } from '@/util/read'
import type { QuoteRef, Up } from '@/wire/types'
import { local, mayWriteLocal } from '../storage'
import { TAB_ID } from '../tabs'
import type { SentFile } from '../upload'
import type { OutboxEntry, StoredEntry } from './entry'

export const OUTBOX_KEY = 'ew_outbox_v1'
/**
 * What the user has taken back, by name, and when. It outlives the entry: another tab may hold one of its own, or write
 * the document anew without having heard.
 */
export const TAKEN_BACK_KEY = 'ew_outbox_back'
const KEEP_MS = 24 * 60 * 60_000
export const RECORDINGS_DB = 'ew_outbox'

export function isExpired({ ts, again = ts }: StoredEntry): boolean {
  return Date.now() - again > KEEP_MS
}

export function takenBack(): Set<string> {
  return new Set(Object.keys(asRecord(local.getJson(TAKEN_BACK_KEY))))
}

export function noteTakenBack(names: readonly string[]): void {
  const now = Date.now()
  const earlier = Object.entries(asRecord(local.getJson(TAKEN_BACK_KEY)))
  const fresh = earlier.filter(([, at]) => now - (asNumber(at) ?? 0) < 2 * KEEP_MS)
  local.setJson(TAKEN_BACK_KEY, Object.fromEntries([...fresh, ...names.map((name) => [name, now])]))
}

/** The tab that sees to it has something in hand that goes first. */
export function isInHand({ tab, brain, ts }: StoredEntry): boolean {
  return ofOtherTabs().some((other) => isUpload(other) && other.tab === tab && other.brain === brain && other.ts <= ts)
}

/** Files that are being uploaded, and what only keeps a place. All tabs see them, and they end with their page. */
export function isUpload({ kind, payload }: StoredEntry): boolean {
  return kind === 'file' && !payload
}

export function ofOtherTabs(): StoredEntry[] {
  return readShelf().entries.filter(({ tab }) => tab !== TAB_ID)
}

/** Of what only other tabs hold, nobody else's entries are kept. */
export function putOnShelf(
  owner: string,
  held: ReadonlyMap<string, OutboxEntry>,
  isSamePersons: (entry: StoredEntry) => boolean,
): void {
  const isOurs = ({ tab }: StoredEntry) => tab === TAB_ID
  const staysTheirs = (entry: StoredEntry) => {
    const here = held.get(entry.cmid)
    return here ? !isOurs(here) : isSamePersons(entry)
  }
  const ours = [...held.values()].filter(isOurs)
  const all = [
    ...ofOtherTabs().filter(staysTheirs),
    ...ours.map(({ sentOn, judged, lackedAfter, pcm, h, stored, unreadable, uploading, ...lasting }) => lasting),
  ]
  if (all.length === 0) local.remove(OUTBOX_KEY)
  else local.setJson(OUTBOX_KEY, { owner, entries: all })
}

/**
 * Two tabs that write at the same moment do not see each other's change: what this one has settled can come back, and
 * what it has added can go.
 */
export function isOverwritten(held: ReadonlyMap<string, OutboxEntry>): boolean {
  const stored = new Set(readShelf().entries.flatMap(({ tab, cmid }) => (tab === TAB_ID ? cmid : [])))
  const ours = [...held.values()].filter((entry) => entry.tab === TAB_ID && isLasting(entry))
  return stored.size !== ours.length || ours.some(({ cmid }) => !stored.has(cmid))
}

export function clearShelf(): void {
  if (!mayWriteLocal()) return
  local.remove(OUTBOX_KEY)
  // Needs none of the database's code, which could not be fetched for a sign-out without a network.
  void mayFail('outbox', () => indexedDB.deleteDatabase(RECORDINGS_DB))
}

export function readShelf(): { owner: string; entries: StoredEntry[] } {
  const { owner, entries } = asRecord(local.getJson(OUTBOX_KEY))
  const back = takenBack()
  const fresh = asList(entries)
    .map(readEntry)
    .filter((entry) => isLasting(entry) && !back.has(entry.cmid))
  return { owner: asText(owner), entries: fresh.sort((a, b) => a.ts - b.ts) }
}

function isLasting(entry: StoredEntry): boolean {
  const { cmid, kind, payload } = entry
  const isWhole = cmid !== '' && (kind !== 'text' || payload !== null)
  return isWhole && (kind === 'voice' || !isExpired(entry))
}

function readEntry(value: unknown): StoredEntry {
  const record = asRecord(value)
  const { cmid, uid, tok, kind, brain, payload, quote, ts, state, tries, stuck, samples, groupId, files, url } = record
  return {
    cmid: asText(cmid),
    uid: asText(uid),
    tok: asText(tok),
    kind: kind === 'voice' || kind === 'file' ? kind : 'text',
    brain: uKey(asText(brain)),
    payload: isTextFrame(payload) || isFileFrame(payload) ? payload : null,
    quote: isQuote(quote) ? quote : null,
    ts: asNumber(ts) ?? 0,
    again: asNumber(record.again),
    state: state === 'sent' || state === 'held' ? state : 'unsent',
    tries: asNumber(tries) ?? 0,
    stuck: Boolean(stuck),
    samples: asNumber(samples) ?? 0,
    groupId: asText(groupId) || undefined,
    files: Array.isArray(files) ? files.map(readFile).filter(({ path }) => path) : undefined,
    url: asText(url) || undefined,
    tab: asText(record.tab),
  }
}

function readFile(value: unknown): SentFile {
  const { path, name, mime, url } = asRecord(value)
  return { path: asText(path), name: asText(name), mime: asText(mime), url: asText(url) }
}

function isTextFrame(value: unknown): value is Up<'text'> {
  return isRecord(value) && value.type === 'text' && typeof value.text === 'string'
}

function isFileFrame(value: unknown): value is Up<'user_file'> {
  return isRecord(value) && value.type === 'user_file'
}

function isQuote(value: unknown): value is QuoteRef {
  return isRecord(value) && typeof value.text === 'string'
}
