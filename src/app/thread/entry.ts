/** Draws one history entry at the end of the log: work, receipts, thinking, the message itself, its time. */

import { appendAboveResidents, appendNote, isNoticeKind, rawTextOf, setStamp, stamp, textBubble } from '@/ui/bubble'
import { compactMarkEl } from '@/ui/compact-mark'
import { quoteBlock, tagBubble } from '@/ui/hist-tools'
import { mediaBubble } from '@/ui/incoming-file'
import { paintQueueMark } from '@/ui/msg-fate'
import { receiptsEl } from '@/ui/receipts'
import { sendWaitEl, unsentEl } from '@/ui/send-wait'
import { appendThinkFold } from '@/ui/think-fold'
import { drawSilentVoice } from '@/ui/voice-bubble'
import { attempt } from '@/util/attempt'
import { entryUrls, type HistEntry, shownText, trimmedText } from '@/util/hist-entry'
import { isRecord } from '@/util/read'
import { isMediaKind, seqOf } from '@/viewcore/chat-list'
import { deps } from './deps'
import { wasLineStopped } from './stopped-lines'

/** What other blocks know how to draw. Until such a block is here, its entries are shown in plain words. */
export interface EntryViews {
  /** May hand back the bubble that the entry `had`, or a resident: either then stays attached. */
  voice(entry: HistEntry, had?: HTMLElement): HTMLElement
  media(entry: HistEntry): HTMLElement
  work(entry: HistEntry): HTMLElement | undefined
  receipts(entry: HistEntry): HTMLElement | undefined
  compact(entry: HistEntry): HTMLElement
}

interface Drawing {
  /** Plays the entrance animation; old messages stand still. */
  entering: boolean
  /** What showed the entry until now. */
  had?: Element[]
  /** Stands in the log already, and is the entry's bubble from now on. */
  bubble?: HTMLElement
}

export const views: EntryViews = {
  voice: drawSilentVoice,
  media: mediaBubble,
  work: () => undefined,
  receipts: receiptsEl,
  compact: compactMarkEl,
}

export const NEEDS_VIEW: Record<keyof EntryViews, (entry: HistEntry) => boolean> = {
  voice: ({ kind }) => kind === 'voice',
  media: ({ kind }) => isMediaKind(kind),
  work: ({ work, codeChecks }) => Boolean(work || codeChecks),
  receipts: ({ receipts }) => Boolean(receipts),
  compact: ({ kind }) => kind === 'compact' || kind === 'compact_fail',
}

/** The view that made a voice bubble; a later view must not be handed the work of an earlier one. */
const madeBy = new WeakMap<Element, EntryViews['voice']>()

/** Gives the entry's nodes from top to bottom. */
export function renderEntry(entry: HistEntry, drawing: Drawing): Element[] {
  const nodes = [block('work', entry), block('receipts', entry)]
  if (drawing.bubble || trimmedText(entry) || entryUrls(entry).length > 0) {
    nodes.push(appendThinkFold(entry), ...renderBody(entry, drawing))
  }
  return nodes.filter((node) => node !== undefined)
}

/** A message takes the cloud's number and time where it stands. Its entrance is over. */
export function restamp(entry: HistEntry, nodes: Element[]): void {
  const el = bubbleIn(nodes)
  if (!el) return
  tagBubble(el, entry)
  el.classList.add('ew-noenter')
  const time = nodes.find((node) => node.matches('.time'))
  if (time && entry.ts) setStamp(time, entry.ts)
}

export function bubbleIn(nodes: Element[]): HTMLElement | undefined {
  return nodes.find((node): node is HTMLElement => node.matches('.bubble'))
}

function renderBody(entry: HistEntry, drawing: Drawing): HTMLElement[] {
  if (NEEDS_VIEW.compact(entry)) return [appendAboveResidents(views.compact(entry))]
  if (isNoticeKind(entry.kind)) return [appendNote(entry)]

  const side = entry.r === 'me' ? 'me' : 'cc'
  const el = drawing.bubble ?? messageBubble(entry, side, drawing.had)
  if (!el.parentNode) appendAboveResidents(el)
  if (NEEDS_VIEW.voice(entry)) madeBy.set(el, views.voice)
  tagBubble(el, entry)
  // The delivery ledger finds the line by it, also among equal sentences.
  if (entry.cmid) el.dataset.mf = entry.cmid
  if (!drawing.entering) el.classList.add('ew-noenter')
  const mark = side === 'me' && queueMarkOf(entry)
  if (mark) paintQueueMark(el, mark)
  if (entry.quote && isRecord(entry.quote) && !el.querySelector('.qblk')) el.prepend(quoteBlock(entry.quote))
  return entry.ts ? [el, stamp(side, entry.ts)] : [el]
}

function queueMarkOf({ recalled, cmid, edited }: HistEntry) {
  if (recalled) return 'recalled'
  return wasLineStopped(cmid) ? 'stopped' : edited && 'edited'
}

function messageBubble(entry: HistEntry, side: string, had: Element[] = []): HTMLElement {
  if (NEEDS_VIEW.voice(entry))
    return views.voice(entry, bubbleIn(had.filter((node) => madeBy.get(node) === views.voice)))

  const el = NEEDS_VIEW.media(entry) ? views.media(entry) : wordsBubble(entry, side, had)
  if (side !== 'me' || seqOf(entry)) return el
  if (entry.fail && entry.pend) deps.markTextSendFailed(el, entry)
  else if (entry.wait) el.append(unsentEl(sendWaitEl()))
  return el
}

function wordsBubble(entry: HistEntry, side: string, had: Element[]): HTMLElement {
  // A reply that was heard live and now gains its work keeps its words, and whatever is selected in them.
  const heard = side === 'cc' && entry.work ? bubbleIn(had.slice(0, 1)) : undefined
  return heard && rawTextOf(heard) === shownText(entry) ? heard : textBubble(side, shownText(entry))
}

function block(name: 'work' | 'receipts', entry: HistEntry): HTMLElement | undefined {
  const el = NEEDS_VIEW[name](entry) ? attempt('thread', () => views[name](entry)) : undefined
  return el && appendAboveResidents(el)
}
