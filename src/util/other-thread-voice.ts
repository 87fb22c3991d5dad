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
    const reply = acc.get(key) ?? { urls: [], text: '' }
    trimSet(acc.set(key, reply), cap)
    return reply
  }

  function write(brain: ThreadId, reply: Gathered, rid?: string): boolean {
    const { anchor, urls, text } = reply
    reply.anchor = urls[0]
    const completed = anchor !== undefined && patch(brain, anchor, [...urls], text)
    return completed || pushHist({ r: 'cc', kind: 'voice', urls: [...urls], text, brain, rid })
  }

  return {
    chunk(thread: ThreadId, turn: TurnId, url = '', text = ''): void {
      const key = keyOf(thread, turn)
      if (ended.has(key)) return
      const reply = gathered(key)
      // The cloud may say a thing twice after a reconnect.
      if (reply.urls.includes(url)) return
      reply.urls = union(reply.urls, [url])
      reply.text += text
    },

    /** True when an entry was written or completed. */
    end(thread: ThreadId, turn: TurnId, text = '', rid?: string): boolean {
      const key = keyOf(thread, turn)
      if (ended.has(key)) return false
      trimSet(ended.add(key), ENDS_PER_REPLY * cap)
      const reply = acc.get(key) ?? { urls: [], text: '' }
      acc.delete(key)
      if (isFiller(turn)) return false
      reply.text = reply.anchor ? joinText(reply.text, text) : text || reply.text
      if (reply.urls.length > 0) return write(thread, reply, rid)
      return reply.text.trim() !== '' && pushHist({ r: 'cc', kind: 'text', text: reply.text, brain: thread, rid })
    },

    /** Adds what was said on screen to what the books hold. False when they hold no sound of this reply. */
    merge(thread: ThreadId, turn: TurnId, urls: string[], text: string, rid?: string): boolean {
      const reply = acc.get(keyOf(thread, turn))
      if (!reply?.urls.length || isFiller(turn)) return false
      reply.urls = union(reply.urls, urls)
      reply.text = joinText(reply.text, text)
      write(thread, reply, rid)
      return true
    },

    /** The user left a reply whose beginning is stored by now: the rest completes that entry. */
    adopt(thread: ThreadId, turn: TurnId, urls: string[], text: string): void {
      const key = keyOf(thread, turn)
      if (urls.length === 0 || isFiller(turn) || ended.has(key)) return
      const reply = gathered(key)
      if (reply.anchor) return
      Object.assign(reply, { anchor: urls[0], urls: union(urls, reply.urls), text: joinText(reply.text, text) })
    },

    finish(thread: ThreadId, turn: TurnId): void {
      acc.delete(keyOf(thread, turn))
    },

    /** Turn numbers start again when the cloud restarts. */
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

function union(first: string[], second: string[]): string[] {
  return [...new Set([...first, ...second])].filter(Boolean)
}
