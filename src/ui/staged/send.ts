/** The two ways out of the tray: uploaded and named in a frame of their own, or taken along by a spoken message. */

import { t } from '@/i18n'
import { connAccepted } from '@/net/conn-epoch'
import { outboxAdd, outboxEntry, outboxHasWaiting, outboxRelease, outboxTrack } from '@/net/outbox'
import { takenBack } from '@/net/outbox/shelf'
import { abortUploads, type SentFile, type UploadedFile, uploadStagedItems } from '@/net/upload'
import { deviceTz, getReadyState, getTransportOwner, wsSendConfirmed } from '@/net/ws'
import { isAgentThread } from '@/util/brain-id'
import type { HistEntry } from '@/util/hist-entry'
import { fitsOneMessage } from '@/util/kept-text'
import { mediaKindOf, tooBigForUpload, UPLOAD_MAX_MB } from '@/util/upload-rules'
import { FRAME } from '@/wire/frames'
import type { ThreadId, Up } from '@/wire/types'
import { pinInNextFrame, stamp } from '../bubble'
import { leave, onLogChange, reside } from '../log-patch'
import { hideToast, setError, toast } from '../notify'
import { type AttachBubbleView, drawAttachBubble, handOver, releaseDeparted } from './bubble'
import { textFile, textFiles } from './text-file'
import * as tray from './tray'

export interface StagedDeps extends tray.TrayDeps {
  /** Not signed in, no consent, or the thread is being cleared. Each gate speaks for itself. */
  isGated(thread: ThreadId): boolean
  /** Says that a connection is wanted. */
  ensureSession(): void
  /** The entry will stand above whatever is said from now on. */
  noteLive(entry: HistEntry): void
  /** Stores and draws an entry, unless the server's copy came first. */
  pushHist(entry: HistEntry): void
}

/** A typed send, from the tap until its frame has left. */
interface Batch {
  cmid: string
  thread: ThreadId
  files: readonly File[]
  caption: string
  /** One for each file. They have their places in the log before there is anything to store. */
  entries: HistEntry[]
  upload: AbortController
  /** It must not leave any more. What is kept returns to the tray. */
  stopped?: 'kept' | 'dropped'
}

let deps: StagedDeps
const underWay = new Set<Batch>()

export function initStaged(given: StagedDeps): void {
  deps = given
  tray.initTray(given)
  onLogChange(releaseDeparted)
}

/**
 * Sends the thread's tray under these words, which become a file themselves when they are too long for a message. True
 * only when the transport took the frame.
 */
export async function flushStaged(words: string, thread: ThreadId, cmid: string): Promise<boolean> {
  const items = tray.trayOf(thread)
  const isLong = !fitsOneMessage(words)
  const caption = isLong ? '' : words
  const files = items.map(({ file }) => file)
  if (isLong) files.push(textFile(words))
  if (deps.isGated(thread) || files.length === 0) return false
  if (files.length > tray.MAX_N) return refuse(t('attach.limit', { n: tray.MAX_N }))
  if (files.some(tooBigForUpload)) return refuse(t('attach.too_big', { mb: UPLOAD_MAX_MB }))

  deps.ensureSession()
  const identity = tray.identityGeneration
  const entries = files.map((): HistEntry => ({ r: 'me', brain: thread, ts: Date.now() }))
  const batch: Batch = { cmid, thread, files, caption, entries, upload: new AbortController() }
  underWay.add(batch)
  entries.forEach(deps.noteLive)
  tray.removeStaged(items, thread)
  const view = drawAttachBubble(files, caption, thread, () => stop(batch, 'dropped'))
  const time = stamp('me', Date.now())
  reside(time, 'here', thread)
  pinInNextFrame(true)
  toast(t(isLong ? 'attach.long_text' : 'attach.uploading'))
  let sent = false
  try {
    sent = await uploadAndSend(batch, view)
    return sent
  } finally {
    underWay.delete(batch)
    view.remove()
    leave(time)
    if (sent || batch.stopped === 'dropped') tray.releaseStagedItems(items)
    else tray.restoreStaged(items, thread, identity)
  }
}

/** Files that would not outlive the page. */
export function hasUnsentFiles(): boolean {
  return underWay.size > 0 || tray.hasStagedAnywhere()
}

/** The thread was cleared, or without one: the person has withdrawn their consent. Files that have not left stay. */
export function callOffUpload(thread?: ThreadId): void {
  for (const batch of underWay) if (!thread || batch.thread === thread) stop(batch, 'kept')
  // Those that go with spoken words.
  if (!thread) abortUploads()
}

/** Hands the thread's tray to a message spoken to it. What is over the limit stays, and is reported only once. */
export function takeStagedForVoice(thread: ThreadId): tray.TrayTake | undefined {
  const staged = tray.trayOf(thread)
  if (staged.length === 0 || deps.isGated(thread)) return undefined
  const items = staged.filter(({ file }) => !tooBigForUpload(file))
  const untold = staged.filter(({ file, bigSaid }) => tooBigForUpload(file) && !bigSaid)
  if (items.length === 0 && untold.length === 0) return undefined
  for (const item of untold) item.bigSaid = true
  tray.removeStaged(items, thread)
  return { items, big: untold.length, identity: tray.identityGeneration }
}

/** Turns the files of a message that has gone out into entries, one each, with the caption under the last. */
export function commitVoiceFiles(
  uploaded: readonly (SentFile & { picked?: File; entry?: HistEntry })[],
  brain: ThreadId,
  caption = '',
): void {
  for (const file of uploaded) {
    const { url, name, mime } = file
    const text = file === uploaded.at(-1) && caption
    const said = { r: 'me', kind: mediaKindOf(mime), url, name, mime, brain, ...(text && { text }) } as const
    const entry: HistEntry = Object.assign(file.entry ?? {}, said)
    handOver(file, () => deps.pushHist(entry))
  }
}

function stop(batch: Batch, how: Batch['stopped']): void {
  batch.stopped = how
  hideToast()
  batch.upload.abort()
}

async function uploadAndSend(batch: Batch, view: AttachBubbleView): Promise<boolean> {
  const { cmid, thread, files, caption, entries, upload } = batch
  const identity = tray.identityGeneration
  const live = () => identity === tray.identityGeneration
  // Another tab may have taken it back with its whole thread.
  const isWanted = () => live() && !batch.stopped && !takenBack().has(cmid)
  // The bubble, the upload and the entries are a task each: in one, several photos would hold up a slow phone.
  await nextTask()
  if (!isWanted()) return false
  const { uploaded, failed, failedIdx, authFailed } = await uploadStagedItems(
    files,
    upload,
    view.setPct,
    () => isWanted() || upload.abort(),
  )
  await nextTask()
  if (!isWanted()) return false
  hideToast()
  // Nothing leaves without its words.
  if (uploaded.length === 0 || files.some((file, at) => textFiles.has(file) && failedIdx.includes(at)))
    return refuse(t(authFailed ? 'attach.upload_auth_fail' : 'attach.upload_fail'))

  view.prog.remove()
  if (deps.isGated(thread) || !(await sendAndKeep(batch, uploaded)) || !live()) return false
  const sent = uploaded.map((file) => ({ ...file, entry: entries[file.idx] }))
  commitVoiceFiles(sent, thread, caption)
  // Now that their bubble stands: they go out if they can, or get the mark of what waits.
  outboxRelease()
  const outcome = outboxEntry(cmid)?.state === 'unsent' ? t('outbox.waiting') : t('attach.uploaded')
  toast(failed > 0 ? t('attach.some_failed', { n: failed }) : outcome)
  return true
}

/**
 * A line that only looks open takes the frame too, so the outbox keeps it until the cloud has answered. During a native
 * call the page has no line of its own, and what waits leaves by the call's.
 */
async function sendAndKeep({ cmid, thread, caption }: Batch, uploaded: UploadedFile[]): Promise<boolean> {
  const payload = fileFrame(uploaded, caption, thread, cmid)
  const files = uploaded.map(({ path, name, mime, url }) => ({ path, name, mime, url }))
  const input = { cmid, kind: 'file', brain: thread, payload, files, url: files.at(-1)?.url, uploading: false } as const
  const inCall = getTransportOwner() === 'native'
  const mustWait = outboxHasWaiting(thread, cmid) || !(inCall || connAccepted())
  if (mustWait && (inCall || getReadyState() === WebSocket.OPEN)) {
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

/** Without a timer, which can take a minute while the app is out of sight. */
function nextTask(): Promise<unknown> {
  const { port1, port2 } = new MessageChannel()
  port2.postMessage(null)
  return new Promise((go) => {
    port1.onmessage = go
  }).finally(() => port1.close())
}

function refuse(reason: string): false {
  setError(reason)
  return false
}
