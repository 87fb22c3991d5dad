import { expect, test } from 'vitest'
import { type CallStreamDeps, createCallStream, HELD_FRAMES_MAX } from './call-stream'

/** A frame holds one sample, which comes out as its number. */
function upload(more: Partial<CallStreamDeps> = {}) {
  const wire: unknown[] = []
  let lineIsThere = () => {}
  const ready = new Promise<void>((resolve) => {
    lineIsThere = resolve
  })
  const stream = createCallStream({
    queue: (job) => job(),
    ready: () => ready,
    current: () => true,
    start: () => wire.push('start') > 0,
    binary: (bytes) => wire.push(-(new Int16Array(bytes)[0] ?? 0)) > 0,
    end: (silence) => wire.push(silence) > 0,
    now: () => 5000,
    error: (error) => wire.push(error),
    ...more,
  })
  const say = (n: number, speechAt?: number) => stream.frame(Float32Array.of(-n / 0x8000), speechAt)
  async function open(): Promise<void> {
    lineIsThere()
    await ready
  }
  return { stream, wire, say, open }
}

test('frames wait for the start, then go as they come; the end tells the silence', async () => {
  const { stream, wire, say, open } = upload()
  say(1, 3000)
  say(2, 3800)
  await open()
  say(3)
  expect(wire).toEqual(['start', 1, 2, 3])
  const sent = stream.finish()
  say(4)
  expect(await sent).toBe(true)
  expect(wire).toEqual(['start', 1, 2, 3, { silenceMs: 1200 }])
})

test.each<[string, Partial<CallStreamDeps>, unknown[]]>([
  ['there is no line', { current: () => false }, []],
  ['the start is refused', { start: () => false }, []],
  ['a frame is refused', { binary: () => false }, ['start']],
  ['the wait throws', { ready: () => Promise.reject('bug') }, ['bug']],
])('no end goes out when %s', async (_, more, sent) => {
  const { stream, wire, say, open } = upload(more)
  say(1)
  await open()
  expect([await stream.finish(), wire]).toEqual([false, sent])
})

test('a line that changes in mid-sentence gets nothing of the second half', async () => {
  let sameLine = true
  const { stream, wire, say, open } = upload({ current: () => sameLine })
  await open()
  say(1)
  sameLine = false
  say(2)
  expect([await stream.finish(), wire]).toEqual([false, ['start', 1]])
})

test.each(['is cancelled', 'has held too much'])('a waiting stream that %s sends nothing', async (what) => {
  const { stream, wire, say, open } = upload()
  for (let i = 0; i < HELD_FRAMES_MAX; i++) say(1)
  if (what === 'is cancelled') stream.cancel()
  else say(1)
  await open()
  expect([await stream.finish(), wire]).toEqual([false, []])
})
