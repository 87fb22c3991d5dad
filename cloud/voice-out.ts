/** A spoken reply: streamed to the app that asked, sentence by sentence, and stored with one file for each. */

import { randomUUID } from 'node:crypto'
import { f32to16 } from '@/util/pcm'
import { FRAME } from '@/wire/frames'
import type { ThreadId, TurnId } from '@/wire/types'
import { storeFile } from './files'
import { type Instance, tell } from './socket/line'
import { hum, SPEECH_RATE_HZ } from './sound'
import { type Account, addEntry, type EntryDraft } from './store'
import type { RunningTurn } from './turns'
import { wavOf } from './wav'

export interface Speech {
  /** `sound`: samples at the rate of speech. Without it the words are hummed. */
  sentences: { text: string; sound?: Float32Array }[]
  /** Each sentence is named as a file, and no PCM is sent. */
  asFiles?: boolean
}

const PIECE_MS = 200
const BYTES_PER_MS = (2 * SPEECH_RATE_HZ) / 1000
/** A little faster than it is heard, so that timers that are late cause no gap. */
const PACE = 0.9

/** Put together again, they are the text. */
export function sentencesOf(text: string): Speech['sentences'] {
  return text.split(/(?<=[.!?])(?=\s+\S)/).map((sentence) => ({ text: sentence }))
}

/** Only the sound ends; the turn goes on, and its entry will be whole. */
export function silenceVoice({ desks }: Account, thread: ThreadId): void {
  const turn = desks.get(thread)?.turn
  if (turn) turn.unheard = true
}

/** Does not return when the turn is stopped. What was begun by then is stored. */
export async function speakTo(
  listener: Instance,
  running: RunningTurn,
  { turn, replyTo }: { turn: TurnId; replyTo?: string },
  { sentences, asFiles }: Speech,
  draft: EntryDraft,
): Promise<void> {
  const { account, thread: brain, ended } = running
  const rid = `r-${randomUUID()}`
  const urls: string[] = []
  const said = { text: '', urls, durSec: 0 }
  const keep = () => running.replies.push(addEntry(account, brain, { ...draft, ...said, kind: 'voice', rid }))
  const pause = (ms: number) => account.clock.pause(ms * PACE, ended.signal)
  ended.signal.addEventListener('abort', keep)

  for (const [seq, { text, sound = hum(text, account.voices[brain]) }] of sentences.entries()) {
    const pcm = Buffer.from(f32to16(sound))
    const { url } = storeFile(account, 'voice', {
      bytes: wavOf(pcm, SPEECH_RATE_HZ),
      name: 'reply.wav',
      mime: 'audio/wav',
    })
    const durSec = tenths(sound.length / SPEECH_RATE_HZ)
    urls.push(url)
    said.text += text
    said.durSec = tenths(said.durSec + durSec)

    if (asFiles) {
      tell(listener, { type: FRAME.VOICE_CHUNK, turn, seq, url, text, brain, durSec })
      if (!running.unheard) await pause(durSec * 1000)
      continue
    }
    tell(listener, { type: FRAME.VOICE_PCM_BEGIN, turn, seq, rate: SPEECH_RATE_HZ, text, brain, replyTo, rid })
    for (let at = 0; at < pcm.length && !running.unheard; at += PIECE_MS * BYTES_PER_MS) {
      const piece = pcm.subarray(at, at + PIECE_MS * BYTES_PER_MS)
      tell(listener, { type: FRAME.VOICE_PCM, turn, seq, b64: piece.toString('base64'), brain })
      await pause(piece.length / BYTES_PER_MS)
    }
    tell(listener, { type: FRAME.VOICE_PCM_END, turn, seq, url, text, durSec, brain })
  }

  ended.signal.removeEventListener('abort', keep)
  tell(listener, { type: FRAME.VOICE_END, turn, text: said.text, brain, replyTo, rid })
  keep()
}

function tenths(sec: number): number {
  return Math.round(sec * 10) / 10
}
