/** The end of a live reply: it becomes one history entry, and one buffer for replay. */

import { concatBuffers, markAudioMaybeWedged } from '@/ui/audio-context'
import { leave } from '@/ui/log-patch'
import { entryUrls, type HistEntry, shownText } from '@/util/hist-entry'
import { joinText } from '@/util/other-thread-voice'
import { persistLiveReplyRid } from '@/util/reply-rid'
import { isFiller } from '@/util/turn-id'
import { addLive, hist, redrawEntries, saveHist } from '../thread'
import { sameFiles } from './clip'
import { isEntryOf } from './entries'
import { allLives, type LiveReply, OTV, retire } from './lives'
import { hasUnplayed } from './schedule'
import { player, playerBusy } from './sources'
import { SPK, stopPlayback } from './stop'

/** Stores what there is. The player may ask for that early; the cloud's own end then completes it. */
export function endReply(reply: LiveReply, text = reply.txt): void {
  reply.ended = true
  store(reply, text)
  if (!reply.historyEntry) reply.h.setText(text)
  if (!hasUnplayed(reply)) player.done(reply)
  SPK.sync()
}

/** The cloud has said all of it. */
export function closeReply(reply: LiveReply, text: string | undefined): void {
  endReply(reply, text || reply.txt)
  reply.closed = true
  void reply.decChain.then(() => combine(reply))
}

/** Another thread is on screen now. The books of other threads take up what is still to come of these replies. */
export function leaveThread(): void {
  if (playerBusy()) markAudioMaybeWedged()
  stopPlayback('brain_switch')
  for (const reply of allLives().filter(({ closed, urls }) => !closed && urls.length > 0)) {
    // The sentence under way will reach the books with its own words.
    const text = reply.txt.slice(0, reply.sentence.open ? reply.sentence.textFrom : undefined)
    endReply(reply, text)
    const stored = hist.findLast((entry) => isEntryOf(reply, entry))
    if (stored) OTV.adopt(reply.brain, reply.turn, entryUrls(stored), shownText(stored))
  }
  retire(allLives())
}

function store(reply: LiveReply, text: string): void {
  const { brain, turn, rid, urls } = reply
  if (!rid && (urls.length === 0 || isFiller(turn))) return
  // Its beginning may have been spoken while another thread was open.
  const merged = !reply.stored && OTV.merge(brain, turn, urls, text, rid)
  const known = hist.findLast((entry) => isEntryOf(reply, entry))
  if (known) {
    if (!known.seq) complete(known, reply, merged ? shownText(known) : text)
    redrawEntries((entry) => entry === known)
  } else if (!persistLiveReplyRid(reply, text, brain, hist, (entry) => keep(entry, reply))) {
    keep({ r: 'cc', kind: 'voice', urls: [...urls], text, brain }, reply)
  }
}

/** The bubble stays where it stands, with the time at which it appeared. */
function keep(entry: HistEntry, reply: LiveReply): void {
  entry.ts = reply.startedAt
  Object.assign(reply, { historyEntry: entry, stored: true })
  reply.h.setText(entry.text)
  leave(reply.time)
  addLive(entry, reply.h.bubble)
}

function complete(entry: HistEntry, reply: LiveReply, text: string): void {
  const urls = [...new Set([...entryUrls(entry), ...reply.urls])]
  entry.text = reply.stored ? text : joinText(shownText(entry), text)
  if (urls.length > 0) Object.assign(entry, { kind: 'voice', urls })
  if (reply.rid) entry.rid = reply.rid
  saveHist()
}

/** Only the whole reply is kept for replay and has its length remembered. Anything less is played from its files. */
function combine({ h, bufs, urls, lostFrom, historyEntry }: LiveReply): void {
  if (historyEntry && !sameFiles(entryUrls(historyEntry), urls)) return
  const buffers = bufs.flatMap(({ buffer }) => buffer ?? [])
  const oneRate = buffers.every(({ sampleRate }) => sampleRate === buffers[0]?.sampleRate)
  if (lostFrom === Infinity && oneRate && h.el.isConnected) h.setBuffer(concatBuffers(buffers))
}
