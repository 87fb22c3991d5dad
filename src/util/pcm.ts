/** Between the two forms of sound: float samples from -1 to 1 on the device, 16-bit little-endian PCM on the line. */

/** Of everything that the user says. */
export const VOICE_RATE_HZ = 16_000

export function f32to16(samples: Float32Array): ArrayBuffer {
  const bytes = new DataView(new ArrayBuffer(samples.length * 2))
  for (let i = 0; i < samples.length; i++) {
    const sample = Math.max(-1, Math.min(1, samples[i] ?? 0))
    bytes.setInt16(i * 2, sample * (sample < 0 ? 0x8000 : 0x7fff), true)
  }
  return bytes.buffer
}

export function pcm16ToF32(pcm: Int16Array): Float32Array<ArrayBuffer> {
  return new Float32Array(pcm).map((sample) => sample / 0x8000)
}

/** Empty when the text is no base64. */
export function b64Pcm16ToF32(base64 = ''): Float32Array<ArrayBuffer> {
  const bytes = decoded(base64)
  const samples = new Float32Array(bytes.length >> 1)
  for (let i = 0; i < samples.length; i++) {
    const signedHigh = (bytes.charCodeAt(i * 2 + 1) << 24) >> 16
    samples[i] = (signedHigh | bytes.charCodeAt(i * 2)) / 0x8000
  }
  return samples
}

/** The length of a recording as the cloud notes it: seconds, to a tenth. */
export function voiceSecsLikeServer(samples: number): number {
  return samples > 0 ? Math.round((samples / VOICE_RATE_HZ) * 10) / 10 : 0
}

export function flatten(blocks: readonly Float32Array[]): Float32Array<ArrayBuffer> {
  const whole = new Float32Array(blocks.reduce((length, block) => length + block.length, 0))
  let offset = 0
  for (const block of blocks) {
    whole.set(block, offset)
    offset += block.length
  }
  return whole
}

/** Each new sample is the mean of the old ones that it stands for. */
export function downTo16k(samples: Float32Array, rateHz: number): Float32Array {
  if (rateHz === VOICE_RATE_HZ) return samples
  const ratio = rateHz / VOICE_RATE_HZ
  return new Float32Array(Math.floor(samples.length / ratio)).map((_, i) => {
    const from = Math.floor(i * ratio)
    const to = Math.min(Math.floor((i + 1) * ratio), samples.length)
    let sum = 0
    for (let at = from; at < to; at++) sum += samples[at] ?? 0
    return to > from ? sum / (to - from) : 0
  })
}

function decoded(base64: string): string {
  try {
    return atob(base64)
  } catch {
    return ''
  }
}
