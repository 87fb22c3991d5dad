/** Every frame from the cloud enters here and goes to exactly one handler. */

import { frames as agentFrames } from '@/app/agents'
import { frames as settingsFrames } from '@/app/brain-settings'
import { frames as replyFrames } from '@/app/reply-frames'
import { frames as sendFrames } from '@/app/text-send'
import { activeBrain, frames as threadFrames } from '@/app/thread'
import { noteVoiceAckFrame } from '@/app/voice-send'
import { absUrl } from '@/net/backend'
import { admitReplyFrame } from '@/ui/reply-stop'
import { isRecord, parseJson } from '@/util/read'
import type { Down, DownFrame, DownName, FrameHandlers } from '@/wire/types'
import { frames as rootFrames } from './frames'

/** Without a prototype, so that a frame of type "constructor" finds nothing. */
const FRAME_HANDLERS: FrameHandlers = Object.assign(
  Object.create(null),
  rootFrames,
  replyFrames,
  threadFrames,
  sendFrames,
  agentFrames,
  settingsFrames,
)

/** `parsed` is the transport's own reading of the text, so that a large frame is parsed once. */
export function onMsg({ data }: { data: unknown }, parsed?: DownFrame | null): void {
  if (typeof data !== 'string') return
  const frame = parsed ?? parseJson(data)
  if (!isFrame(frame)) return
  // Any frame that names a sent line ends the wait for it, whether or not it has a handler.
  noteVoiceAckFrame(frame)
  makeAddressesAbsolute(frame)
  if (typeof frame.type === 'string') handle(frame)
}

function handle<Name extends DownName>(frame: Down<Name>): void {
  const handler = FRAME_HANDLERS[frame.type]
  if (handler && admitReplyFrame(frame, activeBrain)) handler(frame)
}

/** The contract promises the fields; each handler checks those it relies on. */
function isFrame(value: unknown): value is DownFrame & Record<string, unknown> {
  return isRecord(value)
}

/** Inside the shells the page's origin is not the service's. */
function makeAddressesAbsolute(frame: Record<string, unknown>): void {
  if (frame.url) frame.url = absolute(frame.url)
  if (frame.voiceUrl) frame.voiceUrl = absolute(frame.voiceUrl)
  if (Array.isArray(frame.urls)) frame.urls = frame.urls.map(absolute)
}

function absolute(address: unknown): unknown {
  return typeof address === 'string' ? absUrl(address) : address
}
