import { expect, test } from 'vitest'
import { createCallSilenceWatch } from './call-silence-watch'

type Watch = ReturnType<typeof createCallSilenceWatch>
const T0 = 1_000_000

/** Two minutes with a level every 100 ms and a poll every 4 s. Gives each verdict with the second at which it came. */
function verdicts(levelAt: (sec: number, watch: Watch) => number | undefined): string[] {
  const watch = createCallSilenceWatch()
  const said: string[] = []
  watch.start(T0)
  for (let ms = 100; ms <= 120_000; ms += 100) {
    const level = levelAt(ms / 1000, watch)
    if (level !== undefined) watch.level(level, T0 + ms)
    const verdict = ms % 4000 === 0 && watch.verdict(T0 + ms)
    if (verdict) said.push(`${verdict.kind} ${ms / 1000}`)
  }
  return said
}

test.each<[string, Parameters<typeof verdicts>[0], string[]]>([
  ['a shell that sends no levels', () => undefined, []],
  ['digital silence', () => 0, ['mic-silent 28']],
  ['a noise floor', () => 0.002, ['mic-too-quiet 28']],
  ['one word at 20 s', (sec) => (sec === 20 ? 0.022 : 0), ['mic-silent 48']],
  ['a gap from 10 to 20 s', (sec) => (sec > 10 && sec < 20 ? undefined : 0), ['mic-silent 48']],
  ['levels that end at 10 s', (sec) => (sec > 10 ? undefined : 0), ['blind 36']],
  [
    'an assistant that speaks every 15 s',
    (sec, watch) => {
      if (sec % 15 === 0) watch.heard(T0 + sec * 1000)
      return 0
    },
    [],
  ],
  [
    'a page that sleeps from 20 to 80 s',
    (sec, watch) => {
      if (sec === 20) watch.suspend()
      if (sec === 80) watch.resume(T0 + 80_000)
      return sec > 20 && sec < 80 ? undefined : 0
    },
    ['mic-silent 108'],
  ],
])('%s', (_, levelAt, expected) => expect(verdicts(levelAt)).toEqual(expected))
