/** Every frame from the cloud enters here and goes to exactly one handler. */

import { frames as agentFrames } from '@/app/agents'
import { frames as settingsFrames } from '@/app/brain-settings'
import { frames as replyFrames } from '@/app/reply-frames'
import { frames as sendFrames } from '@/app/text-send'
import { activeBrain, frames as threadFrames } from '@/app/thread'
import { absUrl } from '@/net/backend'
import { bumpConnEpoch } from '@/net/conn-epoch'
import { outboxNoteHistory, outboxOnReady } from '@/net/outbox'
import { syncSendMode } from '@/ui/reply-stop'
import { asText } from '@/util/read'
import { readFrame } from '@/util/read-frame'
import { admitReplyFrame } from '@/util/stopped-turns'
import { FRAME } from '@/wire/frames'
import type { Down, DownFrame, HandledName } from '@/wire/types'
import { uplink } from './blocks'
import { frames as rootFrames } from './frames'
import { addHandlers, FRAME_HANDLERS, inTurn } from './in-turn'
import { awaitsBlock } from './late'

/** The first screen's handlers. A late block brings its own. */
export function wireDispatch(): void {
  addHandlers(rootFrames, replyFrames, threadFrames, sendFrames, agentFrames, settingsFrames)
}

/** `parsed` is the transport's own reading of the text, so that a large frame is parsed once. */
export function onMsg({ data }: { data: unknown }, parsed?: DownFrame | null): void {
  const frame = parsed ?? readFrame(data)
  if (!frame) return
  if (frame.type === FRAME.READY) {
    bumpConnEpoch()
    outboxOnReady(frame)
  }
  if (frame.type === FRAME.HISTORY) outboxNoteHistory(frame)
  // Any frame that names a spoken message ends the wait for it, whether or not it has a handler.
  uplink.now?.noteVoiceAckFrame(frame)
  makeAddressesAbsolute(frame)
  inTurn(
    () => handle(frame),
    () => awaitsBlock(frame.type),
  )
}

function handle(frame: DownFrame): void {
  if (hasHandler(frame) && admitReplyFrame(frame, activeBrain)) callHandler(frame)
  syncSendMode()
}

function hasHandler(frame: DownFrame): frame is Down<HandledName> {
  return frame.type in FRAME_HANDLERS
}

function callHandler<Name extends HandledName>(frame: Down<Name>): void {
  FRAME_HANDLERS[frame.type]?.(frame)
}

/** Inside the shells the page's origin is not the service's. */
function makeAddressesAbsolute(frame: { type: string; url?: unknown; voiceUrl?: unknown; urls?: unknown }): void {
  if (typeof frame.url === 'string') frame.url &&= absUrl(frame.url)
  if (typeof frame.voiceUrl === 'string') frame.voiceUrl &&= absUrl(frame.voiceUrl)
  if (Array.isArray(frame.urls)) frame.urls = frame.urls.map((url) => absUrl(asText(url)))
}
