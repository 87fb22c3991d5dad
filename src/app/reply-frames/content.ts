/**
 * What a reply says. It is stored for any thread and drawn for the open one, each piece as a bubble of its own.
 * There is no player yet, so a spoken reply leaves its words.
 */

import { announce, stamp, textBubble } from '@/ui/bubble'
import { tagBubble } from '@/ui/hist-tools'
import { renderIncomingFile } from '@/ui/incoming-file'
import { spokenText } from '@/ui/mdrender'
import { sameThread } from '@/util/brain-id'
import type { HistEntry } from '@/util/hist-entry'
import { asText } from '@/util/read'
import { FRAME } from '@/wire/frames'
import type { Down, FrameHandlers, ThreadId } from '@/wire/types'
import { beginSpeak } from '../head-status'
import { activeBrain, dropDupNarrationDom, keepLiveBubble, noteNewReply, pushHist } from '../thread'

/** Pieces that follow each other faster than this just appear: a dozen entrances at once only cost frames. */
const BURST_MS = 120

let tones: { receive(): void }
let lastPieceAt = 0

export const contentFrames: FrameHandlers = {
  [FRAME.CCTEXT]: ({ brain, text }) => onWords(brain, { kind: 'text', text }),
  [FRAME.VOICE]: ({ brain, text, url }) => onWords(brain, { kind: 'voice', text, url }),
  [FRAME.VOICE_CHUNK]: ({ brain }) => beginSpeak(brain || activeBrain),
  [FRAME.VOICE_PCM_BEGIN]: ({ brain }) => beginSpeak(brain || activeBrain),
  [FRAME.VOICE_END]: ({ brain, text, rid }) => onWords(brain, { kind: 'text', text, rid }),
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
  deliver(thread, piece, () => {
    dropDupNarrationDom(text)
    const bubble = textBubble('cc', text)
    bubble.classList.toggle('ew-noenter', performance.now() - lastPieceAt < BURST_MS)
    lastPieceAt = performance.now()
    return bubble
  })
}

function onFile(frame: Down<'file'>): void {
  const file = { url: asText(frame.url), name: asText(frame.name), mime: asText(frame.mime) }
  const kind = (['image', 'video'] as const).find((media) => file.mime.startsWith(`${media}/`)) ?? 'file'
  deliver(frame.brain || activeBrain, { kind, ...file }, () => renderIncomingFile(file))
}

function deliver(thread: ThreadId, piece: Omit<HistEntry, 'r'>, draw: () => HTMLElement): void {
  const entry: HistEntry = { r: 'cc', brain: thread, ts: Date.now(), ...piece }
  pushHist(entry)
  if (sameThread(thread, activeBrain)) {
    tones.receive()
    const bubble = draw()
    tagBubble(bubble, entry)
    announce(spokenText(bubble))
    stamp('cc', Date.now())
    keepLiveBubble(entry, bubble)
  }
  noteNewReply(thread, true)
}
