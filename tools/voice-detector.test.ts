import { readFileSync } from 'node:fs'
import { InferenceSession, Tensor } from 'onnxruntime-web'
import { expect, test } from 'vitest'
import { flatten, pcm16ToF32 } from '@/util/pcm'
import { createSpeechModel, FRAME_SAMPLES } from '@/util/speech-model'
import { extractWeights, MODEL_FILE } from './voice-detector'

const WAV_HEADER_BYTES = 44

const own = (bytes: Buffer) => new Uint8Array(bytes).buffer
const wav = readFileSync(new URL('../tests/support/speech.wav', import.meta.url))
const speech = pcm16ToF32(new Int16Array(own(wav), WAV_HEADER_BYTES))

let seed = 1
const noise = speech.map(() => {
  seed = (seed * 48_271) % 0x7fff_ffff
  return (seed / 0x7fff_ffff - 0.5) * 0.1
})

function framesOf(sound: Float32Array): Float32Array[] {
  const length = Math.floor(sound.length / FRAME_SAMPLES)
  return Array.from({ length }, (_, i) => sound.subarray(i * FRAME_SAMPLES, (i + 1) * FRAME_SAMPLES))
}

async function askRuntime(session: InferenceSession, frames: Float32Array[]): Promise<number[]> {
  const sr = new Tensor('int64', [16_000n])
  const answers: number[] = []
  let state: Tensor = new Tensor(new Float32Array(256), [2, 1, 128])
  for (const [i, frame] of frames.entries()) {
    const before = frames[i - 1]?.subarray(-64) ?? new Float32Array(64)
    const { output, stateN } = await session.run({ input: new Tensor(flatten([before, frame]), [1, 576]), state, sr })
    answers.push(Number(output?.data[0]))
    state = stateN ?? state
  }
  return answers
}

test('our arithmetic gives the answers of the real runtime, on speech, on noise, and on both', async () => {
  const session = await InferenceSession.create(readFileSync(MODEL_FILE))
  const model = createSpeechModel(new Float32Array(own(extractWeights())))
  const sounds = [speech, noise, speech.map((sample, i) => sample / 2 + (noise[i] ?? 0))]

  const surest: number[] = []
  for (const frames of sounds.map(framesOf)) {
    model.forget()
    const ours = frames.map(model.hear)
    expect(ours).toEqual((await askRuntime(session, frames)).map((answer) => expect.closeTo(answer, 4)))
    surest.push(Math.round(Math.max(...ours)))
  }
  expect(surest).toEqual([1, 0, 1])
})
