/**
 * Folds a batch of the server's entries into the local list, so that each of them stands there exactly once.
 *
 * A live copy has no number and only the device's time, so a content key gathers the candidates for a server entry and
 * identity then picks among them. One key may name several entries: a sentence said twice stays two.
 */

import { compare, idOf, isMediaKind, seqOf, timeOf } from '@/viewcore/chat-list'
import { brainOf } from './brain-id'
import { entryUrls, type HistEntry, trimmedText } from './hist-entry'
import { asList, asText, isRecord } from './read'
import { claimReplyRid, compatibleReplyRid, replyRid } from './reply-rid'

export { compare as histOrder, idOf as histIdOf, seqOf as histSeqOf }

export type HistKey = (entry: HistEntry) => string

/** Whether a pending entry is a copy of a numbered one, although no key pairs them. */
export type HistSweep = (pending: HistEntry, numbered: HistEntry) => boolean

export interface MergeResult {
  /** Something changed that can change the screen. */
  changed: boolean
  /** A reply id was filled in: worth saving, not worth drawing. */
  ridFilled: boolean
  /** The entries that brought new content, as opposed to a number or a time. */
  landed: HistEntry[]
}

/** They speak of what the cloud's copy still has to bring. */
const LOCAL_MARKS = ['pend', 'acked', 'wait', 'fail', 'cut'] as const

/** A place in the local list, for the length of one merge. */
interface Slot {
  entry: HistEntry
  at: number
  claimed: boolean
}

/** Changes `local` in place and leaves it unsorted. */
export function mergeHistory(
  local: HistEntry[],
  entries: readonly HistEntry[],
  key: HistKey,
  sweep?: HistSweep,
): MergeResult {
  const result: MergeResult = { changed: false, ridFilled: false, landed: [] }
  if (entries.length === 0) return result

  const byNumber = new Map<number, Slot[]>()
  const byKey = new Map<string, Slot[]>()
  const byRid = new Map<string, Slot[]>()
  const numbers = new Set(entries.map(seqOf))
  const rids = new Set(entries.map(({ rid }) => rid && String(rid)))
  local.forEach((entry, at) => void index({ entry, at, claimed: false }))

  for (const incoming of entries) {
    const sameRid = byRid.get(replyRid(incoming))?.map(({ entry }) => entry)
    const claim = sameRid && claimReplyRid(sameRid, incoming)
    if (claim?.changed) land(claim.entry)
    if (claim) continue
    const slot = pickSlot(slotsWithKeyOf(incoming), incoming)
    const outdated = slot ? undefined : otherVersionOf(incoming)
    if (slot) claimSlot(slot, incoming)
    else if (outdated) replace(outdated, incoming)
    else append(incoming)
  }
  if (sweep && sweepCopies(local, sweep)) result.changed = true
  return result

  /** Only what this batch could claim is indexed, so that one new line does not cost a key for every old one. */
  function index(slot: Slot): void {
    const { entry } = slot
    const seq = seqOf(entry)
    if (!seq) enlist(byKey, key(entry), slot)
    else if (numbers.has(seq)) enlist(byNumber, seq, slot)
    if (entry.rid && rids.has(String(entry.rid))) enlist(byRid, String(entry.rid), slot)
  }

  function slotsWithKeyOf(incoming: HistEntry): Slot[] {
    const wanted = key(incoming)
    const numbered = byNumber.get(seqOf(incoming))?.filter(({ entry }) => key(entry) === wanted) ?? []
    return byKey.size > 0 ? numbered.concat(byKey.get(wanted) ?? []) : numbered
  }

  /** The very same entry with other words: of a very long one the device may have stored only the beginning. */
  function otherVersionOf(incoming: HistEntry): Slot | undefined {
    const numbered = byNumber.get(seqOf(incoming))
    return numbered?.find(({ entry }) => timeOf(entry) === timeOf(incoming) && sameSpeaker(entry, incoming))
  }

  function replace(slot: Slot, entry: HistEntry): void {
    slot.entry = entry
    slot.claimed = true
    local[slot.at] = entry
    land(entry)
  }

  function land(entry: HistEntry): void {
    result.changed = true
    result.landed.push(entry)
  }

  function append(entry: HistEntry): void {
    index({ entry, at: local.push(entry) - 1, claimed: true })
    land(entry)
  }

  function claimSlot(slot: Slot, incoming: HistEntry): void {
    const copy = slot.entry
    slot.claimed = true
    if (fill(copy, incoming)) result.changed = true

    if (copy.kind === 'voice' && incoming.kind === 'voice') {
      if (!isFuller(incoming, copy)) return
      replace(slot, copy.codeChecks && !incoming.codeChecks ? { ...incoming, codeChecks: copy.codeChecks } : incoming)
    } else if (incoming.rid && !byRid.has(String(incoming.rid))) {
      // The same words under another id were said twice.
      if (copy.rid) append(incoming)
      else fillRid(slot, String(incoming.rid))
    }
  }

  function fillRid(slot: Slot, rid: string): void {
    slot.entry.rid = rid
    enlist(byRid, rid, slot)
    result.ridFilled = true
  }
}

/** Of two copies of a spoken reply: more segments, or as many and more words. */
export function isFuller(a: HistEntry, b: HistEntry): boolean {
  return (entryUrls(a).length - entryUrls(b).length || asText(a.text).length - asText(b.text).length) > 0
}

/** A writer for sent attachments that leaves out a file whose echo from the server came first. */
export function stagedHistoryWriter(
  getHist: () => readonly HistEntry[],
  pushHist: (entry: HistEntry) => void,
  pathOf: (url: unknown) => string,
): (entry: HistEntry) => void {
  return (entry) => {
    const path = pathOf(entry.url)
    const isEcho = (one: HistEntry) =>
      seqOf(one) > 0 && isMediaKind(one.kind) && sameSpeaker(one, entry) && pathOf(one.url) === path
    if (!path || !getHist().some(isEcho)) pushHist(entry)
  }
}

/** The same side of the same thread. */
export function sameSpeaker(a: HistEntry, b: HistEntry): boolean {
  return a.r === b.r && brainOf(a) === brainOf(b)
}

/** An answer to the user, judged by what the cloud marked and never by its wording. */
export function isAssistantReply(entry: HistEntry): boolean {
  const { r, kind, sys, interim, pushWhat, proactive } = entry
  if (r !== 'cc' || (kind !== 'text' && kind !== 'voice') || sys || interim || pushWhat || proactive) return false
  return trimmedText(entry) !== '' || entryUrls(entry).length > 0
}

/** What landed in one thread, if all of it is an agent talking in the middle of its work. */
export function interimLandedOnly(
  landed: readonly HistEntry[],
  inThread: (entry: HistEntry) => boolean,
): HistEntry[] | undefined {
  const own = landed.filter(inThread)
  return own.length > 0 && own.every(({ r, interim }) => r === 'cc' && interim) ? own : undefined
}

/** The length of `tail` when `entries` end with these very records, else 0. */
export function interimTailCount(entries: readonly HistEntry[], tail: readonly HistEntry[]): number {
  return tail.every((entry, at) => entries[entries.length - tail.length + at] === entry) ? tail.length : 0
}

function enlist<Key>(index: Map<Key, Slot[]>, key: Key, slot: Slot): void {
  const slots = index.get(key)
  if (slots) slots.push(slot)
  else index.set(key, [slot])
}

/** A numbered entry is never claimed under another number: that would make one message of two. */
function pickSlot(slots: Slot[], incoming: HistEntry): Slot | undefined {
  const seq = seqOf(incoming)
  const sameNumber = slots.filter(({ entry }) => seqOf(entry) === seq && compatibleReplyRid(entry, incoming))
  const numbered =
    sameNumber.find(({ entry }) => timeOf(entry) === timeOf(incoming)) ??
    sameNumber.find(({ claimed }) => seq > 0 && !claimed)
  if (numbered) return numbered

  const open = slots.filter(({ entry, claimed }) => !claimed && !seqOf(entry) && mayBeOne(entry, incoming))
  return (
    open.find(({ entry }) => entry.cmid && entry.cmid === incoming.cmid) ??
    open.findLast(({ entry }) => entry.pend) ??
    open.at(-1)
  )
}

/** Equal words under two ids are two messages. A line that is still parked must not pass for its delivered twin. */
function mayBeOne(a: HistEntry, b: HistEntry): boolean {
  return compatibleReplyRid(a, b) && (!a.cmid || !b.cmid || a.cmid === b.cmid)
}

/** Gives the local copy what only the server's has; true when there was anything. */
function fill(copy: HistEntry, server: HistEntry): boolean {
  const news: Partial<HistEntry> = {}
  if (isMediaKind(server.kind) && asText(server.text) && !copy.text) news.text = server.text
  if (seqOf(server)) {
    if (!seqOf(copy)) news.seq = server.seq
    // Files are sent without a name for their entries; what becomes of them is told by it.
    if (server.cmid && !copy.cmid) news.cmid = server.cmid
    if (timeOf(server) > 0 && timeOf(server) !== timeOf(copy)) news.ts = timeOf(server)
  }
  if (isRecord(server.quote) && !copy.quote) news.quote = server.quote
  if (isRecord(server.work) && !copy.work) news.work = server.work
  if (asList(server.receipts).length > 0 && !copy.receipts?.length) news.receipts = server.receipts
  if (isRecord(server.thinking) && !copy.thinking) news.thinking = server.thinking
  if (server.r === 'cc' && server.codeChecks && !copy.codeChecks) news.codeChecks = server.codeChecks
  if (server.recalled && !copy.recalled) news.recalled = server.recalled
  if (typeof server.edited?.text === 'string') {
    const at = Number(server.edited.at) || 0
    if (!copy.edited || (Number(copy.edited.at) || 0) < at) news.edited = { text: server.edited.text, at }
  }

  const outdated = seqOf(server) ? LOCAL_MARKS.filter((mark) => copy[mark]) : []
  for (const mark of outdated) delete copy[mark]
  Object.assign(copy, news)
  return outdated.length > 0 || Object.keys(news).length > 0
}

function sweepCopies(local: HistEntry[], sweep: HistSweep): boolean {
  const isCopy = (entry: HistEntry) =>
    entry.pend && !seqOf(entry) && local.some((other) => seqOf(other) && mayBeOne(entry, other) && sweep(entry, other))
  const copies = local.filter(isCopy)
  for (const copy of copies) local.splice(local.indexOf(copy), 1)
  return copies.length > 0
}
