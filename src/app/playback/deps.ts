/** What playback needs from the root and from the blocks beside it. */

import type { ThreadId } from '@/wire/types'

export interface PlaybackDeps {
  ensureSession(): void
  /** The turns that the cloud has begun and not ended. */
  turnsAtWork(thread: ThreadId): string[]
  /** An agent's live narration gives way to its reply. */
  liveSayReply(thread: ThreadId, frame: { type?: string; text?: string }): void
  NCI: { sync(): void }
  NVC: {
    owns(): boolean
    stopSpeaking(): unknown
    stopPlayback(): unknown
    /** False when the shell cannot. */
    replayMedia(urls: readonly string[]): Promise<boolean>
  }
}

export let deps: PlaybackDeps

export function setDeps(record: PlaybackDeps): void {
  deps = record
}
