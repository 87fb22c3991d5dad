import { expect, test, vi } from 'vitest'
import { createSegmenter, FRAME_SAMPLES } from '@/util/segmenter'
import { type ClosedGroup, createTurnGroup } from '@/util/speech-onset'
import { callVadStream } from './call-vad-stream'

const HOT = 0.68
const QUIET = 0.1

/** The stream behind the real segmenter. A frame's first sample is its number, the second its probability in percent. */
function listen() {
  const world = { audible: false, allowed: true, delivered: true }
  const uploads: { group: string; frames: number[]; end?: number | 'cancelled' }[] = []
  const closed: ClosedGroup[] = []
  const [interrupt, failed] = [vi.fn(), vi.fn()]
  let groups = 0
  let count = 0
  const stream = callVadStream({
    group: createTurnGroup(() => `g${++groups}`),
    allowed: () => world.allowed,
    closeGroup: (group) => group && closed.push(group),
    speaking: () => world.audible,
    interrupt,
    failed,
    listening() {},
    thinking() {},
    begin(group) {
      const upload: (typeof uploads)[number] = { group, frames: [] }
      uploads.push(upload)
      return {
        frame: ([n = -1]) => upload.frames.push(n),
        cancel: () => Object.assign(upload, { end: 'cancelled' }),
        async finish({ length }) {
          upload.end = length / FRAME_SAMPLES
          return world.delivered
        },
      }
    },
  })
  const segment = createSegmenter({ hear: ([, percent = 0]) => percent / 100, forget() {} })

  function hear(...runs: [frames: number, probability: number][]): void {
    for (const probability of runs.flatMap(([frames, value]) => Array<number>(frames).fill(value))) {
      const frame = new Float32Array(FRAME_SAMPLES)
      frame.set([count++, Math.round(probability * 100)])
      const heard = segment(frame)
      stream.onFrameProcessed(heard, frame)
      if (heard.event === 'start') stream.onSpeechStart()
      if (heard.event === 'misfire') stream.onVADMisfire()
      if (heard.event === 'end') void stream.onSpeechEnd()
    }
  }
  return { world, uploads, closed, interrupt, failed, stream, hear }
}

const range = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, n) => from + n)

test.each([
  { sound: 'a breath', hot: 7, audible: false, sent: 0 },
  { sound: 'just too little', hot: 11, audible: false, sent: 0 },
  { sound: 'a word', hot: 12, audible: false, sent: 1 },
  { sound: 'a word under the assistant', hot: 13, audible: true, sent: 0 },
  { sound: 'a longer one', hot: 14, audible: true, sent: 1 },
])('$sound opens $sent uploads, and interrupts as often', ({ hot, audible, sent }) => {
  const { world, hear, uploads, interrupt } = listen()
  world.audible = audible
  hear([20, QUIET], [hot - 1, HOT], [5, 0.67], [1, HOT], [40, QUIET])
  expect([uploads.length, interrupt.mock.calls.length]).toEqual([sent, sent])
})

test('an utterance goes out whole, from 7 frames before it to 21 after, and what is kept is the same', () => {
  const { hear, uploads } = listen()
  hear([20, QUIET], [15, HOT], [30, QUIET])
  expect(uploads[0]?.frames).toEqual(range(13, 55))
  hear([1, 0.42], [4, HOT], [60, QUIET])
  expect(uploads).toEqual([{ group: 'g1', frames: range(13, 90), end: 78 }])
})

test.each([
  { pause: 62, breath: 0, groups: [2] },
  { pause: 77, breath: 0, groups: [2] },
  { pause: 78, breath: 0, groups: [1, 1] },
  { pause: 40, breath: 5, groups: [1, 1] },
])('two sentences $pause frames and a breath of $breath apart make groups of $groups', ({ pause, breath, groups }) => {
  const { hear, closed } = listen()
  hear([15, HOT], [pause, QUIET], [breath, HOT], [breath && 38, QUIET], [15, HOT], [78, QUIET])
  expect(closed).toHaveLength(groups.length - 1)
  hear([200, QUIET])
  expect(closed.map(({ segs }) => segs)).toEqual(groups)
})

test('a ninth sentence begins a new group', () => {
  const { hear, closed, uploads } = listen()
  for (let n = 0; n < 9; n++) hear([15, HOT], [40, QUIET])
  expect([closed, uploads.at(-1)?.group]).toEqual([[{ utteranceGroupId: 'g1', segs: 8 }], 'g2'])
})

test('words in one breath are divided where they change their addressee', () => {
  const { hear, closed, uploads, stream } = listen()
  hear([20, HOT])
  stream.divide()
  expect([closed, uploads]).toEqual([
    [{ utteranceGroupId: 'g1', segs: 1 }],
    [{ group: 'g1', frames: range(0, 19), end: 20 }],
  ])
  // Longer than the pause that ends a group: it is still one sentence.
  hear([100, HOT], [40, QUIET])
  expect([closed.length, uploads[1]]).toEqual([1, { group: 'g2', frames: range(20, 140), end: 121 }])
  hear([60, QUIET])
  expect(closed[1]).toEqual({ utteranceGroupId: 'g2', segs: 1 })
})

test('a sound that was no sentence yet stays behind when the addressee changes', () => {
  const { hear, uploads, stream } = listen()
  hear([11, HOT], [5, QUIET])
  stream.divide()
  hear([12, HOT])
  expect(uploads[0]?.frames).toEqual(range(16, 27))
})

test('a cancelled utterance leaves nothing for the next one', () => {
  const { hear, uploads, stream } = listen()
  hear([13, HOT])
  stream.cancel()
  hear([11, HOT])
  expect(uploads.map(({ end }) => end)).toEqual(['cancelled'])
  hear([1, HOT])
  expect(uploads[1]?.frames).toEqual(range(13, 24))
})

test('a failed upload is shown, but not over the next sentence', async () => {
  const { world, hear, failed } = listen()
  world.delivered = false
  hear([15, HOT], [37, QUIET], [15, HOT])
  await Promise.resolve()
  expect(failed).not.toHaveBeenCalled()
  hear([37, QUIET])
  await Promise.resolve()
  expect(failed).toHaveBeenCalledOnce()
})
