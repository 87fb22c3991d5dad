/*
 * Checks the arithmetic of the picture viewer: where a zoom puts the picture, which way a drag
 * steps, and how far a drag beyond the ends gives.
 */
import { expect, test } from 'vitest'
import { AT_REST, addSample, type DragSample, damped, stepOfDrag, zoomed } from './viewer-geometry'

/**
 * At 4× the picture is 1600 by 1200, so it overhangs the layer by 600 on each side and by 200
 * above and below.
 */
const STAGE = { picture: { width: 400, height: 300 }, layer: { width: 400, height: 800 } }
const at = (x: number, y = 0) => ({ x, y })

// The shift is the finger minus the scaled grip: 100 - 2.5 × 100 = -150.
test.each([
  ['keeps the point under the finger', AT_REST, 2.5, at(100), at(100), { s: 2.5, x: -150, y: 0 }],
  ['follows fingers that move while they spread', AT_REST, 4, at(10, 10), at(60, -20), { s: 4, x: 20, y: -60 }],
  ['stops where an edge meets the edge', { s: 4, x: 0, y: 0 }, 4, at(0), at(900, -900), { s: 4, x: 600, y: -200 }],
  ['holds at 5×', AT_REST, 9, at(0), at(0), { s: 5, x: 0, y: 0 }],
  ['lands centred below 1×', { s: 2, x: 80, y: 0 }, 0.7, at(0), at(50), AT_REST],
  ['takes no number for 1×', { s: 2, x: 80, y: 0 }, Number.NaN, at(0), at(0), AT_REST],
])('a zoom %s', (_, from, scale, grip, finger, expected) => {
  expect(zoomed(from, scale, grip, finger, STAGE)).toEqual(expected)
})

// Each row gives the width, the offsets by millisecond, the moment of the lift and the step; a
// drag to the left steps forward, as 1.
test.each([
  ['far, then resting', 400, { 0: -10, 500: -81 }, 700, 1],
  ['not far enough', 400, { 0: -10, 500: -79 }, 700, 0],
  ['on a narrow screen', 200, { 0: 10, 500: 55 }, 700, 0],
  ['a short fling', 400, { 0: 10, 40: 30 }, 40, -1],
  ['too short a fling', 400, { 0: 0, 40: -20 }, 40, 0],
  ['a fling, and a rest before the lift', 400, { 0: 10, 40: 30 }, 121, 0],
  ['far, and drifting back', 400, { 0: -10, 400: -140, 500: -130, 540: -120, 580: -90, 620: -82 }, 620, 1],
  ['far, but flung back', 400, { 0: -10, 400: -150, 440: -130, 500: -100 }, 500, 0],
])('a drag: %s', (_, width, path, lifted, step) => {
  const samples: DragSample[] = []
  // Whole-number keys are listed in ascending order, so the samples arrive in the order of time.
  for (const [ms, dx] of Object.entries(path)) addSample(samples, { at: Number(ms), dx })
  expect(stepOfDrag(samples, lifted, width)).toBe(step)
})

test('beyond the ends a drag never gives half a screen', () => {
  // Truncation goes towards zero, so both directions give the same figure, and 199 shows that even
  // a huge drag stays under half of 400.
  expect([600, -600, 1e6].map((dx) => Math.trunc(damped(dx, 400)))).toEqual([124, -124, 199])
})
