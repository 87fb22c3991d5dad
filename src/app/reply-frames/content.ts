/** What a reply says. It is stored for any thread and drawn for the open one, each piece as a bubble of its own. */

import { activeBrain } from '@/net/active-brain'
import { announceReply } from '@/ui/bubble'
import { spokenText } from '@/ui/mdrender'
import { SFX } from '@/ui/sfx'
import type { HistEntry } from '@/util/hist-entry'
import { mediaKindOf } from '@/util/upload-rules'
import { FRAME } from '@/wire/frames'
import type { Down, FrameHandlers, ThreadId } from '@/wire/types'
import { beginSpeak } from '../head-status'
import { addLive, noteNewReply } from '../thread'

export interface ContentDeps {
  /** The agent's live narration gives way to its reply. */
  liveSayReply(thread: ThreadId, frame: Down<'cctext'>): void
}

/** Pieces that follow each other faster than this just appear: a dozen entrances at once only cost frames. */
const BURST_MS = 120

let deps: ContentDeps
let lastPieceAt = 0

export const contentFrames: FrameHandlers = {
  [FRAME.CCTEXT]: onWords,
  [FRAME.FILE]: onFile,
}

export function initContent(record: ContentDeps): void {
  deps = record
}

function onWords(frame: Down<'cctext'>): void {
  const thread = frame.brain || activeBrain
  const { text = '' } = frame
  deps.liveSayReply(thread, frame)
  beginSpeak(thread)
  if (!text.trim()) return
  deliver(thread, { kind: 'text', text })
}

function onFile({ brain, url = '', name = '', mime = '' }: Down<'file'>): void {
  const bubble = deliver(brain || activeBrain, { kind: mediaKindOf(mime), url, name, mime })
  const el = bubble?.querySelector('a.filechip')
  if (el) document.dispatchEvent(new CustomEvent('ew:file-arrived', { detail: { el } }))
}

function deliver(thread: ThreadId, piece: Omit<HistEntry, 'r'>): HTMLElement | undefined {
  const bubble = addLive({ r: 'cc', brain: thread, ...piece })
  if (bubble) {
    SFX.receive()
    bubble.classList.toggle('ew-noenter', performance.now() - lastPieceAt < BURST_MS)
    lastPieceAt = performance.now()
    announceReply(spokenText(bubble))
  }
  noteNewReply(thread, true)
  return bubble
}
