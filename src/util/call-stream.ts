/** The upload of one utterance while it is spoken. From its start to its end it is one job, and has the line to itself. */

import { f32to16 } from './pcm'
import { FRAME_MS } from './segmenter'

export interface CallStreamDeps {
  queue(job: () => Promise<boolean>): Promise<boolean>
  /** Waits for the files that go along, and for the socket. */
  ready(): Promise<void>
  /** Whether it may go out at this moment. */
  current(): boolean
  /** These three answer whether their part went out. */
  start(): boolean
  binary(bytes: ArrayBuffer): boolean
  end(silence: { silenceMs?: number }): boolean
  /** A steady clock. */
  now(): number
  error(error: unknown): void
}

export interface CallStream {
  /** `speechAt`: when speech was last heard, by `now`. */
  frame(samples: Float32Array, speechAt?: number | null): void
  /** True when the end went out. */
  finish(): Promise<boolean>
  cancel(): void
}

/** Two minutes, the longest that files ahead of it may take. What would need more has failed. */
export const HELD_FRAMES_MAX = 120_000 / FRAME_MS

export function createCallStream(deps: CallStreamDeps): CallStream {
  const held: ArrayBuffer[] = []
  let opened = false
  let failed = false
  let over = false
  let lastSpeechAt = Number.NaN
  let release = () => {}
  const ended = new Promise<void>((resolve) => {
    release = resolve
  })

  async function job(): Promise<boolean> {
    if (!failed) await deps.ready()
    if (failed || !deps.current()) return fail()
    opened = deps.start()
    if (opened) held.splice(0).forEach(send)
    else fail()
    await ended
    if (failed || !deps.current()) return false
    const silenceMs = deps.now() - lastSpeechAt
    return deps.end(silenceMs >= 0 ? { silenceMs } : {})
  }

  function send(bytes: ArrayBuffer): void {
    if (!failed && !(deps.current() && deps.binary(bytes))) fail()
  }

  function fail(): false {
    failed = true
    held.length = 0
    return false
  }

  function end(): void {
    over = true
    release()
  }

  const result = deps.queue(job).catch((error) => {
    deps.error(error)
    return fail()
  })

  return {
    frame(samples, speechAt) {
      if (over || failed) return
      lastSpeechAt = speechAt ?? lastSpeechAt
      if (opened) send(f32to16(samples))
      else if (held.push(f32to16(samples)) > HELD_FRAMES_MAX) fail()
    },
    finish() {
      end()
      return result
    },
    cancel() {
      fail()
      end()
    },
  }
}
