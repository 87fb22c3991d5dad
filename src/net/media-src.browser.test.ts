import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { bumpIdentityGeneration } from '@/util/identity'
import { saveBackend } from './backend'
import { clearMediaSrcCache, fetchMediaBytes, fetchMediaDoc, setMediaSrc } from './media-src'

const FILE = `${location.origin}/uploads/a.png`
const ELSEWHERE = 'http://127.0.0.1:9/uploads/a.png'

let bearers: (string | null)[] = []

beforeEach(() => {
  bearers = []
  saveBackend({ mode: 'cloud', token: 'mine' })
  vi.stubGlobal('Capacitor', { isNativePlatform: () => true, getPlatform: () => 'ios' })
})
afterEach(clearMediaSrcCache)

function serve(...statuses: number[]): void {
  vi.stubGlobal('fetch', async (_: string, options?: RequestInit) => {
    bearers.push(new Headers(options?.headers).get('authorization'))
    return new Response('bytes', { status: statuses.shift() ?? 200 })
  })
}

function show(url: string): HTMLElement {
  const bubble = document.createElement('div')
  setMediaSrc(bubble.appendChild(new Image()), url)
  return bubble
}

test.each([
  [[401, 200], 'img[src^="blob:"]'],
  [[401, 401], '.media-authwait'],
  [[404], `img[src="${FILE}"]`],
])('in a shell, the answers %j leave %s', async (statuses, selector) => {
  serve(...statuses)
  const bubble = show(FILE)
  await expect.poll(() => bubble.querySelector(selector)).not.toBeNull()
  expect(bearers).toEqual(statuses.map(() => 'Bearer mine'))
})

test.each([
  ['image/png', 'blob:', 'image/png'],
  ['video/mp4', 'blob:', 'video/mp4'],
  ['image/svg+xml', 'data:', 'image/svg+xml'],
  ['image/other+xml', 'blob:', 'application/octet-stream'],
  ['text/html', 'blob:', 'application/octet-stream'],
])('what is served as %s gets no address under which it could run as our page', async (type, scheme, declared) => {
  const { fetch } = window
  vi.stubGlobal('fetch', async () => new Response('<script></script>', { headers: { 'content-type': type } }))
  const img = new Image()
  setMediaSrc(img, FILE)
  await expect.poll(() => img.src.slice(0, 5)).toBe(scheme)
  expect((await fetch(img.src)).headers.get('content-type')).toBe(declared)
})

test('the token goes neither to another origin nor out of a browser', async () => {
  serve()
  expect(show(ELSEWHERE).querySelector('img')?.src).toBe(ELSEWHERE)
  expect(await fetchMediaDoc(ELSEWHERE)).toBe('err')
  await fetchMediaBytes(ELSEWHERE)

  vi.stubGlobal('Capacitor', undefined)
  expect(show(FILE).querySelector('img')?.src).toBe(FILE)
  await fetchMediaDoc(FILE)
  expect(bearers).toEqual([null, null])
})

test('a redraw fetches nothing again, and the 49th picture frees the first', async () => {
  serve()
  const revoke = vi.spyOn(URL, 'revokeObjectURL')
  const bubbles = Array.from({ length: 49 }, (_, n) => show(`${FILE}?${n}`))
  await expect.poll(() => bubbles.every((bubble) => bubble.querySelector('[src]'))).toBe(true)
  expect(revoke).toHaveBeenCalledOnce()
  expect(bubbles.filter((_, n) => show(`${FILE}?${n}`).querySelector('[src]'))).toHaveLength(48)
  await expect.poll(() => revoke).toHaveBeenCalledTimes(2)
})

test('a picture that arrives after a change of person is thrown away', async () => {
  serve()
  const bubble = show(FILE)
  bumpIdentityGeneration()
  const later = show(`${FILE}?later`)
  await expect.poll(() => later.querySelector('[src]')).not.toBeNull()
  expect(bubble.querySelector('[src]')).toBeNull()
})
