/** A spoken reply sent frame by frame, so that a journey decides what arrives, and when. */

import { f32to16 } from '@/util/pcm'
import type { ThreadId, TurnId } from '@/wire/types'
import { storeFile } from '../../cloud/files'
import type { Cloud } from '../../cloud/server'
import { SPEECH_RATE_HZ } from '../../cloud/sound'
import { wavOf } from '../../cloud/wav'

/** The address of a new file with this sound, or with these bytes. */
export function voiceFile(cloud: Cloud, sound: Float32Array | string): string {
  const bytes = typeof sound === 'string' ? Buffer.from(sound) : wavOf(Buffer.from(f32to16(sound)), SPEECH_RATE_HZ)
  return storeFile(cloud.me, 'voice', { bytes, name: 'reply.wav', mime: 'audio/wav' }).url
}

export function spokenReply(cloud: Cloud, turn: TurnId, about: { brain?: ThreadId; rid?: string } = {}) {
  const send = (type: string, fields: object) =>
    cloud.faults.send({ type, turn, brain: 'assistant', ...about, ...fields })
  const reply = {
    /** The files that were named so far. */
    urls: Array.of<string>(),
    start: () => send('reply_start', {}),
    begin: (text: string, rate?: number) => send('voice_pcm_begin', { text, rate }),
    pcm(piece: Float32Array | string): void {
      send('voice_pcm', { b64: typeof piece === 'string' ? piece : Buffer.from(f32to16(piece)).toString('base64') })
    },
    /** Ends the sentence by naming its file. */
    name(text: string, sound: Float32Array | string, type = 'voice_pcm_end', more = {}): void {
      reply.urls.push(voiceFile(cloud, sound))
      const durSec = typeof sound === 'string' ? undefined : sound.length / SPEECH_RATE_HZ
      send(type, { url: reply.urls.at(-1), text, durSec, ...more })
    },
    /** A whole sentence in one piece of PCM. */
    say(text: string, sound: Float32Array): void {
      reply.begin(text)
      reply.pcm(sound)
      reply.name(text, sound)
    },
    file: (text: string, sound: Float32Array | string, more = {}) => reply.name(text, sound, 'voice_chunk', more),
    end: (text = '') => send('voice_end', { text }),
  }
  return reply
}
