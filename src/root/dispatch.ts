/** Every frame from the cloud enters here and goes to exactly one handler. */

import { frames as agentFrames } from '@/app/agents'
import { frames as settingsFrames } from '@/app/brain-settings'
import { frames as replyFrames } from '@/app/reply-frames'
import { frames as sendFrames } from '@/app/text-send'
import { activeBrain, frames as threadFrames } from '@/app/thread'
import { noteVoiceAckFrame } from '@/app/voice-send'
import { absUrl } from '@/net/backend'
import { admitReplyFrame } from '@/ui/reply-stop'
import { readFrame } from '@/util/read-frame'
import { FRAME } from '@/wire/frames'
import type { Down, DownFrame, DownName } from '@/wire/types'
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
  // Any frame that names a sent line ends the wait for it, whether or not it has a handler.
  noteVoiceAckFrame(frame)
  makeAddressesAbsolute(frame)
  // The heartbeat waits for nobody.
  if (frame.type === FRAME.PONG) handle(frame)
  else
    inTurn(
      () => handle(frame),
      () => awaitsBlock(frame.type),
    )
}

function handle<Name extends DownName>(frame: Down<Name>): void {
  const handler = FRAME_HANDLERS[frame.type]
  if (handler && admitReplyFrame(frame, activeBrain)) handler(frame)
}

/** Inside the shells the page's origin is not the service's. */
function makeAddressesAbsolute(frame: { type: string; url?: string; voiceUrl?: string; urls?: string[] }): void {
  frame.url &&= absUrl(frame.url)
  frame.voiceUrl &&= absUrl(frame.voiceUrl)
  frame.urls &&= frame.urls.map((url) => absUrl(url))
}
