/** From sound to a line of the conversation. There is no recogniser: the words come from a test, or from a list. */

import { VOICE_RATE_HZ, voiceSecsLikeServer } from '@/util/pcm'
import { asList } from '@/util/read'
import { FRAME } from '@/wire/frames'
import type { Down, ThreadId } from '@/wire/types'
import { attachedEntries } from '../attachments'
import { storeFile } from '../files'
import type { Fields } from '../service'
import { type Instance, tell } from '../socket/line'
import { type Account, addEntry, type Entry } from '../store'
import { arrive, quoteOf, takeInput } from '../turns'
import { wavOf } from '../wav'

export interface Segment {
  /** Its `audio_start`. */
  start: Fields
  brain: ThreadId
  cmid: string
  from: Instance
  pcm: Buffer
}

const RECOGNISE_MS = 400
/** Of 32,767: about what a muted microphone puts out. */
const SILENT_BELOW = 100

const STOCK_WORDS = [
  '(This demo has no speech recognition.)',
  '(More of your words: recorded, but not understood.)',
  '(And again: tap play to hear what you said.)',
]

/** All segments become one message, under the id of the first, and begin one turn. */
export function recognise(account: Account, segments: Segment[]): void {
  const [first, ...others] = segments
  // Releasing a group that is already gone gives an empty list, which must not take a place in any
  // thread.
  if (!first) return
  const { brain, cmid, from, start } = first
  const recording = Buffer.concat(segments.map(({ pcm }) => pcm))

  const conclude = (text: string | null) => {
    if (text === null) {
      // Each segment was acknowledged under its own id, so each id is given back and told of the
      // failure.
      for (const { cmid } of segments) fail(account, { ...first, cmid })
      return
    }
    const wav = { bytes: wavOf(recording, VOICE_RATE_HZ), name: 'voice.wav', mime: 'audio/wav' }
    const { url } = storeFile(account, 'voice', wav)
    const durSec = voiceSecsLikeServer(recording.length / 2)
    // Attachments are gathered from all segments, whereas the quote comes from the start of the
    // first.
    const files = segments.flatMap((segment) => attachedEntries(account, brain, asList(segment.start.files)))
    const entry = addEntry(account, brain, {
      r: 'me',
      kind: 'voice',
      text,
      url,
      durSec,
      cmid,
      quote: quoteOf(start.quote),
    })

    tell(from, transcriptOf(entry))
    for (const other of others)
      tell(from, { type: FRAME.NOINPUT, brain, clientMessageId: other.cmid, reason: 'merged' })
    takeInput(account, { entry, files, from, recording })
  }
  // The place in the thread is taken now, before the wait for recognition, so that text typed
  // meanwhile stays behind the speech. Inside the timer it would come too late.
  const take = arrive(account, brain)
  const { recogniser } = account
  if (recogniser) take(() => conclude(recogniser(recording)))
  else account.clock.after(RECOGNISE_MS, () => take(() => conclude(wordsIn(account, segments))))
}

export function transcriptOf({ text = '', url = '', brain, cmid, durSec }: Entry): Down<'stt'> {
  return { type: FRAME.STT, text, voiceUrl: url, brain, clientMessageId: cmid, durSec }
}

export function isSilent(pcm: Buffer): boolean {
  // One sample of 100 or more, up or down, makes it speech: 99 is silent, -100 is not. An empty
  // buffer is silent, and an odd last byte is not read.
  for (let at = 0; at + 1 < pcm.length; at += 2) if (Math.abs(pcm.readInt16LE(at)) >= SILENT_BELOW) return false
  return true
}

function wordsIn({ toHear, entries }: Account, segments: Segment[]): string | null {
  // One prepared text is used up for each segment: "one" and "two" become "one two" for a group of
  // two. A null among them fails the whole message.
  const given = toHear.splice(0, segments.length)
  if (given.length > 0) return given.includes(null) ? null : given.join(' ')
  // Counted before the new entry is added, so the first voice message gets the first stock line
  // and the fourth gets it again.
  const spokenSoFar = entries.filter(({ r, kind }) => r === 'me' && kind === 'voice').length
  return STOCK_WORDS[spokenSoFar % STOCK_WORDS.length] ?? ''
}

/** The message counts as never taken, so that the person can send it again. */
function fail(account: Account, { from, brain, cmid }: Segment): void {
  // No entry was stored, so if the id stayed, a repeat would pass for a duplicate and endAudio
  // would find no transcript to send.
  account.takenIds.delete(cmid)
  tell(from, { type: FRAME.ERROR, where: 'stt', msg: 'speech recognition failed', brain, clientMessageId: cmid })
}
