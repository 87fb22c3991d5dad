/** The two ways out of the tray: uploaded and named in a frame of their own, or taken along by a spoken message. */

import { t } from '@/i18n'
import { uplinkBrain } from '@/net/active-brain'
import { connAccepted } from '@/net/conn-epoch'
import { newClientMessageId } from '@/net/message-id'
import { outboxAdd, outboxHasWaiting, outboxRelease, outboxTrack } from '@/net/outbox'
import { type SentFile, type UploadedFile, type UploadOptions, uploadStagedItems } from '@/net/upload'
import { deviceTz, getReadyState, wsSendConfirmed } from '@/net/ws'
import { isAgentThread } from '@/util/brain-id'
import type { HistEntry } from '@/util/hist-entry'
import { mediaKindOf, tooBigForUpload, UPLOAD_MAX_MB } from '@/util/upload-rules'
import { FRAME } from '@/wire/frames'
import type { ThreadId, Up } from '@/wire/types'
import { pinInNextFrame, stamp } from '../bubble'
import { leave, onLogChange, reside } from '../log-patch'
import { hideToast, setError, toast } from '../notify'
import { type AttachBubbleView, drawAttachBubble, handOver, releaseDeparted } from './bubble'
import * as tray from './tray'

export interface StagedDeps extends tray.TrayDeps {
  /** Not signed in, no consent, or the thread is being cleared. Each gate speaks for itself. */
  isGated(thread: ThreadId): boolean
  /** Says that a connection is wanted, and brings the conversation into view. */
  beginSend(thread: ThreadId): void
  /** Stores and draws an entry, unless the server's copy came first. */
  pushHist(entry: HistEntry): void
}

interface Batch {
  thread: ThreadId
  requests: Set<XMLHttpRequest>
  calledOff?: boolean
}

const CAPTION_KEPT_MAX = 8000

let deps: StagedDeps
/** The typed send that is uploading. */
let uploading: Batch | undefined

export function initStaged(given: StagedDeps): void {
  deps = given
  tray.initTray(given)
  onLogChange(releaseDeparted)
}

/** Sends the open thread's tray under this caption. True only when the transport took the frame. */
export async function flushStaged(caption: string): Promise<boolean> {
  const thread = uplinkBrain()
  const items = tray.trayOf(thread)
  const files = items.map(({ file }) => file)
  if (deps.isGated(thread) || items.length === 0) return false
  if (tray.sending) {
    toast(t('attach.uploading'))
    return false
  }
  if (files.some(tooBigForUpload)) return refuse(t('attach.too_big', { mb: UPLOAD_MAX_MB }))

  deps.beginSend(thread)
  tray.setSending(items)
  const view = drawAttachBubble(files, caption, thread)
  const time = stamp('me', Date.now())
  reside(time, 'here', thread)
  pinInNextFrame(true)
  toast(t('attach.uploading'))
  try {
    const sent = await uploadAndSend(files, caption, thread, view)
    if (sent) {
      tray.removeStaged(items, thread)
      tray.releaseStagedItems(items)
    }
    return sent
  } finally {
    view.remove()
    leave(time)
    if (tray.sending === items) tray.setSending(undefined)
  }
}

/** The person has cleared the thread. Files that have not left stay in its tray. */
export function callOffUpload(thread: ThreadId): void {
  if (!uploading || uploading.thread !== thread) return
  uploading.calledOff = true
  for (const request of uploading.requests) request.abort()
}

/** Hands the thread's tray to a message spoken to it. What is over the limit stays, and is reported only once. */
export function takeStagedForVoice(thread: ThreadId): tray.TrayTake | undefined {
  const staged = tray.trayOf(thread)
  if (staged.length === 0 || deps.isGated(thread) || tray.sending?.some((item) => staged.includes(item)))
    return undefined
  const items = staged.filter(({ file }) => !tooBigForUpload(file))
  const untold = staged.filter(({ file, bigSaid }) => tooBigForUpload(file) && !bigSaid)
  if (items.length === 0 && untold.length === 0) return undefined
  for (const item of untold) item.bigSaid = true
  tray.removeStaged(items, thread)
  return { items, big: untold.length, identity: tray.identityGeneration }
}

export function uploadForRide(
  { identity }: tray.TrayTake,
  files: readonly File[],
  onProgress: (fraction: number) => void,
  options?: UploadOptions,
) {
  return uploadStagedItems(files, () => identity === tray.identityGeneration, onProgress, options)
}

/** Turns the files of a message that has gone out into entries, one each, with the caption under the last. */
export function commitVoiceFiles(
  uploaded: readonly (SentFile & { picked?: File })[],
  brain: ThreadId,
  caption = '',
): void {
  for (const file of uploaded) {
    const { url, name, mime } = file
    const text = file === uploaded.at(-1) && caption.slice(0, CAPTION_KEPT_MAX)
    const entry: HistEntry = { r: 'me', kind: mediaKindOf(mime), url, name, mime, brain, ...(text && { text }) }
    handOver(file, () => deps.pushHist(entry))
  }
}

async function uploadAndSend(files: File[], caption: string, thread: ThreadId, view: AttachBubbleView) {
  const identity = tray.identityGeneration
  const live = () => identity === tray.identityGeneration
  const batch: Batch = { thread, requests: new Set() }
  uploading = batch
  const isWanted = () => live() && !batch.calledOff
  const upload = uploadStagedItems(files, isWanted, view.setPct, { pool: batch.requests })
  const { uploaded, failed, authFailed } = await upload
  if (uploading === batch) uploading = undefined
  if (!isWanted()) return false
  hideToast()
  if (uploaded.length === 0) return refuse(t(authFailed ? 'attach.upload_auth_fail' : 'attach.upload_fail'))

  view.prog.remove()
  if (!(await sendAndKeep(uploaded, caption, thread)) || !live()) return false
  commitVoiceFiles(uploaded, thread, caption)
  // Now that their bubble stands: they go out if they can, or get the mark of what waits.
  outboxRelease()
  const outcome = outboxHasWaiting() ? t('outbox.waiting') : t('attach.uploaded')
  toast(failed > 0 ? t('attach.some_failed', { n: failed }) : outcome)
  return true
}

/** A line that only looks open takes the frame too, so the outbox keeps it until the cloud has answered. */
async function sendAndKeep(uploaded: UploadedFile[], caption: string, brain: ThreadId): Promise<boolean> {
  const cmid = newClientMessageId()
  const payload = fileFrame(uploaded, caption, brain, cmid)
  const input = { cmid, kind: 'file', brain, payload, url: uploaded.at(-1)?.url } as const
  if (getReadyState() === WebSocket.OPEN && (!connAccepted() || outboxHasWaiting())) {
    outboxAdd(input)
    return true
  }
  const sent = await wsSendConfirmed(payload)
  if (sent) outboxTrack(input)
  return sent
}

/** Older clouds read only the form with one file. */
function fileFrame(
  uploaded: UploadedFile[],
  caption: string,
  brain: ThreadId,
  clientMessageId: string,
): Up<'user_file'> {
  const files = uploaded.map(({ path, name, mime }) => ({ path, name, mime }))
  return {
    type: FRAME.USER_FILE,
    ...(files.length === 1 ? files[0] : { files }),
    caption,
    clientMessageId,
    tz: deviceTz(),
    ...((brain === 'assistant' || isAgentThread(brain)) && { brain }),
  }
}

function refuse(reason: string): false {
  setError(reason)
  return false
}
