/*
 * Drives the frame queue and the late blocks together on fake timers, and checks what is heard and
 * in which sequence. Frames enter through `inTurn` with `awaitsBlock` as their reason to wait, and
 * a block's arrival releases them. Queue, handler table and block list are module state that
 * outlives a test, so each block with frames claims a name no other test uses.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { runWipeStep } from '@/util/wipe'
import type { HandledName } from '@/wire/types'
import { addHandlers, FRAME_HANDLERS, inTurn } from './in-turn'
import { awaitsBlock, lateBlock, leaveFirstScreenAlone, retryLateBlocks } from './late'

const heard: string[] = []
const hear = ({ type }: { type: string }) => void heard.push(type)

addHandlers({ catchup: hear })

/** Not through the dispatcher, which would list the real blocks beside these. */
function receive(...types: HandledName[]): void {
  // The table is asked when the job runs, not when it is queued: a frame is heard only if its
  // handler has been added by then.
  for (const type of types)
    inTurn(
      () => type in FRAME_HANDLERS && hear({ type }),
      () => awaitsBlock(type),
    )
}

/** A block for one frame, whose code comes as `fetches` say, one for each try. */
function blockFor(name: HandledName, ...fetches: (() => Promise<void>)[]): void {
  const code = { wire: () => void heard.push('wired'), frames: { [name]: hear } }
  // A fetch that resolves, or none left in the list, yields `code`; only a rejection makes the try
  // fail.
  void lateBlock(async () => (await fetches.shift()?.()) ?? code, { frames: [name] })
}

const lost = () => Promise.reject(new Error('No line'))
const slow = (ms: number) => () => new Promise<void>((arrive) => setTimeout(arrive, ms))

beforeEach(() => {
  heard.length = 0
  vi.useFakeTimers()
  vi.spyOn(console, 'warn').mockReturnValue()
})
afterEach(() => void vi.useRealTimers())

// The tries fall at 0, 500 and 1500 ms, and the third succeeds, well within the queue's patience
// of 8000 ms.
test('frames keep their order across loads that fail', async () => {
  blockFor('notify', lost, lost)
  receive('catchup', 'notify', 'catchup', 'notify')
  expect(heard).toEqual(['catchup'])
  await vi.advanceTimersByTimeAsync(2000)
  expect(heard).toEqual(['catchup', 'wired', 'notify', 'catchup', 'notify'])
})

// Patience ends at 8 s, which lets the first `catchup` past. It stays ended while `ask_drop`
// waits, so the second passes at once.
test('code that stays away does not silence the rest, and its frames are still there when it comes', async () => {
  blockFor('ask_drop', slow(60_000))
  receive('ask_drop', 'catchup')
  await vi.advanceTimersByTimeAsync(10_000)
  receive('catchup')
  expect(heard).toEqual(['catchup', 'catchup'])
  await vi.advanceTimersByTimeAsync(50_000)
  expect(heard).toEqual(['catchup', 'catchup', 'wired', 'ask_drop'])
})

// Six tries fail, the last at 15.5 s, and the next would come at 31.5 s.
test('a new connection does not wait out the pause that grew without one', async () => {
  blockFor('feed_init', ...Array(6).fill(lost))
  receive('feed_init')
  await vi.advanceTimersByTimeAsync(16_000)
  expect(heard).toEqual([])
  retryLateBlocks()
  await vi.advanceTimersByTimeAsync(0)
  expect(heard).toEqual(['wired', 'feed_init'])
})

// The wipe empties the queue but does not cancel the load, so the block is still wired.
test('what waited for one person never reaches the next', async () => {
  blockFor('ask_sync', slow(100))
  receive('ask_sync', 'catchup')
  runWipeStep('transport')
  await vi.advanceTimersByTimeAsync(100)
  expect(heard).toEqual(['wired'])
})

// A tap calls `load` directly; a waiting frame goes through `fetch`, which first sits out the 250
// ms.
test('after the start, only a tap brings a block at once', async () => {
  leaveFirstScreenAlone()
  blockFor('agent_message')
  receive('agent_message')
  lateBlock(async () => ({ wire: () => void heard.push('tapped') })).use(() => {})
  await vi.advanceTimersByTimeAsync(1)
  expect(heard).toEqual(['tapped'])
  await vi.advanceTimersByTimeAsync(1000)
  expect(heard).toEqual(['tapped', 'wired', 'agent_message'])
})

test('a second handler for a frame is an error', () => {
  expect(() => addHandlers({ catchup: hear })).toThrow('catchup')
})
