/**
 * How likely is it that these 32 ms are speech? The Silero VAD model (version 5, MIT) answers: a spectrum, four
 * convolutions, one LSTM cell and a sigmoid. We ship its weights and do the arithmetic here, in place of a runtime
 * fourteen times their size. Nothing is allocated per frame.
 */

export interface SpeechModel {
  /** From 0 to 1. Frames come in order: the model remembers what it heard. */
  hear(frame: Float32Array): number
  forget(): void
}

type Vector = Float32Array
/** Works on the vector that it was built on, and leaves its result in `out`. */
type Layer = { out: Vector; run(): void }

export const FRAME_SAMPLES = 512

const MARGIN = 64
const WINDOW = 256
const HOP = 128
const WINDOWS = 4
const BINS = 129
const TAPS = 3
const MEMORY = 128

/** The tensors by their names in the model and their lengths, in the order in which they lie in the weights file. */
export const TENSORS = {
  'stft.forward_basis_buffer': 2 * BINS * WINDOW,
  'encoder.0.reparam_conv.weight': 128 * BINS * TAPS,
  'encoder.0.reparam_conv.bias': 128,
  'encoder.1.reparam_conv.weight': 64 * 128 * TAPS,
  'encoder.1.reparam_conv.bias': 64,
  'encoder.2.reparam_conv.weight': 64 * 64 * TAPS,
  'encoder.2.reparam_conv.bias': 64,
  'encoder.3.reparam_conv.weight': MEMORY * 64 * TAPS,
  'encoder.3.reparam_conv.bias': MEMORY,
  'decoder.rnn.weight_ih': 4 * MEMORY * MEMORY,
  'decoder.rnn.weight_hh': 4 * MEMORY * MEMORY,
  'decoder.rnn.bias_ih': 4 * MEMORY,
  'decoder.rnn.bias_hh': 4 * MEMORY,
  'decoder.decoder.2.weight': MEMORY,
  'decoder.decoder.2.bias': 1,
}

type Tensor = (name: keyof typeof TENSORS) => Vector

/** Throws when `weights` is not the whole weights file. */
export function createSpeechModel(weights: Float32Array): SpeechModel {
  const tensor = tensorsIn(weights)
  const sound = new Float32Array(MARGIN + FRAME_SAMPLES + MARGIN)
  const encoder = (n: 0 | 1 | 2 | 3, input: Layer, channels: number, stride: number) => {
    const name = `encoder.${n}.reparam_conv` as const
    return convolution(input.out, channels, stride, tensor(`${name}.weight`), tensor(`${name}.bias`))
  }

  const spectrum = magnitudes(sound, tensor('stft.forward_basis_buffer'))
  const first = encoder(0, spectrum, BINS, 1)
  const second = encoder(1, first, 128, 2)
  const third = encoder(2, second, 64, 2)
  const fourth = encoder(3, third, 64, 1)
  const memory = lstm(fourth.out, tensor)
  const verdict = decision(memory.out, tensor('decoder.decoder.2.weight'), tensor('decoder.decoder.2.bias'))
  const layers = [spectrum, first, second, third, fourth, memory, verdict]

  return {
    hear(frame) {
      // Before the frame stands the end of the last one; after it, its own end in a mirror.
      const end = MARGIN + FRAME_SAMPLES
      sound.copyWithin(0, end - MARGIN, end).set(frame, MARGIN)
      for (let i = 0; i < MARGIN; i++) sound[end + i] = at(sound, end - 2 - i)
      for (const layer of layers) layer.run()
      return at(verdict.out, 0)
    },
    forget() {
      for (const vector of [sound, memory.out, memory.cell]) vector.fill(0)
    },
  }
}

/** The loudness of each frequency in four overlapping windows. The real rows of `basis` precede the imaginary. */
function magnitudes(sound: Vector, basis: Vector): Layer {
  const out = new Float32Array(WINDOWS * BINS)
  function run() {
    for (let step = 0; step < WINDOWS; step++) {
      for (let bin = 0; bin < BINS; bin++) {
        const real = dot(basis, bin * WINDOW, sound, step * HOP, WINDOW)
        const imaginary = dot(basis, (BINS + bin) * WINDOW, sound, step * HOP, WINDOW)
        out[step * BINS + bin] = Math.sqrt(real * real + imaginary * imaginary)
      }
    }
  }
  return { out, run }
}

/** Over time, three steps wide, with silence beyond both ends; then ReLU. Vectors hold step after step. */
function convolution(input: Vector, channels: number, stride: number, kernels: Vector, bias: Vector): Layer {
  const inSteps = input.length / channels
  const outSteps = Math.ceil(inSteps / stride)
  const out = new Float32Array(outSteps * bias.length)
  const patch = new Float32Array(channels * TAPS)
  function run() {
    for (let step = 0; step < outSteps; step++) {
      for (let tap = 0; tap < TAPS; tap++) {
        const from = step * stride + tap - 1
        const inside = from >= 0 && from < inSteps
        for (let c = 0; c < channels; c++) patch[c * TAPS + tap] = inside ? at(input, from * channels + c) : 0
      }
      for (let row = 0; row < bias.length; row++) {
        out[step * bias.length + row] = relu(at(bias, row) + dot(kernels, row * patch.length, patch, 0, patch.length))
      }
    }
  }
  return { out, run }
}

/** One cell. Its gates lie in the order input, forget, candidate, output. */
function lstm(input: Vector, tensor: Tensor): Layer & { cell: Vector } {
  const [onInput, inputBias] = [tensor('decoder.rnn.weight_ih'), tensor('decoder.rnn.bias_ih')]
  const [onHidden, hiddenBias] = [tensor('decoder.rnn.weight_hh'), tensor('decoder.rnn.bias_hh')]
  const hidden = new Float32Array(MEMORY)
  const cell = new Float32Array(MEMORY)
  const gates = new Float32Array(4 * MEMORY)
  function run() {
    for (let row = 0; row < gates.length; row++) {
      const sum = dot(onInput, row * MEMORY, input, 0, MEMORY) + dot(onHidden, row * MEMORY, hidden, 0, MEMORY)
      gates[row] = sum + at(inputBias, row) + at(hiddenBias, row)
    }
    for (let i = 0; i < MEMORY; i++) {
      const taken = sigmoid(at(gates, i)) * Math.tanh(at(gates, 2 * MEMORY + i))
      cell[i] = sigmoid(at(gates, MEMORY + i)) * at(cell, i) + taken
      hidden[i] = sigmoid(at(gates, 3 * MEMORY + i)) * Math.tanh(at(cell, i))
    }
  }
  return { out: hidden, cell, run }
}

function decision(hidden: Vector, weights: Vector, bias: Vector): Layer {
  const out = new Float32Array(1)
  function run() {
    let sum = at(bias, 0)
    for (let i = 0; i < MEMORY; i++) sum += at(weights, i) * relu(at(hidden, i))
    out[0] = sigmoid(sum)
  }
  return { out, run }
}

function tensorsIn(weights: Vector): Tensor {
  const starts = new Map<string, number>()
  let end = 0
  for (const [name, length] of Object.entries(TENSORS)) {
    starts.set(name, end)
    end += length
  }
  if (end !== weights.length) throw new Error(`Expected ${end} weights, got ${weights.length}`)
  return (name) => weights.subarray(starts.get(name)).subarray(0, TENSORS[name])
}

function dot(a: Vector, aFrom: number, b: Vector, bFrom: number, length: number): number {
  let sum = 0
  for (let i = 0; i < length; i++) sum += at(a, aFrom + i) * at(b, bFrom + i)
  return sum
}

const at = (vector: Vector, index: number) => vector[index] ?? 0
const relu = (x: number) => Math.max(0, x)
const sigmoid = (x: number) => 1 / (1 + Math.exp(-x))
