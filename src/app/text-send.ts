/** One press of send: through the gates, then as an edit of a queued line, with attachments, or as a line of its own. */

import { newClientMessageId } from '@/net/message-id'
import { outboxAdd, outboxClear, outboxDrop, outboxInputAck, outboxRelease } from '@/net/outbox'
import {
  composerText,
  initComposer,
  lendFromComposer,
  resetComposer,
  returnToComposer,
  takeFromComposer,
} from '@/ui/composer'
import { clearQuote, peekQuote } from '@/ui/hist-tools'
import { SFX } from '@/ui/sfx'
import { chatHidden } from '@/ui/tabnav'
import { attemptAsync } from '@/util/attempt'
import { watchIdentity } from '@/util/identity'
import { fitsOneMessage } from '@/util/kept-text'
import { onWipe } from '@/util/wipe'
import { FRAME } from '@/wire/frames'
import type { FrameHandlers, ThreadId } from '@/wire/types'
import { onChatLeft, onChatShown } from './chat-shown'
import { type ClearDeps, initClear, onSessionReset } from './text-send/clear'
import { isGated } from './text-send/gate'
import { initLine, type LineDeps, releaseLine, sendTextLine, textInFlight } from './text-send/line'
import { registerTextOutbox } from './text-send/outbox-kind'
import {
  cancelQueueEdit,
  forgetQueueOps,
  initQueueOps,
  keepWordsInThread,
  onQueueOpResult,
  type QueueOpsDeps,
  sendQueueEdit,
} from './text-send/queue-ops'
import { pickThreadLocal, uplinkBrain } from './thread'

export { judgeTextsAfterSnapshot, markOrphanedLines } from './text-send/after-reconnect'
export {
  blockIfSessionResetPending,
  cancelPendingSessionResets,
  clearNativeHydratedSessionReset,
  isResetPending,
  pendingResets,
  setNativeHydratedSessionReset,
} from './text-send/clear'
export { textSendPending } from './text-send/line'
export { markStopped } from './text-send/mark'
export { keepWordsInThread, onQueueAction } from './text-send/queue-ops'
export { markTextSendFailed } from './text-send/retry'

export interface TextSendDeps extends LineDeps, QueueOpsDeps, ClearDeps {
  ta: HTMLTextAreaElement
  sendBtn: HTMLElement
  /** True only while the menu has a row to choose. */
  slashMenuOpen(): boolean
  hasStaged(): boolean
  /** Sends the thread's tray under these words; true when it went out. */
  flushStaged(words: string, thread: ThreadId, cmid: string): Promise<boolean>
}

const COMPACT_LINE = '/compact'

let deps: TextSendDeps

export const frames: FrameHandlers = {
  [FRAME.INPUT_ACK]: outboxInputAck,
  [FRAME.QUEUE_OP_RESULT]: onQueueOpResult,
  [FRAME.SESSION_RESET]: onSessionReset,
}

export function initTextSend(given: TextSendDeps): void {
  deps = given
  initLine(given)
  initQueueOps(given)
  initClear(given)
  registerTextOutbox(given.MF)
  onChatLeft(keepWordsInThread)
  onChatShown(keepWordsInThread)
  initComposer({
    ta: given.ta,
    sendBtn: given.sendBtn,
    onSend: () => void sendText(),
    onEscape: cancelQueueEdit,
    enterIsTaken: given.slashMenuOpen,
  })
}

/** The composer keeps its text until the line is on its way, so a refusal loses nothing. */
export async function sendText(): Promise<void> {
  if (isGated(() => void sendText())) return
  const text = composerText().trim()
  if (sendQueueEdit(text)) return
  if (deps.hasStaged() || !fitsOneMessage(text)) void sendWithAttachments()
  else await sendFromComposer(text)
}

/** The native field empties itself on send, and must not get the line back while that is on its way. */
export function draftForNative(): string {
  return composerText().trim() === textInFlight && textInFlight ? '' : composerText()
}

/** What the compact keys do: an ordinary line, which the cloud queues behind running work like any other. */
export function sendCompactLine(): void {
  sendPastDraft(COMPACT_LINE)
}

/** Sends a line that nobody has typed. What is being written stays in the field. */
export function sendPastDraft(text: string): void {
  if (!isGated(() => sendPastDraft(text))) void sendTextLine(text).then((sent) => sent && takeFromComposer(text))
}

/** Nothing that one person typed is sent by, or shown to, the next. */
export function resetForIdentity(): void {
  releaseLine()
  forgetQueueOps()
  resetComposer()
  outboxClear()
}
onWipe('typed sends and outbox', resetForIdentity)

async function sendFromComposer(text: string): Promise<void> {
  const samePerson = watchIdentity()
  const thread = uplinkBrain()
  const sent = await sendTextLine(text, peekQuote() ?? undefined)
  if (sent) takeFromComposer(text)
  // The native field empties itself, and the next line may be in it by now. The page's own still has the words.
  else if (window.__uvraNativeSurfaceLive && samePerson() && composerText().trim() !== text)
    returnToComposer(text, thread)
}

/** The code of attachments may still be on its way. Everything is settled before that. */
async function sendWithAttachments(): Promise<void> {
  const thread = uplinkBrain()
  const cmid = newClientMessageId()
  const caption = lendFromComposer(thread)
  // The frame that names files has no place for a quote, so it goes along in the words.
  const quote = peekQuote()
  const words = quote ? `${quote.text.replace(/^/gm, '> ')}\n\n${caption.text}` : caption.text
  SFX.sendText()
  // The composer also stands under the list, where the files would seem to vanish.
  if (chatHidden()) pickThreadLocal(thread)
  // What is written next to the same thread leaves after it.
  outboxAdd({ cmid, kind: 'file', brain: thread, uploading: true })
  const sent = (await attemptAsync('attachments', () => deps.flushStaged(words, thread, cmid))) === true
  if (sent && quote === peekQuote(thread)) clearQuote(thread)
  if (!sent) outboxDrop(cmid)
  outboxRelease()
  caption.settle(sent)
}
