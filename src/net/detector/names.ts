/** What the page, the audio thread, the build and the service worker call the detector's parts. */

export const VAD_FILES = {
  worker: '/vendor/vad-worker.js',
  worklet: '/vendor/vad-worklet.js',
  weights: '/vendor/vad-weights.bin',
} as const

export const PROCESSOR = 'microphone-frames'
