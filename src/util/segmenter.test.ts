import { expect, test } from 'vitest'
import { createSegmenter } from './segmenter'

/** Plays runs of [frames, probability], and tells at which frame something happened. */
function play(...runs: [number, number][]): string[] {
  const answers = runs.flatMap(([frames, isSpeech]) => Array<number>(frames).fill(isSpeech))
  const diary: string[] = []
  let now = 0
  const segment = createSegmenter({
    hear: () => answers[now - 1] ?? 0,
    forget: () => now && diary.push(`${now} forget`),
  })
  while (++now <= answers.length) {
    const heard = segment(new Float32Array())
    if (heard.event) diary.push(`${now} ${heard.event}`)
  }
  return diary
}

test('a segment has at least 12 frames of speech, and ends with 37 of silence', () => {
  expect(play([20, 0], [12, 0.68], [37, 0.41])).toEqual(['21 start', '69 forget', '69 end'])
  expect(play([20, 0], [11, 0.68], [37, 0.41])).toEqual(['21 start', '68 forget', '68 misfire'])
  expect(play([50, 0.67])).toEqual([])
})

test('speech restarts the count of silence; an unsure frame only halts it', () => {
  expect(play([12, 1], [36, 0], [1, 1], [37, 0]).at(-1)).toBe('86 end')
  expect(play([12, 1], [36, 0], [10, 0.42], [1, 0]).at(-1)).toBe('59 end')
})

test('the model forgets after every two seconds of stillness, but not while it is unsure', () => {
  expect(play([61, 0.1], [1, 0.2], [130, 0.1])).toEqual(['124 forget', '186 forget'])
})
