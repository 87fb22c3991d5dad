/*
 * Drives the mute gate with a live list that each test can change and a record of the stops it
 * asked for.
 */
import { expect, test } from 'vitest'
import type { TurnId } from '@/wire/types'
import { createSpeakStop } from './stop-speak'

function stage(live: TurnId[], canShow = true) {
  const stops: string[] = []
  const gate = createSpeakStop({
    live: () => live,
    // The push returns a length above zero, so the splice runs and empties the very list that the
    // gate reads.
    stop: (reason) => stops.push(reason) && live.splice(0),
    canShow: () => canShow,
    syncNative() {},
  })
  return { gate, stops, allowed: (...turns: TurnId[]) => turns.filter(gate.mayAuto) }
}

test('after a hang-up the reply under way finishes, and others wait until it has', () => {
  const live = [7]
  const { gate, stops, allowed } = stage(live)
  // Grace holds root 7: segment 7.2 shares it, while 70 is another root.
  expect([gate.hangup(), allowed(7, '7.2', 70, 8), stops]).toEqual([1, [7, '7.2'], []])
  live.pop()
  expect(allowed(8)).toEqual([8])
})

test('a voice that nothing on screen could stop ends with the call', () => {
  const { gate, stops, allowed } = stage([7], false)
  expect([gate.hangup(), stops, allowed('7.1', 8)]).toEqual([0, ['speak_stop'], ['7.1', 8]])
})

test('a stop mutes the eight newest replies, each until its number is used again', () => {
  // Of ten roots the mute keeps 3 to 10, and forgetting 10.2 frees 10.
  const { gate, allowed } = stage([1, 2, 3, 4, 5, 6, 7, 8, '9.1', 10])
  gate.hangup()
  gate.stop()
  gate.forget('10.2')
  expect(allowed(2, 3, '3.1', 9, 10, 11)).toEqual([2, 10, 11])
})
