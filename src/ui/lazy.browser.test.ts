import { beforeEach, expect, test, vi } from 'vitest'
import { setActiveBrain } from '@/net/active-brain'
import { withRoom } from './lazy'

beforeEach(() => {
  document.body.dataset.screen = 'chat'
  setActiveBrain('assistant')
})

test.for<[string, () => void, boolean]>([
  ['is still waited for', () => {}, true],
  ['is not wanted on another screen', () => document.body.setAttribute('data-screen', 'list'), false],
  ['is not wanted in another thread', () => setActiveBrain('agent:nova'), false],
  ['gives way to a later tap', () => withRoom(new Promise(() => {}), () => {}), false],
])('what a tap opens, and comes late, %s', async ([, meanwhile, opens]) => {
  const open = vi.fn()
  const room = Promise.resolve()
  withRoom(room, open)
  meanwhile()
  await room
  expect(open.mock.calls.length > 0).toBe(opens)
})
