import { beforeEach, expect, test, vi } from 'vitest'
import { asRecord } from '@/util/read'
import { frame, log, pass, tap, textsOf, world } from '../../tests/support/agent-page'
import { overlayOpen } from './dialog'
import './sheet.css'
import './tokens.css'
import { onDiffResult, syncDiffRows, workBlockEl } from './work-view'

const steps = [
  { t: 'Edit', a: 'a.ts', u: 'u1', add: 2 },
  { t: 'Edit', a: 'no-id.ts' },
  { t: 'say', x: '<i>hm' },
]
const draw = (brain = 'agent:atlas') =>
  log.replaceChildren(workBlockEl({ r: 'cc', brain, seq: 1, work: { steps } }) ?? '')
const answer = (items: unknown[], request = world.sent.at(-1)) =>
  onDiffResult(frame('diff_result', { reqId: asRecord(request).reqId, status: 'ok', items }))
const changed = (lines: unknown[]) => ({ st: 'ok', hunks: [{ os: 1, ns: 1, lines }] })

// A long change is drawn as it is scrolled to.
beforeEach(() => {
  vi.unstubAllGlobals()
  draw()
})

test('an open fold is open again after a redraw', async () => {
  await tap('.wk-sum .wk-h')
  draw()
  expect(textsOf('.wk-b:not([hidden])')).toEqual(['<i>hm'])
})

test('a file opens only with an id, in an agent’s thread, once its connector can', () => {
  world.atlas.diffOk = undefined
  draw()
  expect(textsOf('.wk-dl')).toEqual([])
  world.atlas.diffOk = 1
  syncDiffRows()
  expect(textsOf('.wk-dl')).toEqual(['a.ts+2'])
  draw('assistant')
  expect(textsOf('.wk-dl')).toEqual([])
})

test.each([
  [true, "didn't answer in time"],
  [false, "this didn't go out"],
])(
  'when the line takes the request: %s, and no answer comes in time, a later one is ignored',
  async (accepts, words) => {
    world.accepts = accepts
    await tap('.wk-dl')
    await pass(15_000)
    answer([changed(['+x'])])
    expect([textsOf('.wkd-b'), overlayOpen()]).toEqual([[expect.stringContaining(words)], true])
  },
)

test('an earlier sheet’s answer does not fill the next, and malformed lines keep their numbers', async () => {
  await tap('.wk-dl')
  await tap('.wk-dl')
  answer([changed(['+old'])], world.sent[0])
  answer([changed([null, 12, '+new']), null])
  expect(textsOf('.wkd-l:not(.k-hunk), .wkd-say')).toEqual([
    '11',
    '222',
    '3+new',
    expect.stringContaining("can't be found"),
  ])
})

test('the edits that fill the screen are there at once, and the others follow', async () => {
  await tap('.wk-dl')
  answer([2, 60, 2].map((length) => changed(Array(length).fill('+x'))))
  expect([textsOf('.wkd-bh'), textsOf('.wkd-l').length]).toEqual([['Edit 1', 'Edit 2'], 53])
  await pass(40)
  expect(textsOf('.wkd-bh')).toEqual(['Edit 1', 'Edit 2', 'Edit 3'])
})

test('a long change is drawn as it is scrolled to, and unfolds where the reader is', async () => {
  await tap('.wk-dl')
  vi.useRealTimers()
  answer([changed(Array.from({ length: 3000 }, (_, n) => `+line ${n + 1}`))])
  const body = document.querySelector('.wkd-b') ?? document.body
  body.scrollTop = body.scrollHeight
  await expect.poll(() => textsOf('.wkd-t, .wkd-more').slice(-2)).toEqual(['line 199', '2801 more lines · Show'])

  const place = body.scrollTop
  document.querySelector<HTMLElement>('.wkd-more')?.click()
  expect(body.scrollTop).toBe(place)
  body.scrollTop = body.scrollHeight
  await expect.poll(() => textsOf('.wkd-t').at(-1)).toBe('line 3000')
  expect(textsOf('.wkd-t')).not.toContain('line 1500')
  vi.useFakeTimers()
})
