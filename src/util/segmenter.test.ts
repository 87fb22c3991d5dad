import { expect, test } from 'vitest'
import { createSegmenter } from './segmenter'

type Run = [frames: number, isSpeech: number, level?: number, isNewMicrophone?: boolean]

/** Plays runs of frames, louder and fainter ones in decibels, and tells at which frame something happened. */
function play(...runs: Run[]): string[] {
  const answers = runs.flatMap(([frames, isSpeech]) => Array<number>(frames).fill(isSpeech))
  const sounds = runs.flatMap(([frames, , level = 0]) => Array<number>(frames).fill(10 ** (level / 20)))
  const changes = runs.flatMap(([frames, , , isNew = false]) =>
    Array.from({ length: frames }, (_, at) => isNew && at === 0),
  )
  const diary: string[] = []
  let now = 0
  const segment = createSegmenter({
    hear: () => answers[now - 1] ?? 0,
    forget: () => now && diary.push(`${now} forget`),
  })
  while (++now <= answers.length) {
    const heard = segment(Float32Array.of(sounds[now - 1] ?? 0), changes[now - 1])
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

/** Syllables of whoever is `level` loud, with the short breaks between them. */
const talk = (seconds: number, level: number): Run[] =>
  Array.from({ length: 3 * seconds }, (_, at): Run[] => [
    [6, 0.95, level - (at % 3) * 3],
    [4, 0.5, level - 25],
  ]).flat()
const TELEVISION = -24
/** Nobody speaks to the microphone, and the browser turns it up. */
const turnedUp = Array.from({ length: 30 }, (_, second) => talk(1, TELEVISION + Math.min(17, 1.5 * second))).flat()

test.each<[name: string, heard: Run[], events: string[]]>([
  ['ends soon after the sentence', [...talk(3, 0), ...talk(9, TELEVISION)], ['1 start', '138 end']],
  [
    'outlasts a pause in it',
    [...talk(1, 0), ...talk(1, TELEVISION), ...talk(1, 0), ...talk(9, TELEVISION)],
    ['1 start', '138 end'],
  ],
  ['outlasts a softer half', [...talk(1, 0), ...talk(2, -12), ...talk(9, TELEVISION)], ['1 start', '126 end']],
  [
    'is opened by nobody but the user',
    [...talk(3, 0), ...turnedUp, ...talk(3, 0), ...talk(9, TELEVISION)],
    ['1 start', '138 end', '991 start', '1120 end'],
  ],
  [
    'is not opened by it when the microphone is no longer muted',
    [...talk(3, 0), ...talk(3, TELEVISION), [300, 0, -Infinity], ...talk(3, TELEVISION), ...talk(3, 0), [60, 0, -60]],
    ['1 start', '138 end', '571 start', '697 end'],
  ],
  [
    'is anybody’s after a silence',
    [...talk(3, 0), [60, 0, -60], ...talk(3, TELEVISION), [60, 0, -60]],
    ['1 start', '127 end', '151 start', '277 end'],
  ],
  [
    'is anybody’s on a new microphone',
    [...talk(3, 0), [38, 0, -60], [1, 0, -60, true], ...talk(3, TELEVISION), [60, 0, -60]],
    ['1 start', '127 end', '130 start', '256 end'],
  ],
])('with a television in the room a segment %s', (_, heard, events) => {
  expect(play(...heard).filter((event) => !event.endsWith('forget'))).toEqual(events)
})
