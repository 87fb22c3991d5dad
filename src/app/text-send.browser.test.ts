import { beforeEach, expect, test, vi } from 'vitest'
import { initBubble, textBubble } from '@/ui/bubble'
import { h } from '@/ui/dom'
import { createMsgFate } from '@/ui/msg-fate'
import { bumpIdentityGeneration } from '@/util/identity'
import { table } from '@/util/table'
import { wsSendForCurrentIdentity } from './account'
import { initTextSend, onQueueAction, resetForIdentity, sendText } from './text-send'

vi.mock('./account', () => ({
  loginStands: () => true,
  onAccountChange() {},
  blockIfNotLoggedIn: () => false,
  blockIfNoConsent: () => false,
  wsSendForCurrentIdentity: vi.fn(),
}))
vi.mock('@/net/conn-epoch', async (load) => ({ ...(await load<object>()), connAccepted: () => true }))
vi.mock('./head-status', () => ({ renderHead() {}, setStatus() {} }))

const ta = h('textarea')
const logEl = document.body.appendChild(h('div'))
const MF = createMsgFate({ logEl, onScreen: () => true, onAction: onQueueAction })
const hasStaged = vi.fn(() => false)
let refuse = () => {}
const refusedLater = () =>
  new Promise<boolean>((answer) => {
    refuse = () => answer(false)
  })

initBubble(logEl)
initTextSend({
  ta,
  MF,
  hasStaged,
  sendBtn: h('button'),
  flushStaged: refusedLater,
  replyBooks: { replyingByBrain: table(), replyMeta: table(), queuedByBrain: table(), replyToByTurn: table() },
  ensureSession() {},
  applyServerResetEpoch: () => false,
  slashMenuOpen: () => false,
})

beforeEach(() => {
  vi.useFakeTimers()
  vi.mocked(wsSendForCurrentIdentity).mockImplementation(refusedLater)
  hasStaged.mockReturnValue(false)
  resetForIdentity()
  MF.reset()
  logEl.replaceChildren()
})

function editQueuedLine(): void {
  MF.track('a', textBubble('me', 'queued'), 'assistant', 'queued')
  MF.frame({ type: 'turn_queued', brain: 'assistant', cmid: 'a', position: 1, at: 0 }, 0)
  logEl.querySelector<HTMLElement>('[data-op=edit]')?.click()
}

function changePerson(): void {
  bumpIdentityGeneration()
  resetForIdentity()
}

const ROADS = { 'an edit': editQueuedLine, 'a caption': () => hasStaged.mockReturnValue(true) }

test.each([
  ['an edit', false, 'secret\nlater'],
  ['an edit', true, 'later'],
  ['a caption', false, 'secret\nlater'],
  ['a caption', true, 'later'],
] as const)('%s is refused, another person is here by then: %s; the composer holds %j', async (road, other, left) => {
  ROADS[road]()
  ta.value = 'secret'
  await sendText()
  expect(ta.value).toBe('')

  if (other) changePerson()
  ta.value = 'later'
  refuse()
  await vi.advanceTimersByTimeAsync(15_000)
  expect(ta.value).toBe(left)
})
