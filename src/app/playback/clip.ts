/** The sound of one message: its addresses, and the decoded audio for as long as there is room for it. */

import { absUrl } from '@/net/backend'
import { download } from '@/net/download'
import { fetchMediaBytes } from '@/net/media-src'
import { concatBuffers, ctxGen, ensureCtx, f32toBuf } from '@/ui/audio-context'
import { audioBytes, capBytes } from '@/util/audio-cap'
import { urlTail } from '@/util/hist-entry'
import { sleep } from '@/util/wait'
import { onWipe } from '@/util/wipe'

export interface Clip {
  urls: readonly string[]
  audio?: AudioBuffer
  /** The context that `audio` is good for. With any other it is only better than nothing. */
  gen: number
  /** The service has said of every address that there is no such file. */
  gone: boolean
  loading?: { signal: AbortSignal; done: Promise<void> }
  /** The user's own recording may exist nowhere else, and is never dropped. */
  isReply: boolean
  /** The whole message is here, so its length is known. */
  onWhole(sec: number): void
}

const AUDIO_CAP_BYTES = 48 * 1024 * 1024
/** Together long enough to outlast a restart of the service. */
const RETRY_WAITS_MS = [300, 600, 900, 1300, 1800, 2400, 3200]
/** A sentence that hangs on a dead line would keep every later voice waiting. */
const STALLED_MS = 20_000
const NO_CONTEXT = -1
const NOT_FOUND = 404

/** The replies that hold audio, oldest first. Weakly: a bubble that has left the log takes its audio with it. */
let holders: WeakRef<Clip>[] = []

onWipe('playback', () => holdingClips().forEach(dropAudio))

/** The files still have the sound. A reply without any keeps its own. */
export function dropFetchable(): void {
  for (const clip of holdingClips()) if (clip.urls.length > 0) dropAudio(clip)
}

export function createClip(isReply: boolean, onWhole: Clip['onWhole']): Clip {
  return { urls: [], gen: NO_CONTEXT, gone: false, isReply, onWhole }
}

export function currentAudio({ audio, gen }: Clip): AudioBuffer | undefined {
  return gen === ctxGen ? audio : undefined
}

export function sameFiles(a: readonly string[], b: readonly string[]): boolean {
  return a.length === b.length && a.every((url, at) => urlTail(url) === urlTail(b[at]))
}

export function setClipUrls(clip: Clip, urls: readonly string[]): void {
  if (clip.urls.length > 0 && !sameFiles(clip.urls, urls)) clip.gen = NO_CONTEXT
  // The history names files by their path, and inside the shells the page has another origin.
  clip.urls = urls.map(absUrl)
}

/** Audio that is not `whole` is played, but the next tap asks for the rest again. */
export function keepAudio(clip: Clip, audio: AudioBuffer, whole = true): void {
  Object.assign(clip, { audio, gen: whole ? ctxGen : NO_CONTEXT })
  if (whole) clip.onWhole(audio.duration)
  if (!clip.isReply) return
  const clips = [...new Set([...holdingClips(), clip])]
  holders = clips.map((one) => new WeakRef(one))
  const bytes = (one: Clip) => audioBytes(one.audio)
  capBytes(clips, AUDIO_CAP_BYTES, bytes, (one) => one !== clip && !one.loading, dropAudio)
}

/** Fetches what is missing. A second tap waits for the first one's requests. */
export async function ensureDecoded(clip: Clip, signal: AbortSignal): Promise<void> {
  if (currentAudio(clip) || signal.aborted) return
  if (clip.urls.length === 0) {
    // A recording that never reached the cloud has only itself to be made anew from.
    const copy = clip.audio && f32toBuf(clip.audio.getChannelData(0), clip.audio.sampleRate)
    if (copy) keepAudio(clip, copy)
    return
  }
  if (clip.loading?.signal !== signal) clip.loading = { signal, done: load(clip, signal) }
  await clip.loading.done
  if (clip.loading?.signal === signal) clip.loading = undefined
}

/** One try. Null: the network, the file or the decoder failed. */
export async function fetchSound(url: string, signal?: AbortSignal): Promise<AudioBuffer | 'gone' | null> {
  try {
    const request = (ended: AbortSignal) => fetchMediaBytes(url, { signal: ended })
    const { ok, status, body } = await download(request, { stalledMs: STALLED_MS, signal })
    if (!ok) return status === NOT_FOUND ? 'gone' : null
    const bytes = await new Blob(body).arrayBuffer()
    return (await ensureCtx()?.decodeAudioData(bytes)) ?? null
  } catch {
    return null
  }
}

async function load(clip: Clip, signal: AbortSignal): Promise<void> {
  const { urls } = clip
  const results = await Promise.all(urls.map((url) => fetchPatiently(url, signal)))
  if (signal.aborted) return
  const parts = results.filter((result) => result instanceof AudioBuffer)
  const audio = concatBuffers(parts)
  clip.gone = results.every((result) => result === 'gone')
  if (audio) keepAudio(clip, audio, parts.length === urls.length && sameFiles(urls, clip.urls))
}

/** A file that is still being written comes empty. */
async function fetchPatiently(url: string, signal: AbortSignal): ReturnType<typeof fetchSound> {
  for (const waitMs of RETRY_WAITS_MS) {
    const result = await fetchSound(url, signal)
    if (result || signal.aborted) return result
    await sleep(waitMs)
  }
  return null
}

function holdingClips(): Clip[] {
  return holders.flatMap((holder) => holder.deref() ?? []).filter(({ audio }) => audio)
}

/** A source that is playing it has its own hold on the audio. */
function dropAudio(clip: Clip): void {
  Object.assign(clip, { audio: undefined, gen: NO_CONTEXT })
}
