/**
 * The books of spoken replies in threads that are not on screen. They gather a reply's sentences and write one history
 * entry for it, also when the user walked out or in halfway. Its first address is the reply's real first one, by which
 * the cloud's copy will know it.
 */

import type { ThreadId, TurnId } from '@/wire/types'
import type { HistEntry } from './hist-entry'
import { trimSet } from './misc'
import { isFiller, rootTurn } from './turn-id'

interface BooksDeps {
  /** False when the history has this reply already. */
  pushHist(entry: HistEntry): boolean
  /** Completes the stored reply that begins with `anchor`. False when there is none. */
  patch(thread: ThreadId, anchor: string, urls: string[], text: string): boolean
  cap?: number
}

interface Gathered {
  urls: string[]
  text: string
  /** The first address of the entry that was already written. */
  anchor?: string
  /** How much the user had heard of the sentence that was under way when they left. */
  heardSec: number
}

export type OtherThreadVoice = ReturnType<typeof createOtherThreadVoice>

const ENDS_PER_REPLY = 5

/**
 * `next` is either the whole text so far, or what follows. Of the whole, `old` may be any part: frames can be lost.
 * What follows may repeat the words, but begins with the space before its sentence.
 */
export function joinText(old: string, next: string): string {
  const isWhole = next.startsWith(old) || (next.includes(old) && !/^\s/.test(next))
  return isWhole ? next : old + next
}

export function createOtherThreadVoice({ pushHist, patch, cap = 200 }: BooksDeps) {
  const acc = new Map<string, Gathered>()
  const ended = new Set<string>()

  function gathered(key: string): Gathered {
    return acc.get(key) ?? { urls: [], text: '', heardSec: 0 }
  }

  function keep(key: string, reply: Gathered): void {
    trimSet(acc.set(key, reply), cap)
  }

  function write(brain: ThreadId, { anchor, urls, text }: Gathered, rid?: string): boolean {
    const completed = anchor !== undefined && patch(brain, anchor, urls, text)
    return completed || pushHist({ r: 'cc', kind: 'voice', urls, text, brain, rid })
  }

  return {
    chunk(thread: ThreadId, turn: TurnId, url = '', text = ''): void {
      const key = keyOf(thread, turn)
      const reply = gathered(key)
      // The cloud may say a thing twice after a reconnect.
      if (ended.has(key) || reply.urls.includes(url)) return
      const next = { ...reply, urls: url ? [...reply.urls, url] : reply.urls, text: reply.text + text, heardSec: 0 }
      keep(key, next)
      // Whoever comes back before the next sentence begins finds all that was said.
      if (next.anchor) patch(thread, next.anchor, next.urls, next.text)
    },

    /** True when an entry was written or completed. */
    end(thread: ThreadId, turn: TurnId, text = '', rid?: string): boolean {
      const key = keyOf(thread, turn)
      if (ended.has(key)) return false
      trimSet(ended.add(key), ENDS_PER_REPLY * cap)
      const reply = gathered(key)
      acc.delete(key)
      if (isFiller(turn)) return false
      reply.text = reply.anchor ? joinText(reply.text, text) : text || reply.text
      if (reply.urls.length > 0) return write(thread, reply, rid)
      return reply.text.trim() !== '' && pushHist({ r: 'cc', kind: 'text', text: reply.text, brain: thread, rid })
    },

    /** Whether there is any sound of this reply in the books. */
    holds(thread: ThreadId, turn: TurnId): boolean {
      return !isFiller(turn) && gathered(keyOf(thread, turn)).urls.length > 0
    },

    /** The user walked in: what was said so far is the beginning of a live reply, which keeps the record from now on. */
    take(thread: ThreadId, turn: TurnId): Gathered {
      const key = keyOf(thread, turn)
      const reply = gathered(key)
      acc.delete(key)
      return reply
    },

    /** The user left a reply. What is stored of it is completed by the rest. */
    adopt(thread: ThreadId, turn: TurnId, said: Omit<Gathered, 'anchor'>): void {
      const key = keyOf(thread, turn)
      if (!isFiller(turn) && !ended.has(key)) keep(key, { ...said, anchor: said.urls[0] })
    },

    forgetTurn(root: string): void {
      for (const book of [acc, ended]) {
        for (const key of book.keys()) if (rootTurn(key.slice(key.lastIndexOf('|') + 1)) === root) book.delete(key)
      }
    },

    clear(): void {
      acc.clear()
      ended.clear()
    },
  }
}

function keyOf(thread: ThreadId, turn: TurnId): string {
  return `${thread}|${turn}`
}
