/**
 * Files that wait in the tray go along with what the user says, as one turn. They leave the tray at once and are
 * uploaded while the voice message waits; what does not make it comes back, and the words still go.
 */

import { t } from '@/i18n'
import { isOpenThread, uplinkBrain } from '@/net/active-brain'
import { outboxHoldUp } from '@/net/outbox'
import { type SentFile, TOO_LATE, type UploadedFile, uploadStagedItems } from '@/net/upload'
import { scrollBottom } from '@/ui/bubble'
import { mediaBubble } from '@/ui/incoming-file'
import { leave, type Place, reside } from '@/ui/log-patch'
import { hideToast, setError, toast } from '@/ui/notify'
import {
  commitVoiceFiles,
  drawAttachBubble,
  markTrayStayedOnce,
  releaseStagedItems,
  restoreStaged,
  takeStagedForVoice,
} from '@/ui/staged'
import { reportFailure } from '@/util/attempt'
import { mediaKindOf, rankWhy } from '@/util/upload-rules'
import { after } from '@/util/wait'
import type { ThreadId, Up, UploadFailure } from '@/wire/types'

export type RideFields = Pick<Up<'audio_start'>, 'files' | 'filesFailed' | 'filesFailedWhy'>

export interface VoiceRide {
  /** The uploads are over. Null when the ride was given up meanwhile, or went stale. Never fails. */
  ready: Promise<RideFields | null>
  /** What the message tells the cloud, from then on. */
  fields?: RideFields
  /** What has been uploaded for it. */
  files: readonly SentFile[]
  /** Nothing more may leave: the person has changed, or has withdrawn their consent. So the words stay, too. */
  stale: boolean
  /** Its files are entries of the thread. */
  committed: boolean
  /** Whether the message went out. One that did not keeps its files for the retry. */
  settle(ok: boolean): void
  /** Gives the ride up: its files return to the tray, unless they have gone out. */
  restoreAll(): void
}

const RIDE_CAP_MS = 120_000
const UPLOADING_TOAST_MS = 30_000
const NOTICE_MS = 9000

/** Null when the tray has nothing for this thread. Call it before the voice bubble is drawn, which stands below. */
export function beginVoiceRide(spokenTo: ThreadId, spokenAt?: number): VoiceRide | null {
  const brain = spokenTo || uplinkBrain()
  const take = takeStagedForVoice(brain)
  if (!take) return null
  const { items, big, identity } = take
  // What is written after the words arrives after them. A call's runtime sends them by a way of its own.
  const goOn = spokenAt ? outboxHoldUp(brain, spokenAt + 1) : () => {}
  const files = items.map(({ file }) => file)
  const upload = new AbortController()
  const view = files.length > 0 ? drawAttachBubble(files, '', brain, callOff) : undefined
  let aboard = items
  let uploaded: UploadedFile[] = []
  let dead = false

  /** The words go without them. */
  function callOff(): void {
    dead = true
    upload.abort()
    view?.remove()
    releaseStagedItems(items)
  }

  async function uploadAll(): Promise<RideFields | null> {
    const { signal } = upload
    const stopClock = after(RIDE_CAP_MS, () => upload.abort(TOO_LATE))
    const onItem = (at: number, n: number) => toast(t('attach.ride_uploading', { i: at + 1, n }), UPLOADING_TOAST_MS)
    signal.onabort = hideToast
    const result = await uploadStagedItems(files, upload, (part) => view?.setPct(part), onItem).finally(stopClock)
    if (dead) return null
    if (signal.aborted && signal.reason !== TOO_LATE) {
      ride.stale = true
      restoreAll()
      return null
    }

    const { failedIdx } = result
    const lost = items.filter((_, at) => failedIdx.includes(at))
    aboard = items.filter((item) => !lost.includes(item))
    uploaded = result.uploaded
    if (lost.length > 0) restoreStaged(lost, brain, identity)
    view?.prog.remove()
    if (aboard.length > 0) view?.dropPreviews(failedIdx)
    else view?.remove()
    return conclude(lost.length + big, rankWhy([result.why, big > 0 ? 'too_big' : '']) || 'fail')
  }

  function onBug(error: unknown): RideFields {
    reportFailure('voice-ride', error)
    uploaded = []
    restoreAll()
    return conclude(items.length + big, 'fail')
  }

  function conclude(n: number, why: UploadFailure): RideFields {
    hideToast()
    const notice = uploaded.length > 0 ? 'attach.ride_partial' : 'attach.ride_all_fail'
    if (n > 0) setError(t(notice, { n, why: t(`attach.why.${why}`) }), NOTICE_MS)
    ride.files = uploaded
    ride.fields = {
      ...(uploaded.length > 0 && { files: uploaded.map(({ path, name, mime }) => ({ path, name, mime })) }),
      ...(n > 0 && { filesFailed: n, filesFailedWhy: why }),
    }
    return ride.fields
  }

  function settle(ok: boolean): void {
    goOn()
    // Another tab has sent the words, and could not take them along.
    if (ok && !ride.fields) restoreAll()
    if (dead) return
    view?.b.classList.toggle('ridefail', !ok)
    if (!ok || ride.committed) return
    ride.committed = true
    commitVoiceFiles(uploaded, brain)
    releaseStagedItems(aboard)
  }

  function restoreAll(): void {
    goOn()
    if (dead || ride.committed) return
    dead = true
    upload.abort()
    view?.remove()
    restoreStaged(aboard, brain, identity)
  }

  if (view && isOpenThread(brain)) scrollBottom()
  const ride: VoiceRide = {
    ready: uploadAll().catch(onBug),
    files: [],
    stale: false,
    committed: false,
    settle,
    restoreAll,
  }
  return ride
}

/** The files of a message that an earlier page could not send. They still go along. */
export function resumeVoiceRide(files: readonly SentFile[], brain: ThreadId, place: Place): VoiceRide {
  const views = files.map((file) => mediaBubble({ r: 'me', kind: mediaKindOf(file.mime), ...file }))
  const fields = { files: files.map(({ path, name, mime }) => ({ path, name, mime })) }
  const restoreAll = () => views.forEach(leave)

  function settle(ok: boolean): void {
    for (const view of views) view.classList.toggle('ridefail', !ok)
    if (!ok || ride.committed) return
    ride.committed = true
    restoreAll()
    commitVoiceFiles(files, brain)
  }

  for (const view of views) reside(view, place, brain)
  const ready = Promise.resolve(fields)
  const ride: VoiceRide = { ready, fields, files, stale: false, committed: false, settle, restoreAll }
  return ride
}

/** For a shell that sends the words by itself and cannot take files along. Each file is mentioned once. */
export function trayStayedHint(): void {
  if (markTrayStayedOnce()) setError(t('attach.voice_left_tray'), NOTICE_MS)
}
