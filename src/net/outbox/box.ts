/** The entries and their owner: how an input gets in, and the ways out. Every change is written through. */

import { attempt, mayFail } from '@/util/attempt'
import { hashOf } from '@/util/marks'
import { tokenIdentity } from '@/util/token-identity'
import { backendToken } from '../backend'
import { TAB_ID } from '../tabs'
import type { Confirmation, InputKind, KindHandlers, NewInput, OutboxEntry } from './entry'
import {
  clearShelf,
  isExpired,
  isOverwritten,
  isUpload,
  noteTakenBack,
  ofOtherTabs,
  putOnShelf,
  readShelf,
  takenBack,
} from './shelf'

const MAX_ENTRIES = 200
/** About ten minutes of speech; what is beyond lives only as long as the page. */
const AUDIO_CAP_BYTES = 20 * 1024 * 1024

/** By id, in the order of adding. */
export const entries = new Map<string, OutboxEntry>()
export const kinds: Partial<Record<InputKind, KindHandlers>> = {}

/** The account of the latest connection. */
let owner = ''

type Question = 'send' | 'stuck' | 'waiting' | 'inherited' | 'landed' | 'inDoubt'

/** Has the entry's kind answer or do something. True when it says so. */
export function ask(entry: OutboxEntry, what: Question): boolean {
  return attempt('outbox', () => kinds[entry.kind]?.[what]?.(entry)) === true
}

/** All of it stands here, also what another tab sees to. */
export function load(): void {
  const shelf = readShelf()
  owner ||= shelf.owner
  for (const entry of shelf.entries) if (!entries.has(entry.cmid) && !isUpload(entry)) entries.set(entry.cmid, entry)
  // Nobody would tell when the others have ended.
  if (!navigator.locks) for (const { tab } of shelf.entries) inherit(tab)
}

/** Takes over what a tab that has ended left behind for this person. */
export function inherit(tabId: string): OutboxEntry[] {
  const theirs = ofOtherTabs().filter(({ tab, uid, cmid }) => tab === tabId && uid === person() && !entries.has(cmid))
  for (const entry of theirs) entries.set(entry.cmid, entry)
  const left = [...entries.values()].filter(({ tab }) => tab === tabId)
  for (const entry of left) entry.tab = TAB_ID
  if (left.length > 0) save()
  // Files that were still being uploaded have ended with their page.
  if (left.filter(isUpload).map(remove).length > 0) save()
  return left.filter((entry) => !isUpload(entry))
}

export function save(): void {
  const uid = person()
  const tok = fingerprint()
  // At somebody's own server only a tab that was connected knows who is here.
  putOnShelf(owner, entries, (theirs) => theirs.uid === uid || theirs.tok === tok)
}

/** Another tab has written: who sees to what now, and what they have settled. */
export function follow(): void {
  const stored = new Map(readShelf().entries.map((entry) => [entry.cmid, entry]))
  for (const entry of entries.values()) {
    const written = stored.get(entry.cmid)
    if (written && written.tab !== TAB_ID) {
      const { tab, state, tries, stuck, again } = written
      Object.assign(entry, { tab, state, tries, stuck, again })
    }
    if (!written && entry.tab !== TAB_ID && !isExpired(entry)) confirm(entry, 'hist')
  }
  if (isOverwritten(entries)) save()
}

export function add({ cmid, kind, brain = '', payload = null, quote = null, ts, ...voice }: NewInput): OutboxEntry {
  const entry: OutboxEntry = {
    cmid,
    uid: person(),
    tok: fingerprint(),
    kind,
    brain,
    payload,
    quote,
    // The device's clock may have been set back since the last one.
    ts: ts || Math.max(Date.now(), ...[...entries.values()].map((earlier) => earlier.ts + 1)),
    state: 'unsent',
    tries: 0,
    stuck: false,
    samples: voice.pcm?.length ?? 0,
    tab: TAB_ID,
    ...voice,
  }
  entries.set(cmid, entry)
  storeRecording(entry)
  return entry
}

/** Makes room for one more; what was sent has the better chance of having arrived. True when an entry had to go. */
export function makeRoom(): boolean {
  if (entries.size < MAX_ENTRIES) return false
  const all = [...entries.values()]
  const oldest = all.find(({ state }) => state === 'sent') ?? all[0]
  if (oldest) remove(oldest)
  return true
}

export function remove({ cmid, kind }: OutboxEntry): void {
  entries.delete(cmid)
  if (kind === 'voice') void withRecordings((room) => room.deleteRecording(cmid))
}

export function confirm(entry: OutboxEntry, via: Confirmation): void {
  remove(entry)
  save()
  attempt('outbox', () => kinds[entry.kind]?.delivered?.(entry, via))
}

/** In every tab. */
export function takeBack(names: readonly string[]): void {
  noteTakenBack(names)
  withdraw(new Set(names))
}

/** The user has taken these back. What is no longer held may still stand on the screen. */
export function withdraw(names: ReadonlySet<string>): void {
  if (names.size === 0) return
  for (const entry of entries.values()) if (names.has(entry.cmid)) remove(entry)
  save()
  for (const { withdrawn } of Object.values(kinds)) {
    for (const name of names) attempt('outbox', () => withdrawn?.(name))
  }
}

/** A tab that was asleep has not heard of it. */
export function heedTakenBack(): void {
  const back = takenBack()
  if ([...entries.keys()].some((cmid) => back.has(cmid))) withdraw(back)
}

export function clear(): void {
  entries.clear()
  owner = ''
  clearShelf()
}

/** One person's words never go out under another's name. */
export function isOwners({ uid }: OutboxEntry): boolean {
  return uid !== '' && uid === owner
}

/** A connection has said whose it is. */
export function adoptOwner(uid: string): void {
  const sameOwner = !owner || owner === uid
  owner = uid
  for (const entry of entries.values()) {
    if (!entry.uid && entry.tok && entry.tok === fingerprint()) entry.uid = uid
    if (!sameOwner || entry.uid !== uid) remove(entry)
  }
  save()
}

/** Gives the recordings that a reload left behind their sound and their bubble again. */
export async function restoreRecordings(restore: NonNullable<KindHandlers['restore']>): Promise<void> {
  const bare = [...entries.values()].filter(({ kind, h }) => kind === 'voice' && !h)
  await withRecordings(async (room) => {
    for (const entry of bare) {
      const pcm = await room.getRecording(entry.cmid)
      if (!entries.has(entry.cmid) || entry.h) continue
      if (pcm) Object.assign(entry, { pcm, stored: true, h: attempt('outbox', () => restore(entry, pcm)) })
      // Another tab may still be storing it.
      else if (entry.tab === TAB_ID) remove(entry)
    }
    save()
  })
  for (const entry of bare) entry.unreadable = !entry.pcm
}

/** A database that was out of reach for a moment gets another chance. */
export function storeMissingRecordings(): void {
  for (const entry of entries.values()) if (!entry.stored) storeRecording(entry)
}

function storeRecording(entry: OutboxEntry): void {
  const { cmid, pcm } = entry
  if (!pcm) return
  let bytes = pcm.byteLength
  for (const other of entries.values()) if (other.stored) bytes += other.samples * pcm.BYTES_PER_ELEMENT
  if (bytes > AUDIO_CAP_BYTES) return

  entry.stored = true
  void withRecordings(async (room) => {
    if (entries.has(cmid)) await room.putRecording(cmid, pcm)
    return true
  }).then((stored = false) => {
    entry.stored = stored
  })
}

function withRecordings<Result>(
  use: (room: typeof import('./recordings')) => Promise<Result>,
): Promise<Result | undefined> {
  return mayFail('outbox', () => import('./recordings').then(use))
}

function person(): string {
  return tokenIdentity(backendToken()) || owner
}

function fingerprint(): string {
  const token = backendToken()
  return token && `${hashOf(token)}:${token.length}`
}
