/** One typed line: sent or parked first, and only then drawn and stored. */

import { connAccepted } from '@/net/conn-epoch'
import { newClientMessageId } from '@/net/message-id'
import { outboxAdd, outboxHasWaiting, outboxRelease, outboxTrack } from '@/net/outbox'
import { connect, deviceTz, getReadyState, getTransportOwner, probeAlive } from '@/net/ws'
import { clearQuote } from '@/ui/hist-tools'
import type { MsgFate } from '@/ui/msg-fate'
import { SFX } from '@/ui/sfx'
import { chatHidden } from '@/ui/tabnav'
import type { HistEntry } from '@/util/hist-entry'
import { watchIdentity } from '@/util/identity'
import { isUnconfirmed } from '@/util/lost-lines'
import { FRAME } from '@/wire/frames'
import type { QuoteRef, ThreadId, Up } from '@/wire/types'
import { wsSendForCurrentIdentity } from '../account'
import { addLive, hist, pickThreadLocal, uplinkBrain } from '../thread'

export interface LineDeps {
  MF: MsgFate
  /** Says that a connection is wanted. */
  ensureSession(): void
}

export interface Line {
  cmid: string
  brain: ThreadId
  text: string
  quote?: QuoteRef
}

const TEXT_ACK_MS = 8000

/** One line at a time: while this is set, further presses are ignored. */
export let textSendPending = false
/** Its words. */
export let textInFlight = ''
let deps: LineDeps

export function initLine(given: LineDeps): void {
  deps = given
}

/** True when the line went out or waits in the outbox. The composer is the caller's business. */
export async function sendTextLine(text: string, quote?: QuoteRef): Promise<boolean> {
  if (!text || textSendPending) return false
  deps.ensureSession()
  const samePerson = watchIdentity()
  const line = { cmid: newClientMessageId(), brain: uplinkBrain(), text, ...(quote && { quote }) }
  const frame = textFrame(line, Date.now())
  const parked = mustWait(line.brain)
  textSendPending = true
  textInFlight = text
  try {
    const accepted = parked || (await wsSendForCurrentIdentity(frame))
    if (!accepted || !samePerson()) return false
    keep(line, frame, parked)
    return true
  } finally {
    if (samePerson()) releaseLine()
  }
}

export function releaseLine(): void {
  textSendPending = false
  textInFlight = ''
}

export function textFrame({ cmid, brain, text, quote }: Line, createdAt: number): Up<'text'> {
  return {
    type: FRAME.TEXT,
    text,
    clientMessageId: cmid,
    brain,
    kind: 'text',
    clientCreatedAt: createdAt,
    tz: deviceTz(),
    ...(quote && { quote }),
  }
}

/** Marks nothing: a dead line is replaced, and the new one's first history decides. */
export function watchTextAck(line: HistEntry): void {
  setTimeout(() => {
    if (isUnconfirmed(line) && !line.fail && hist.includes(line)) probeAlive()
  }, TEXT_ACK_MS)
}

/** Also on a line that stands, while earlier inputs have yet to go out: nothing overtakes. */
function mustWait(thread: ThreadId): boolean {
  return outboxHasWaiting(thread) || (getTransportOwner() === 'web' && !connAccepted())
}

function keep(line: Line, frame: Up<'text'>, parked: boolean): void {
  const { cmid, brain, text, quote } = line
  SFX.sendText()
  if (quote) clearQuote(brain)
  // The composer also stands under the list, where a line would seem to vanish.
  if (chatHidden()) pickThreadLocal(brain)
  const entry: HistEntry = { r: 'me', kind: 'text', ...line }
  deps.MF.track(cmid, addLive(entry), brain, text)

  const record = { cmid, kind: 'text', brain, payload: frame, quote } as const
  if (parked) {
    outboxAdd(record)
    // It gets its mark, unless what held the others back has gone without our hearing of it.
    outboxRelease()
    if (getReadyState() !== WebSocket.OPEN) void connect()
  } else {
    outboxTrack(record)
    watchTextAck(entry)
  }
}
