/** The local history of all threads in one list, and its reset epochs. */

import { activeBrain, isOpenThread, setActiveBrain } from '@/net/active-brain'
import { histDelete, histPage, histSearch } from '@/net/hist-api'
import { outboxHas, outboxIdOf } from '@/net/outbox'
import { local } from '@/net/storage'
import { scrollState } from '@/ui/bubble'
import { onSyncChange } from '@/ui/hist-tools'
import { chatOpen } from '@/ui/tabnav'
import { brainOf } from '@/util/brain-id'
import { akindOf } from '@/util/brain-name'
import { entriesIn, entryUrls, type HistEntry, urlTail } from '@/util/hist-entry'
import { capHist, createHistSync, HIST_KEEP } from '@/util/hist-frame'
import { histSeqOf, isFuller } from '@/util/hist-merge'
import { storedHist } from '@/util/hist-stored'
import { clearTable, type Table, table } from '@/util/table'
import { threadCleared } from '@/util/thread-cleared'
import { onWipe } from '@/util/wipe'
import type { ThreadId } from '@/wire/types'
import { attachLifecycle, createHistPersist } from '../hist-persist'
import { noteLive } from './live-order'
import { setThreadSig } from './paint'

export const HKEY = 'tamsel_hist'
export const RESET_EPOCH_KEY = 'tamsel_reset_epochs'

/** Merges, caps and clears replace the list: read it anew each time. */
export let hist: HistEntry[] = []

/** Thread key → how often the cloud has cleared that thread. */
export const resetEpochByBrain = table<number>()

export const persister = createHistPersist({ key: HKEY, write: (room) => storedHist(histToStore(), room) })

export const HS = createHistSync({
  base: () => hist,
  page: histPage,
  search: histSearch,
  del: histDelete,
  clearBase: clearBrainData,
  onChange(bk, why) {
    // What lies in the older caches is stored as well. The wipe removes all of it by itself.
    if (!['start', 'end', 'logout'].includes(why)) saveHist()
    onSyncChange(bk, why)
  },
  onEpochs(epochs) {
    setResetEpochByBrain(epochs)
    local.setJson(RESET_EPOCH_KEY, epochs)
  },
})

export function loadHist(): void {
  hist = entriesIn(local.getJson(HKEY))
  HS.hydrateEpochs(local.getJson(RESET_EPOCH_KEY))
  setResetEpochByBrain(HS.epochs())
  attachLifecycle(persister)
}

/** Adds an entry that was made on this device. It stays pending until the server's copy claims it. */
export function pushHist(entry: HistEntry): void {
  entry.ts ||= Date.now()
  entry.brain ||= activeBrain
  if (!entry.seq) entry.pend = 1
  const agentKind = entry.agentKind ?? akindOf(entry.brain)
  if (agentKind) entry.agentKind = agentKind
  noteLive(entry)
  hist.push(entry)
  hist = capHist(hist, HS, isReadingBack)
  saveHist()
}

export function saveHist(): void {
  persister.request()
}

/** For what must not come back after a crash. */
export function saveHistNow(): void {
  persister.request()
  persister.flush()
}

/** Completes the stored voice reply that begins with `anchor`, never shortens it. False when there is none. */
export function patchLocalVoice(thread: ThreadId, anchor: string, urls: string[], text: string): boolean {
  const stored = localVoiceAt(thread, urlTail(anchor))
  if (stored && isFuller({ r: 'cc', urls, text }, stored)) {
    Object.assign(stored, { urls: [...urls], text })
    saveHist()
  }
  return stored !== undefined
}

/**
 * Drops all that this device holds of a thread's conversation, under any of its names. What has not been sent stays,
 * unless it is the person here who clears.
 */
export function clearBrainData(thread: ThreadId, withUnsent = false): void {
  if (!thread) return
  const goes = (entry: HistEntry) => withUnsent || !isUnsent(entry)
  if (dropEntries((entry) => brainOf(entry) === thread && goes(entry))) saveHistNow()
  // Live bubbles are in no signature: the emptied thread could look unchanged and leave them standing.
  if (isOpenThread(thread)) setThreadSig(null)
  threadCleared(thread)
}

export function dropDeleted(): void {
  if (dropEntries(HS.isDeleted)) saveHist()
}

/** The person has taken it back. True when it stood here, and is no message of the cloud's. */
export function dropUnsent(name: string): boolean {
  const isIt = ({ cmid, url }: HistEntry) => cmid === name || (url !== undefined && urlTail(url) === name)
  const dropped = dropEntries((entry) => entry.r === 'me' && !histSeqOf(entry) && !entry.acked && isIt(entry))
  if (dropped) saveHistNow()
  return dropped
}

/** Only a reader who has left the bottom needs more than the usual share of older entries. */
export function isReadingBack(bk: string): boolean {
  return chatOpen() && bk === activeBrain && scrollState().up
}

export function inOpenThread(entry: HistEntry): boolean {
  return isOpenThread(brainOf(entry))
}

export function setHist(entries: HistEntry[]): void {
  hist = entries
}

export function setResetEpochByBrain(epochs: Table<number>): void {
  clearTable(resetEpochByBrain)
  Object.assign(resetEpochByBrain, epochs)
}

/** It waits, or it has been given up and says so. */
function isUnsent(entry: HistEntry): boolean {
  return entry.r === 'me' && !histSeqOf(entry) && (Boolean(entry.fail) || outboxHas(outboxIdOf(entry)))
}

/** After a short history, much that is worth storing lies in the older caches. */
function histToStore(): HistEntry[] {
  return hist.length < HIST_KEEP ? HS.lasting(hist).slice(-HIST_KEEP) : hist
}

function dropEntries(test: (entry: HistEntry) => boolean): boolean {
  const before = hist.length
  hist = hist.filter((entry) => !test(entry))
  return hist.length < before
}

function localVoiceAt(thread: ThreadId, path: string): HistEntry | undefined {
  if (!path) return undefined
  const replies = hist.filter((entry) => entry.r === 'cc' && entry.kind === 'voice')
  return replies.findLast((entry) => brainOf(entry) === thread && urlTail(entryUrls(entry)[0]) === path)
}

onWipe('local history', () => {
  setHist([])
  persister.forget()
  setResetEpochByBrain({})
})
onWipe('history sync, quote, search and menu', () => HS.logout())
onWipe('open thread', () => setActiveBrain('assistant'))
