import { expect, test, vi } from 'vitest'
import { sleep } from '@/util/wait'
import { giveGround } from './ground'

const FRAME = 'M5 5H85V35H5z'

test.each([
  ['black lines', `<path d="${FRAME}" fill="none" stroke="#000"/>`, 'paper'],
  ['white lines', `<path d="${FRAME}" fill="none" stroke="#fff"/>`, 'slate'],
  ['light boxes with dark words', `<path d="${FRAME}" fill="#ffc"/><text x="20" y="25">Start</text>`, 'paper'],
  [
    'light boxes in frames',
    `<path d="${FRAME}" fill="#ececff" stroke="#9370db"/><path d="M85 20H90" stroke="#333"/>`,
    'paper',
  ],
  ['a blue ring', '<circle cx="45" cy="20" r="15" fill="none" stroke="#3b82f6" stroke-width="4"/>', 'paper'],
  [
    'a white name beside a blue mark',
    '<path d="M5 9H20V30H5z" fill="#06f"/><text x="30" y="25" fill="#fff">Name</text>',
    'slate',
  ],
  ['a photo', '<rect width="90" height="40" fill="#fff"/>', ''],
])('%s get the ground on which they stand out', async (_, content, ground) => {
  expect(await groundOf(90, 40, content)).toBe(ground)
})

test.each([
  ['a generated picture', 1024, 1024, 'slate'],
  ['a wide one', 1536, 1024, 'slate'],
  ["a small phone's screenshot", 750, 1334, 'paper'],
  ['a photo', 2048, 1536, 'paper'],
])('white lines in %s, %i × %i px, get %s: not all are looked at', async (_, width, height, ground) => {
  expect(await groundOf(width, height, `<path d="${FRAME}" fill="none" stroke="#fff"/>`)).toBe(ground)
})

test('between two pictures a finger is heard', async () => {
  const looks = vi.spyOn(OffscreenCanvas.prototype, 'getContext')
  const [first, second] = [new Image(9, 9), new Image(9, 9)].map(giveGround)
  await first
  await sleep(0)
  expect(looks).toHaveBeenCalledTimes(1)
  await second
  expect(looks).toHaveBeenCalledTimes(2)
})

async function groundOf(width: number, height: number, content: string): Promise<string> {
  const img = new Image()
  const size = `width="${width}" height="${height}" viewBox="0 0 90 40"`
  img.src = `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" ${size}>${content}</svg>`)}`
  await img.decode()
  await giveGround(img)
  return img.className
}
