/**
 * Every input of the user, from the moment it is made until the cloud confirms it. It survives a dropped line and a
 * reload, and goes out again in order and under the same id once a new connection has shown what the cloud already has.
 * Loading this module reads one flag.
 */

import { attempt } from '@/util/attempt'
import { urlTail } from '@/util/hist-entry'
import { armPending } from '@/util/pending'
import type { Down, ThreadId, WireEntry } from '@/wire/types'
import { thisConn } from './conn-epoch'
import * as box from './outbox/box'
import type { Confirmation, InputKind, KindHandlers, NewInput, OutboxEntry, RememberedLine } from './outbox/entry'
import { isExpired, OUTBOX_KEY, ofOtherTabs } from './outbox/shelf'
import { local } from './storage'
import { afterTab } from './tabs'
import type { SentFile } from './upload'

export type { KindHandlers, OutboxEntry, RememberedLine }

interface OutboxDeps {
  /** Whether login and consent stand. Asked silently; call `outboxRelease` when the answer turns to yes. */
  mayLeave(): boolean
  /** Entries were given up: too old, or too many. */
  onGivenUp(): void
}

const DEDUPE_KEY = 'ew_outbox_dedupe'
const STUCK_MS = 5 * 60_000
const CHECK_MS = 30_000
/** A connection that brings no full history in this time holds nothing back any longer. */
const SNAPSHOT_WAIT_MS = 20_000
/** The end of that wait. A page that was frozen meanwhile has this long to read what came. */
const READING_MS = 2000

let deps: OutboxDeps = { mayLeave: () => true, onGivenUp() {} }
let loaded = false
/** The cloud acknowledges inputs by id, and so takes each only once. Without that a resend could be answered twice. */
let dedupe = local.get(DEDUPE_KEY) === '1'
let checkTimer = 0

export function initOutbox(given: OutboxDeps): void {
  deps = given
  addEventListener('storage', ({ key }) => {
    if (key !== OUTBOX_KEY) return
    box.tidy()
    watchOtherTabs()
  })
}

/** The first registration loads what an earlier page left behind. */
export function outboxRegister(kind: InputKind, handlers: KindHandlers): void {
  box.kinds[kind] = handlers
  if (!loaded) {
    loaded = true
    box.load()
    startChecking()
  }
  if (handlers.restore) void box.restoreRecordings(handlers.restore).then(outboxRelease)
}

/** Parks an input. */
export function outboxAdd(input: NewInput): OutboxEntry {
  const entry = take(input)
  box.save()
  return entry
}

/** Keeps an input that the transport has just taken. */
export function outboxTrack(input: NewInput): OutboxEntry {
  const entry = take(input)
  markSent(entry)
  return entry
}

export function outboxSent(cmid: string): void {
  const entry = outboxEntry(cmid)
  if (entry) markSent(entry)
}

/** What goes along with a recording has been uploaded by now. */
export function outboxTakeFiles(cmid: string, files: readonly SentFile[]): void {
  const entry = outboxEntry(cmid)
  if (!entry) return
  entry.files = files.map(({ path, name, mime, url }) => ({ path, name, mime, url }))
  box.save()
}

export function outboxHold(cmid: string): void {
  setState(cmid, 'held')
}

export function outboxUnsent(cmid: string): void {
  setState(cmid, 'unsent')
}

/** Its sender has settled it in a way of its own, or called it off. */
export function outboxDrop(cmid: string): void {
  const entry = outboxEntry(cmid)
  if (!entry) return
  box.remove(entry)
  box.save()
}

/** The person has cleared the thread. What has not arrived in it is taken back, and never goes out. */
export function outboxWithdraw(thread: ThreadId): void {
  for (const entry of inOrder().filter(({ brain }) => brain === thread)) {
    box.remove(entry)
    attempt('outbox', () => box.kinds[entry.kind]?.withdrawn?.(entry))
  }
  box.save()
}

/** The line is gone. What it took and the cloud never confirmed goes out again on the next one, and says so. */
export function outboxOnDrop(): void {
  const unconfirmed = dedupe ? inOrder().filter(({ state }) => state === 'sent') : []
  for (const entry of unconfirmed) attempt('outbox', () => box.kinds[entry.kind]?.waiting?.(entry))
}

export function outboxHas(cmid: string): boolean {
  return box.entries.has(cmid)
}

/** The id under which an entry of the history is held here. One of a file names none, and is known by its address. */
export function outboxIdOf({ cmid = '', url }: Pick<WireEntry, 'cmid' | 'url'>): string {
  if (cmid || !url) return cmid
  const holdsFile = (entry: OutboxEntry) => entry.kind === 'file' && urlTail(entry.url) === urlTail(url)
  return inOrder().find(holdsFile)?.cmid ?? ''
}

export function outboxEntry(cmid: string): OutboxEntry | null {
  return box.entries.get(cmid) ?? null
}

/**
 * Nothing overtakes: while this is true an input of this thread is parked behind the others, even on an open line. With
 * the `cmid` of one that is held already, only what came before it counts.
 */
export function outboxHasWaiting(thread: ThreadId, cmid = ''): boolean {
  return earlierThan(cmid).some((entry) => blocksLater(entry) && (!entry.uploading || entry.brain === thread))
}

/** A new connection has said whose it is. */
export function outboxOnReady({ uid }: Down<'ready'>): void {
  const wait = (ms: number, then: () => void) => armPending('first history', ms, then)
  wait(SNAPSHOT_WAIT_MS - READING_MS, () => wait(READING_MS, stopWaiting))
  if (uid) box.adoptOwner(uid)
  watchOtherTabs()
}

/** Sees every history before its handler does. */
export function outboxNoteHistory({ entries }: Down<'history'>): void {
  if (box.entries.size === 0) return
  for (const cmid of inputIdsIn(entries ?? [])) confirmWithoutAck(cmid, 'hist')
}

/** A recording has its transcript. */
export function outboxTranscribed(cmid: string): void {
  confirmWithoutAck(cmid, 'stt')
}

export function outboxInputAck({ inputId = '' }: Down<'input_ack'>): void {
  thisConn().acked = true
  const inDoubt = inOrder().filter(isInDoubt)
  setDedupe(true)
  const entry = outboxEntry(inputId)
  if (entry) box.confirm(entry, 'ack')
  // From now on it is safe.
  if (inDoubt.length > 0) resendUnjudged(inDoubt)
}

/**
 * With a connection's first full history: crosses off what it holds and resends the rest.
 * Returns the ids that are taken care of; the caller judges the others.
 */
export function outboxAfterSnapshot(history: readonly WireEntry[]): Set<string> {
  const known = new Set(inputIdsIn(history))
  const cared = new Set<string>()
  for (const entry of inOrder()) {
    if (known.has(entry.cmid)) box.confirm(entry, 'hist')
    else if (hasLanded(entry)) box.confirm(entry, 'landed')
    else if (mustGoOut(entry)) entry.state = 'unsent'
    else if (!isOnThisLine(entry)) {
      entry.judged = true
      continue
    }
    cared.add(entry.cmid)
  }
  outboxRelease()
  return cared
}

/** Sends what waits, oldest first, as far as it can go now. The rest says that it waits. */
export function outboxRelease(): void {
  const mayGo = (entry: OutboxEntry) => blocksLater(entry) && !awaitsUpload(entry)
  if (mayRelease()) inOrder().filter(mayGo).every(send)
  const left = inOrder().filter((entry) => entry.state === 'unsent' && blocksLater(entry))
  for (const entry of left) attempt('outbox', () => box.kinds[entry.kind]?.waiting?.(entry))
}

/** At the start: the device may have stored an input here, and not the line that shows it. */
export function outboxShow(entries = inOrder()): void {
  for (const entry of entries) attempt('outbox', () => box.kinds[entry.kind]?.inherited?.(entry))
}

/** The user's tap. True when the input went out now; otherwise it waits its turn. */
export function outboxRetry(cmid: string, line?: RememberedLine): boolean {
  const entry = outboxEntry(cmid) ?? (line && rebuild(cmid, line))
  if (!entry) return false
  entry.stuck = false
  const wouldOvertake = outboxHasWaiting(entry.brain, cmid)
  if (!wouldOvertake && send(entry)) return true
  outboxUnsent(cmid)
  return false
}

/** Nothing of one person is kept for the next. */
export function outboxClear(): void {
  box.clear()
  stopChecking()
}

function take(input: NewInput): OutboxEntry {
  const held = outboxEntry(input.cmid)
  if (held?.uploading) Object.assign(held, input)
  if (held) return held
  const evicted = box.makeRoom()
  const entry = box.add(input)
  if (evicted) deps.onGivenUp()
  startChecking()
  return entry
}

function rebuild(cmid: string, line: RememberedLine): OutboxEntry | null {
  const payload = box.kinds.text?.rebuild?.(line)
  return payload ? take({ cmid, kind: 'text', payload, brain: line.brain, quote: line.quote, ts: line.ts }) : null
}

function send(entry: OutboxEntry): boolean {
  if (isInDoubt(entry) || !box.isOwners(entry) || !deps.mayLeave()) return false
  if (!attempt('outbox', () => box.kinds[entry.kind]?.send?.(entry))) return false
  outboxSent(entry.cmid)
  return true
}

function markSent(entry: OutboxEntry): void {
  entry.state = 'sent'
  entry.sentOn = thisConn()
  entry.tries++
  entry.stuck = false
  entry.judged = false
  box.save()
}

function setState(cmid: string, state: OutboxEntry['state']): void {
  const entry = outboxEntry(cmid)
  if (!entry) return
  entry.state = state
  box.save()
}

/** Whether the entry holds up the rest: it will go out by itself, or nobody knows yet whether it arrived. */
function blocksLater(entry: OutboxEntry): boolean {
  return leavesByItself(entry) || isInDoubt(entry) || isUnjudged(entry)
}

export function leavesByItself(entry: OutboxEntry): boolean {
  if (!mayRelease()) return mustGoOut(entry)
  // After a reload the code that sends a recording comes later than that for lines.
  const hasSender = entry.kind in box.kinds || !thisConn().waitedOut
  return !entry.unreadable && entry.state === 'unsent' && box.isOwners(entry) && hasSender
}

/** Unless the history holds it: it never left, or it left on an earlier line and the cloud takes each id once. */
function mustGoOut(entry: OutboxEntry): boolean {
  if (entry.unreadable) return false
  return entry.state === 'unsent' || (entry.state === 'sent' && dedupe && !isOnThisLine(entry))
}

/**
 * An earlier line took it, and the first history is still to tell. Later ones wait even if it would not be resent: the
 * acknowledgement of one of them can make that safe, and this one would then follow it.
 */
function isUnjudged(entry: OutboxEntry): boolean {
  return !mayRelease() && entry.state === 'sent' && !entry.judged && !entry.unreadable && !isOnThisLine(entry)
}

/** Its own files, or those that were sent before it into its thread. An upload holds up no other thread. */
function awaitsUpload({ cmid, brain, uploading = false }: OutboxEntry): boolean {
  return uploading || earlierThan(cmid).some((entry) => entry.uploading && entry.brain === brain)
}

/** An earlier line took it, a resend might be answered twice, and its sender still listens for a sign of it. */
function isInDoubt(entry: OutboxEntry): boolean {
  if (dedupe || entry.state !== 'sent' || isOnThisLine(entry) || thisConn().waitedOut) return false
  return attempt('outbox', () => box.kinds[entry.kind]?.inDoubt?.(entry)) === true
}

/** Its acknowledgement is still due. */
function isOnThisLine({ state, sentOn }: OutboxEntry): boolean {
  return state === 'sent' && sentOn === thisConn()
}

/** The first history has told what the cloud holds, or has kept everybody waiting for long enough. */
function mayRelease(): boolean {
  const { snapshot, waitedOut } = thisConn()
  return snapshot || waitedOut
}

function stopWaiting(): void {
  const conn = thisConn()
  if (conn.readyAt === 0) return
  const unjudged = mayRelease() ? [] : inOrder()
  conn.waitedOut = true
  resendUnjudged(unjudged)
}

/**
 * Without a history that lacks them it is safe to send what never left, and what the cloud takes only once. It promises
 * that for lines and recordings: a file that has left waits for the next connection's first history.
 */
function resendUnjudged(entries: OutboxEntry[]): void {
  for (const entry of entries) {
    if (entry.kind !== 'file' && mustGoOut(entry) && !hasLanded(entry)) entry.state = 'unsent'
  }
  outboxRelease()
}

function watchOtherTabs(): void {
  for (const { tab } of ofOtherTabs()) if (tab) afterTab(tab, () => inherit(tab))
}

function inherit(tabId: string): void {
  const left = box.inherit(tabId)
  outboxShow(left)
  startChecking()
  if (mayRelease()) resendUnjudged(left)
  const restore = left.some(({ kind }) => kind === 'voice') && box.kinds.voice?.restore
  if (restore) void box.restoreRecordings(restore).then(outboxRelease)
}

function hasLanded(entry: OutboxEntry): boolean {
  return attempt('outbox', () => box.kinds[entry.kind]?.landed?.(entry)) === true
}

function confirmWithoutAck(cmid: string, via: Confirmation): void {
  const entry = outboxEntry(cmid)
  if (!entry) return
  // A cloud that acknowledges by id would have done so first. Where it has before, this one merely got lost.
  // It owes no acknowledgement for files.
  if (entry.kind !== 'file' && isOnThisLine(entry) && !thisConn().acked) setDedupe(false)
  box.confirm(entry, via)
}

function setDedupe(on: boolean): void {
  if (on !== dedupe) local.set(DEDUPE_KEY, on ? '1' : '0')
  dedupe = on
}

function startChecking(): void {
  if (box.entries.size > 0) checkTimer ||= window.setInterval(check, CHECK_MS)
}

function stopChecking(): void {
  clearInterval(checkTimer)
  checkTimer = 0
}

function check(): void {
  const expired = inOrder().filter(isExpired)
  expired.forEach(box.remove)
  for (const entry of inOrder()) {
    if (hasLanded(entry)) box.confirm(entry, 'landed')
    else if (isOverdue(entry)) {
      entry.stuck = true
      attempt('outbox', () => box.kinds[entry.kind]?.stuck?.(entry))
    }
  }
  box.save()
  box.storeMissingRecordings()
  if (expired.length > 0) deps.onGivenUp()
  if (box.entries.size === 0) stopChecking()
}

/** A cloud that does not acknowledge may well have what was sent; then the next history decides, not the clock. */
function isOverdue(entry: OutboxEntry): boolean {
  const { state, stuck, ts } = entry
  const isLate = !stuck && Date.now() - ts >= STUCK_MS && (state === 'unsent' || (state === 'sent' && dedupe))
  return isLate && !awaitsUpload(entry)
}

function inOrder(): OutboxEntry[] {
  return [...box.entries.values()].sort((a, b) => a.ts - b.ts)
}

/** All, when it is not held yet. */
function earlierThan(cmid: string): OutboxEntry[] {
  const all = inOrder()
  const at = all.findIndex((entry) => entry.cmid === cmid)
  return at < 0 ? all : all.slice(0, at)
}

function inputIdsIn(history: readonly WireEntry[]): string[] {
  return history.flatMap(({ r, cmid }) => (r === 'me' && cmid ? cmid : []))
}
