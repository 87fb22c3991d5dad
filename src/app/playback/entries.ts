/** Draws the history's voice entries. One that is a live reply gets that reply's bubble, so no message has two. */

import { logEl } from '@/ui/bubble'
import { leave } from '@/ui/log-patch'
import { voiceFactsOf } from '@/ui/voice-bubble'
import { brainOf } from '@/util/brain-id'
import { entryUrls, type HistEntry, trimmedText, urlTail } from '@/util/hist-entry'
import { joinText } from '@/util/other-thread-voice'
import { compatibleReplyRid, sameReplyRid } from '@/util/reply-rid'
import { hist } from '../thread'
import { allLives, handleOf, type LiveReply } from './book'
import { addVoiceBubble } from './bubble'

/** What tells whether an entry shows a live reply. */
export type Said = Pick<LiveReply, 'r' | 'rid' | 'brain' | 'urls' | 'historyEntry'>

export function drawVoiceEntry(entry: HistEntry, had?: HTMLElement): HTMLElement {
  const { side, urls, unread, text, sec } = voiceFactsOf(entry)
  const reply = takeOverLive(entry)
  const handle = reply?.h ?? handleOf(had) ?? addVoiceBubble(side, unread, brainOf(entry))
  // Stored before its end, the entry holds less than was said since.
  handle.setText(reply?.h.live?.streaming() ? joinText(text, reply.txt) : text)
  handle.setLazy(urls, sec)
  return handle.bubble
}

/** By the reply's id, or by a file that both name. */
export function isEntryOf(reply: Said, entry: HistEntry): boolean {
  if (entry === reply.historyEntry || sameReplyRid(reply, entry)) return true
  if (entry.r !== 'cc' || brainOf(entry) !== reply.brain || !compatibleReplyRid(reply, entry)) return false
  const first = urlTail(reply.urls[0])
  return first !== '' && entryUrls(entry).some((url) => urlTail(url) === first)
}

/** A live bubble shows all of it already. */
export function coveredByLive(entry: HistEntry): boolean {
  const paths = entryUrls(entry).map(urlTail)
  const text = trimmedText(entry)
  return allLives().some(({ urls, txt }) =>
    paths.length > 0 ? paths.every((path) => urls.map(urlTail).includes(path)) : text !== '' && text === txt.trim(),
  )
}

export function relabelVoices(): void {
  for (const bubble of logEl.querySelectorAll('.vbubble')) handleOf(bubble)?.relabel()
}

function takeOverLive(entry: HistEntry): LiveReply | undefined {
  const isFree = ({ historyEntry: shown }: LiveReply) => !shown || shown === entry || !hist.includes(shown)
  const reply = allLives().findLast((one) => isEntryOf(one, entry) && isFree(one))
  if (!reply) return undefined
  reply.historyEntry = entry
  leave(reply.time)
  // A reply that was stopped on another device gets no end but this. Not now: the log is being drawn.
  if (entry.seq) queueMicrotask(reply.end)
  return reply
}
