/** What a reply says. It is stored for any thread and drawn for the open one, each piece as a bubble of its own. */

import { activeBrain, isOpenThread } from '@/net/active-brain'
import { announce } from '@/ui/bubble'
import { spokenText } from '@/ui/mdrender'
import type { HistEntry } from '@/util/hist-entry'
import { asText } from '@/util/read'
import { mediaKindOf } from '@/util/upload-rules'
import { FRAME } from '@/wire/frames'
import type { Down, FrameHandlers, ThreadId } from '@/wire/types'
import { beginSpeak } from '../head-status'
import { addLive, dropDupNarrationDom, noteNewReply } from '../thread'

/** Pieces that follow each other faster than this just appear: a dozen entrances at once only cost frames. */
const BURST_MS = 120

let tones: { receive(): void }
let lastPieceAt = 0

export const contentFrames: FrameHandlers = {
  [FRAME.CCTEXT]: ({ brain, text }) => onWords(brain, { kind: 'text', text }),
  [FRAME.FILE]: onFile,
}

export function initContent(SFX: typeof tones): void {
  tones = SFX
}

function onWords(brain: ThreadId | undefined, piece: Omit<HistEntry, 'r'>): void {
  const thread = brain || activeBrain
  const text = asText(piece.text)
  beginSpeak(thread)
  if (!text.trim()) return
  if (isOpenThread(thread)) dropDupNarrationDom(text)
  deliver(thread, piece)
}

function onFile(frame: Down<'file'>): void {
  const file = { url: asText(frame.url), name: asText(frame.name), mime: asText(frame.mime) }
  const el = deliver(frame.brain || activeBrain, { kind: mediaKindOf(file.mime), ...file })?.querySelector('a.filechip')
  if (el) document.dispatchEvent(new CustomEvent('ew:file-arrived', { detail: { el } }))
}

function deliver(thread: ThreadId, piece: Omit<HistEntry, 'r'>): HTMLElement | undefined {
  const bubble = addLive({ r: 'cc', brain: thread, ...piece })
  if (bubble) {
    tones.receive()
    bubble.classList.toggle('ew-noenter', performance.now() - lastPieceAt < BURST_MS)
    lastPieceAt = performance.now()
    announce(spokenText(bubble))
  }
  noteNewReply(thread, true)
  return bubble
}
