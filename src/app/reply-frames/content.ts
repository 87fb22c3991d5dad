/**
 * What a reply says. It is stored for any thread and drawn for the open one, each piece as a bubble of its own.
 * There is no player yet, so a spoken reply leaves its words.
 */

import { t } from '@/i18n'
import { announce, stamp, textBubble } from '@/ui/bubble'
import { renderIncomingFile } from '@/ui/incoming-file'
import { spokenText } from '@/ui/mdrender'
import { sameThread } from '@/util/brain-id'
import type { HistEntry } from '@/util/hist-entry'
import { asText } from '@/util/read'
import { FRAME } from '@/wire/frames'
import type { Down, FrameHandlers, ThreadId } from '@/wire/types'
import { beginSpeak } from '../head-status'
import { activeBrain, dropDupNarrationDom, noteNewReply, pushHist } from '../thread'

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
    return spokenText(bubble)
  })
}

function onFile({ brain, url, name, mime }: Down<'file'>): void {
  const kind = (['image', 'video'] as const).find((media) => asText(mime).startsWith(`${media}/`)) ?? 'file'
  deliver(brain || activeBrain, { kind, url, name, mime }, () => {
    renderIncomingFile({ url, name, mime })
    return name || t('file.default')
  })
}

/** `draw` gives the words for a screen reader. */
function deliver(thread: ThreadId, piece: Omit<HistEntry, 'r'>, draw: () => string): void {
  if (sameThread(thread, activeBrain)) {
    tones.receive()
    announce(draw())
    stamp('cc', Date.now())
  }
  pushHist({ r: 'cc', brain: thread, ...piece })
  noteNewReply(thread, true)
}
