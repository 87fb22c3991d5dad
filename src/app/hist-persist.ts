/**
 * Saves a large value that changes often: at most once a second, only after the change is on screen, and always before
 * the page goes away. Where not all of it fits, it saves what does.
 */

import { local, type Store } from '@/net/storage'
import type { StorageKey } from '@/net/storage-keys'
import { whenIdle } from '@/ui/frame'
import { attempt } from '@/util/attempt'
import { after } from '@/util/wait'

interface PersistOptions {
  key: StorageKey
  /** Asked at the moment of writing, so that a late write takes the newest. `room`: the most characters it may have. */
  write(room: number): string
  storage?: Pick<Store, 'get' | 'set'>
}

export type HistPersist = ReturnType<typeof createHistPersist>

export const PERSIST_GAP_MS = 1000
/** Full storage does not heal by itself, and each try costs as much as a write. */
export const PERSIST_RETRY_MS = 30_000
/** Of the five million that the usual browser stores. The outbox and the settings need theirs. */
const ROOM = 4_000_000
/** A store that refuses this little is not just too full for more. */
const LEAST_ROOM = 1000

export function createHistPersist({ key, write: textWithin, storage = local }: PersistOptions) {
  const stats = { requests: 0, writes: 0, bytes: 0, skipped: 0, fails: 0 }
  let dirty = false
  let failing = false
  let cancelWait: (() => void) | undefined
  /** Made in one idle moment and written in the next: for a slow phone both at once are too long a task. */
  let made: string | undefined
  let written: string | undefined
  /** On the page's own clock: setting the device's must not hold a save back. */
  let notBefore = 0
  let room = ROOM
  /** Something else may have left the storage by then. */
  let widenAt = 0

  return { request, flush, forget, stats: () => ({ ...stats }), pending: () => dirty || made !== undefined }

  function request(): void {
    stats.requests++
    dirty = true
    if (!cancelWait) schedule()
  }

  /** Writes what is owed before it returns. */
  function flush(): void {
    stopWaiting()
    if (dirty) make()
    writeMade()
  }

  /** What was made of the value so far is nobody's any more. */
  function forget(): void {
    made = undefined
  }

  function schedule(): void {
    const waitMs = notBefore - performance.now()
    if (waitMs > 0) cancelWait = after(waitMs, makeUnnoticed)
    else makeUnnoticed()
  }

  function makeUnnoticed(): void {
    // A hidden page has nothing to paint, and may be ended without another word.
    if (document.visibilityState === 'hidden') flush()
    else cancelWait = whenIdle(makeThenWrite)
  }

  function makeThenWrite(): void {
    make()
    cancelWait = whenIdle(() => {
      cancelWait = undefined
      const changedSince = dirty
      writeMade()
      if (changedSince) schedule()
    })
  }

  function stopWaiting(): void {
    cancelWait?.()
    cancelWait = undefined
  }

  function make(): void {
    dirty = false
    if (performance.now() >= widenAt) room = ROOM
    made = attempt('hist-persist', () => textWithin(room))
    if (made === undefined) stats.fails++
  }

  function writeMade(): void {
    const text = made
    made = undefined
    if (text === undefined) return
    if (isNews(text)) write(text)
    else stats.skipped++
  }

  /** After the identity wipe removed the key, an empty list must not bring it back, and any other must. */
  function isNews(text: string): boolean {
    if (text !== written && text !== '[]') return true
    const wiped = storage.get(key) === null
    return wiped ? text !== '[]' : text !== written
  }

  function write(text: string): void {
    const stored = storage.set(key, text)
    if (!stored && text.length > LEAST_ROOM) {
      room = text.length / 2
      widenAt = performance.now() + PERSIST_RETRY_MS
      make()
      writeMade()
      return
    }
    if (stored) {
      written = text
      stats.writes++
      stats.bytes += text.length
    } else {
      if (!failing) console.warn('[hist-persist] write failed', text.length)
      stats.fails++
      // Still owed: hiding the page tries once more.
      dirty = true
    }
    failing = !stored
    notBefore = performance.now() + (stored ? PERSIST_GAP_MS : PERSIST_RETRY_MS)
  }
}

/** Writes what is owed when the page is hidden or closed. Returns the operation that stops this. */
export function attachLifecycle({ flush }: HistPersist): () => void {
  const listening = new AbortController()
  window.addEventListener('pagehide', flush, listening)
  document.addEventListener('visibilitychange', () => document.visibilityState === 'hidden' && flush(), listening)
  return () => listening.abort()
}
