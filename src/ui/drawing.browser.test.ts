/*
 * Checks the three answers of `canDraw`: false for a drawing with too many parts, true for one
 * that may be shown, undefined for one whose mark was left in storage. The trial painting ends
 * with `getImageData`, so the tests replace that call to look at the storage, move the clock or
 * close the page in the very middle of a trial.
 */
import { expect, test, vi } from 'vitest'
import { hashOf } from '@/util/marks'
import { canDraw } from './drawing'

/**
 * The `xlink` prefix must be declared, or the disguised drawing below would not parse.
 */
const svg = (content: string) =>
  `<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink" viewBox="0 0 9 9">${content}</svg>`
const drawing = (source: string) => new Blob([source], { type: 'image/svg+xml' })

/** Seven parts, each of which shows the one before ten times. */
const tower = [1, 2, 3, 4, 5, 6, 7].map((at) => `<g id="g${at}">${`<use href="#g${at - 1}"/>`.repeat(10)}</g>`).join('')
/**
 * By the count of `partsOf`, `g0` is 1 and each further group 11 plus ten times the one before:
 * 21, 221, 2221, 22221. The fifth has 222221 and is past the limit of 120000 already.
 */
const endless = `<path id="g0" d="M1 1h1v1z"/>${tower}`

// The count reads the parsed drawing, where the disguise and the entity have become plain
// addresses. Of two parts with one id the first is found, and of two declarations of an entity the
// first holds, so the harmless second ones hide nothing.
test.each([
  ['a part that shows another ten times, and so on', svg(endless)],
  ['the same in disguise', svg(endless.replaceAll(/href="#(g.)"/g, "xlink:href = '&#x23;$1'"))],
  ['the same, its parts given twice', svg(endless + tower.replaceAll(/<use.*?>/g, ''))],
  ['the same by an entity', `<!DOCTYPE svg [<!ENTITY a "#g"><!ENTITY a "#">]>${svg(endless.replaceAll('#g', '&a;'))}`],
])('%s is refused at once', async (_, source) => {
  expect(await canDraw(drawing(source))).toBe(false)
})

// The 9000 paths and their root make 9001 parts. In the ring, a part that is still being counted
// gives 0, which ends the walk.
test.each([
  ['a chart', svg('<path d="M1 1h1v1z"/>'.repeat(9000))],
  ['parts that show each other', svg('<g id="a"><use href="#b"/></g><g id="b"><use href="#a"/></g>')],
  ['one that cannot be read, which its picture tells', '<svg'],
])('%s shows', async (_, source) => {
  expect(await canDraw(drawing(source))).toBe(true)
})

test('the mark of a drawing is there while it is painted, and one that left it is tried only when asked for', async () => {
  const marks = () => localStorage.getItem('ew_drawings')
  const painted = vi.spyOn(OffscreenCanvasRenderingContext2D.prototype, 'getImageData')
  const whilePainted: (string | null)[] = []
  painted.mockImplementation(() => {
    whilePainted.push(marks())
    return new ImageData(1, 1)
  })
  const sources = [svg('<path/>'), svg('<rect/>')] as const
  const [one, other] = [drawing(sources[0]), drawing(sources[1])]
  expect(await Promise.all([canDraw(one), canDraw(other)])).toEqual([true, true])
  // Each list holds one mark only, though both were asked for at once: the lock lets the second
  // begin after the first has taken its mark away.
  expect(whilePainted).toEqual(sources.map((source) => JSON.stringify([hashOf(source)])))
  expect(marks()).toBe('[]')

  // Puts back the mark that a drawing leaves when the app stops during its trial.
  localStorage.setItem('ew_drawings', whilePainted[0] ?? '')
  expect(await Promise.all([canDraw(one), canDraw(other)])).toEqual([undefined, true])
  expect([await canDraw(one, true), await canDraw(one)]).toEqual([true, true])
})

test('one that was painted after all, but held up the app for a minute, leaves its mark, too', async () => {
  // The real clock must be kept before it is replaced, or the replacement would call itself.
  const now = performance.now.bind(performance)
  vi.spyOn(OffscreenCanvasRenderingContext2D.prototype, 'getImageData').mockImplementation(() => {
    vi.spyOn(performance, 'now').mockImplementation(() => now() + 60_000)
    return new ImageData(1, 1)
  })
  const slow = drawing(svg('<circle/>'))
  expect([await canDraw(slow), await canDraw(slow)]).toEqual([true, undefined])
})

test('a page that is closed while it paints blames nobody', async () => {
  let left: string | null = null
  vi.spyOn(OffscreenCanvasRenderingContext2D.prototype, 'getImageData').mockImplementation(() => {
    dispatchEvent(new Event('pagehide'))
    // Read during the painting, because afterwards the mark would be gone in any case.
    left = localStorage.getItem('ew_drawings')
    return new ImageData(1, 1)
  })
  await canDraw(drawing(svg('<line/>')))
  expect(left).toBe('[]')
})

test('a tab that stands still keeps no drawing waiting in the others', async () => {
  let end = () => {}
  void navigator.locks.request('uvra-drawing', () => new Promise<void>((go) => (end = go)))
  const patience = new AbortController()
  // Stands in for the ten seconds of waiting. The abort ends the wait for the lock, and the trial
  // runs without it.
  vi.spyOn(AbortSignal, 'timeout').mockReturnValue(patience.signal)
  const shows = canDraw(drawing(svg('<line/>')))
  patience.abort()
  expect(await shows).toBe(true)
  end()
})
