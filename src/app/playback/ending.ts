/** The end of a live reply: it becomes one history entry, and one buffer for replay. */

import { concatBuffers, markAudioMaybeWedged } from '@/ui/audio-context'
import { leave } from '@/ui/log-patch'
import { entryUrls, type HistEntry, shownText, urlTail } from '@/util/hist-entry'
import { joinText } from '@/util/other-thread-voice'
import { persistLiveReplyRid } from '@/util/reply-rid'
import { isFiller } from '@/util/turn-id'
import { onWipe } from '@/util/wipe'
import { addLive, hist, redrawEntries, saveHist } from '../thread'
import { allLives, type LiveReply, lives, OTV } from './book'
import { sameFiles } from './clip'
import { isEntryOf } from './entries'
import { SPK } from './gate'
import { hasUnplayed, heardSecOf, holdsStart, stopReply } from './schedule'
import { player, playerBusy } from './sources'
import { stopPlayback } from './stop'

onWipe('what the log has drawn', () => retire(allLives()))

/** Stores what there is. The player may ask for that early; the cloud's own end then completes it. */
export function endReply(reply: LiveReply, text = reply.txt): void {
  if (reply.phase === 'open') reply.phase = 'given up'
  store(reply, text)
  if (!reply.historyEntry) reply.h.setText(text)
  if (!hasUnplayed(reply)) player.done(reply)
  SPK.sync()
}

/** The cloud has said all of it. */
export function closeReply(reply: LiveReply, text: string | undefined): void {
  reply.phase = 'closed'
  endReply(reply, text || reply.txt)
  void reply.decChain.then(() => combine(reply))
}

/** Nothing is stored, and a bubble without an entry goes. */
export function retire(replies: LiveReply[]): void {
  // All of them first, or the one that leaves the player would hand it to the next.
  replies.forEach(stopReply)
  for (const reply of replies) {
    reply.phase = 'closed'
    lives.delete(reply.turn)
    player.done(reply)
    leave(reply.h.bubble)
    leave(reply.time)
  }
  if (replies.length > 0) SPK.sync()
}

/** Another thread is on screen now. The books of other threads take up what is still to come of these replies. */
export function leaveThread(): void {
  if (playerBusy()) markAudioMaybeWedged()
  stopPlayback('brain_switch')
  for (const reply of allLives().filter(({ phase }) => phase !== 'closed')) {
    const { brain, turn, urls, txt, sentence } = reply
    // The sentence under way will reach the books with its own words.
    const text = txt.slice(0, sentence.open ? sentence.textFrom : undefined)
    if (urls.length > 0) endReply(reply, text)
    OTV.adopt(brain, turn, { urls, text, heardSec: heardSecOf(reply, urls.length) })
  }
  retire(allLives())
}

function store(reply: LiveReply, text: string): void {
  const { brain, turn, rid, urls } = reply
  if (!rid && (urls.length === 0 || isFiller(turn))) return
  const known = hist.findLast((entry) => isEntryOf(reply, entry))
  if (known) {
    if (!known.seq) complete(known, reply, text)
    redrawEntries((entry) => entry === known)
  } else if (!persistLiveReplyRid(reply, text, brain, hist, (entry) => keep(entry, reply))) {
    keep({ r: 'cc', kind: 'voice', urls: [...urls], text, brain }, reply)
  }
}

/** The bubble stays where it stands, with the time at which it appeared. */
function keep(entry: HistEntry, reply: LiveReply): void {
  entry.ts = reply.startedAt
  reply.historyEntry = entry
  reply.h.setText(entry.text)
  leave(reply.time)
  addLive(entry, reply.h.bubble)
}

/** After a reload, the entry can hold a beginning that this page has never heard. */
function complete(entry: HistEntry, { urls, rid }: LiveReply, text: string): void {
  const tails = urls.map(urlTail)
  const before = entryUrls(entry).filter((url) => !tails.includes(urlTail(url)))
  entry.text = before.length > 0 ? joinText(shownText(entry), text) : text
  if (urls.length > 0) Object.assign(entry, { kind: 'voice', urls: [...before, ...urls] })
  if (rid) entry.rid = rid
  saveHist()
}

/** Only the whole reply is kept for replay and has its length remembered. Anything less is played from its files. */
function combine(reply: LiveReply): void {
  const { h, urls, bufs, lostFrom, historyEntry } = reply
  if (historyEntry && !sameFiles(entryUrls(historyEntry), urls)) return
  const buffers = bufs.flatMap(({ buffer }) => buffer ?? [])
  const oneRate = buffers.every(({ sampleRate }) => sampleRate === buffers[0]?.sampleRate)
  if (holdsStart(reply) && lostFrom === Infinity && oneRate && h.el.isConnected) h.setBuffer(concatBuffers(buffers))
}
