/**
 * Every input of the user, from the moment it is made until the cloud confirms it. It survives a dropped line and a
 * reload, and goes out again in order and under the same id once a new connection has shown what the cloud already has.
 */

import { urlTail } from '@/util/hist-entry'
import { armPending } from '@/util/pending'
import type { Down, ThreadId, WireEntry } from '@/wire/types'
import { thisConn } from './conn-epoch'
import { newClientMessageId } from './message-id'
import * as box from './outbox/box'
import type { Confirmation, InputKind, KindHandlers, NewInput, OutboxEntry, RememberedLine } from './outbox/entry'
import { dedupe, inOrder, lineNow, outboxHasWaiting, setDedupe, turnsNow } from './outbox/order'
import { isExpired, OUTBOX_KEY, ofOtherTabs, TAKEN_BACK_KEY, takenBack } from './outbox/shelf'
import { isInDoubt, isLeftToOthers } from './outbox/turns'
import { afterTab, TAB_ID } from './tabs'
import type { SentFile } from './upload'
import { getTransportOwner } from './ws'

export { leavesByItself, outboxGoesBefore, outboxHasWaiting } from './outbox/order'
export type { KindHandlers, OutboxEntry }

interface OutboxDeps {
  /** Whether login and consent stand. Asked silently; call `outboxRelease` when the answer turns to yes. */
  mayLeave(): boolean
  /** Entries were given up: too old, or too many. */
  onGivenUp(): void
}

const STUCK_MS = 5 * 60_000
const CHECK_MS = 30_000
/** A connection that brings no full history in this time holds nothing back any longer. */
const SNAPSHOT_WAIT_MS = 20_000
/** The end of that wait. A page that was frozen meanwhile has this long to read what came. */
const READING_MS = 2000
const SETTLING_MS = 1000

let deps: OutboxDeps = { mayLeave: () => true, onGivenUp() {} }
let loaded = false
let checkTimer = 0

export function initOutbox(given: OutboxDeps): void {
  deps = given
  addEventListener('storage', ({ key }) => {
    if (key === TAKEN_BACK_KEY) box.withdraw(takenBack())
    else if (key === OUTBOX_KEY) followOtherTabs()
    else return
    // The tab that wrote is awake, and what it has may be leaving at this moment.
    setTimeout(outboxRelease, SETTLING_MS)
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

/** What follows `ts` in this thread waits, until the operation that this gives is called for the first time. */
export function outboxHoldUp(thread: ThreadId, ts: number): () => void {
  const { cmid } = outboxAdd({ cmid: newClientMessageId(), kind: 'file', brain: thread, ts, uploading: true })
  return () => {
    if (!outboxHas(cmid)) return
    outboxDrop(cmid)
    outboxRelease()
  }
}

export function outboxHold(cmid: string): void {
  setState(cmid, 'held')
}

export function outboxUnsent(cmid: string): void {
  const entry = outboxEntry(cmid)
  if (entry?.state === 'held') Object.assign(entry, { stuck: false, again: Date.now() })
  setState(cmid, 'unsent')
}

/** Its sender has settled it in a way of its own, or called it off. */
export function outboxDrop(cmid: string): void {
  const entry = outboxEntry(cmid)
  if (!entry) return
  box.remove(entry)
  box.save()
}

/** The line is gone. What it took and the cloud never confirmed goes out again on the next one, and says so. */
export function outboxOnDrop(): void {
  const unconfirmed = dedupe ? inOrder().filter(({ state }) => state === 'sent') : []
  for (const entry of unconfirmed) box.ask(entry, 'waiting')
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

/** A new connection has said whose it is. */
export function outboxOnReady({ uid }: Down<'ready'>): void {
  const wait = (ms: number, then: () => void) => armPending('first history', ms, then)
  wait(SNAPSHOT_WAIT_MS - READING_MS, () => wait(READING_MS, stopWaiting))
  if (uid) box.adoptOwner(uid)
  if (getTransportOwner() === 'native') outboxFollowCall()
  followOtherTabs()
}

/** A native call has the line, and what is said in it waits for no history. What was written before must go first. */
export function outboxFollowCall(): void {
  waitNoLonger()
  // A recording cannot go that way, and must not follow what is said now of its own accord.
  for (const [entry, turn] of turnsNow()) if (entry.kind === 'voice' && turn !== 'rests') askForTap(entry)
  outboxRelease()
}

/** Whether a recording would still be on its way, or behind, if a native call took the line now. */
export function outboxHoldsRecording(): boolean {
  const isOnItsWay = (entry: OutboxEntry) => dedupe && isOnThisLine(entry)
  return [...turnsNow()].some(([entry, turn]) => entry.kind === 'voice' && (turn !== 'rests' || isOnItsWay(entry)))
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
  const line = lineNow()
  const inDoubt = inOrder().filter((entry) => isInDoubt(entry, line))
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
  // A page that was asleep has not checked.
  giveUpExpired()
  const line = lineNow()
  const known = new Set(inputIdsIn(history))
  const cared = new Set<string>()
  for (const entry of inOrder()) {
    if (known.has(entry.cmid)) box.confirm(entry, 'hist')
    else if (box.ask(entry, 'landed')) box.confirm(entry, 'landed')
    else if (isLeftToOthers(entry, line)) entry.lackedAfter = entry.tries
    else if (!takeAgain(entry) && entry.state !== 'unsent' && !isOnThisLine(entry)) {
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
  box.heedTakenBack()
  const turns = [...turnsNow()].filter(([, turn]) => turn !== 'rests')
  turns.every(([entry, turn]) => turn !== 'goes' || send(entry))
  for (const [entry] of turns) if (entry.state === 'unsent') box.ask(entry, 'waiting')
}

/** At the start, once it is settled who is here. Shows what an earlier page left behind, and takes it over. */
export function outboxShow(): void {
  show(inOrder())
  followOtherTabs()
}

/** The user's tap. True when the input went out now; otherwise it waits its turn. */
export function outboxRetry(cmid: string, line?: RememberedLine): boolean {
  const entry = outboxEntry(cmid) ?? (line && rebuild(cmid, line))
  if (!entry) return false
  Object.assign(entry, { stuck: false, again: Date.now(), tab: TAB_ID })
  if (!outboxHasWaiting(entry.brain, cmid) && send(entry)) return true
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

/** The device may have stored an input here, and not the line that shows it. */
function show(entries: OutboxEntry[]): void {
  for (const entry of entries) box.ask(entry, 'inherited')
}

function send(entry: OutboxEntry): boolean {
  if (!box.isOwners(entry) || !deps.mayLeave() || !box.ask(entry, 'send')) return false
  outboxSent(entry.cmid)
  return true
}

function markSent(entry: OutboxEntry): void {
  entry.tab = TAB_ID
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
  Object.assign(entry, { state, tab: TAB_ID })
  box.save()
}

function stopWaiting(): void {
  if (thisConn().readyAt > 0) waitNoLonger()
}

function waitNoLonger(): void {
  const conn = thisConn()
  const unjudged = inOrder().filter(({ tab }) => !conn.snapshot || tab !== TAB_ID)
  conn.waitedOut = true
  resendUnjudged(unjudged)
}

/**
 * Without a history that lacks them it is safe to send what never left, and what the cloud takes only once. It promises
 * that for lines and recordings: a file that has left waits for a first history that lacks it.
 */
function resendUnjudged(entries: OutboxEntry[]): void {
  const line = lineNow()
  for (const entry of entries) {
    if (isLeftToOthers(entry, line) || box.ask(entry, 'landed')) continue
    const isLacking = entry.lackedAfter === entry.tries
    if (entry.kind === 'file' && !isLacking) continue
    if (!takeAgain(entry) && isLacking && entry.state === 'sent') askForTap(entry)
  }
  outboxRelease()
}

function followOtherTabs(): void {
  box.heedTakenBack()
  box.follow()
  for (const { tab } of ofOtherTabs()) afterTab(tab, inherit)
}

function inherit(tabId: string): void {
  box.follow()
  const left = box.inherit(tabId)
  giveUpExpired()
  show(left)
  startChecking()
  if (lineNow().mayRelease) resendUnjudged(left)
  const restore = left.some(({ kind }) => kind === 'voice') && box.kinds.voice?.restore
  if (restore) void box.restoreRecordings(restore).then(outboxRelease)
}

/** What an earlier line took goes out again where the cloud takes each input only once. */
function takeAgain(entry: OutboxEntry): boolean {
  const isLost = dedupe && entry.state === 'sent' && !isOnThisLine(entry) && !entry.unreadable
  if (isLost) entry.state = 'unsent'
  return isLost
}

/** Its acknowledgement is still due. */
function isOnThisLine({ state, sentOn }: OutboxEntry): boolean {
  return state === 'sent' && sentOn === thisConn()
}

function confirmWithoutAck(cmid: string, via: Confirmation): void {
  const entry = outboxEntry(cmid)
  if (!entry) return
  // A cloud that acknowledges by id would have done so first. Where it has before, this one merely got lost.
  // It owes no acknowledgement for files.
  if (entry.kind !== 'file' && isOnThisLine(entry) && !thisConn().acked) setDedupe(false)
  box.confirm(entry, via)
}

function startChecking(): void {
  if (box.entries.size > 0) checkTimer ||= window.setInterval(check, CHECK_MS)
}

function stopChecking(): void {
  clearInterval(checkTimer)
  checkTimer = 0
}

function check(): void {
  giveUpExpired()
  for (const [entry, turn] of turnsNow()) {
    if (box.ask(entry, 'landed')) box.confirm(entry, 'landed')
    else if (turn !== 'busy' && isOverdue(entry)) askForTap(entry)
  }
  box.save()
  box.storeMissingRecordings()
  if (box.entries.size === 0) stopChecking()
}

/** What was written stands in the history and can be sent from there. A recording stays here, and asks for a tap. */
function giveUpExpired(): void {
  const mayStay = ({ kind, state, uploading }: OutboxEntry) => uploading || (kind === 'voice' && state === 'held')
  const expired = inOrder().filter((entry) => isExpired(entry) && !mayStay(entry))
  if (expired.length === 0) return
  for (const entry of expired) {
    entry.kind === 'voice' ? askForTap(entry) : box.remove(entry)
    // Also before the code is here that shows it.
    entry.state = 'held'
  }
  box.save()
  deps.onGivenUp()
}

/** From now on it does not leave by itself. */
function askForTap(entry: OutboxEntry): void {
  entry.stuck = true
  if (box.ask(entry, 'stuck')) entry.state = 'held'
}

/** A cloud that does not acknowledge may well have what was sent; then the next history decides, not the clock. */
function isOverdue({ state, stuck, ts, again = ts }: OutboxEntry): boolean {
  return !stuck && Date.now() - again >= STUCK_MS && (state === 'unsent' || (state === 'sent' && dedupe))
}

function inputIdsIn(history: readonly WireEntry[]): string[] {
  return history.flatMap(({ r, cmid }) => (r === 'me' && cmid ? cmid : []))
}
