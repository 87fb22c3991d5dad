/*
 * Runs the call pickup against a scripted shell and checks which orders reach it and what the
 * person is told. A helper starts a native call in hold-to-talk mode and logs each order as text,
 * so that a test can compare the whole sequence. The answers come from the test, and the notices
 * land in two elements shared by all tests here.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { t } from '@/i18n'
import { createCallPickup, PICKUP_KEY } from './call-ptt'
import { h } from './dom'
import { initNotify } from './notify'

const notice = h('div')
const errorLine = h('div')
initNotify(notice, errorLine)

// The controller reads the mode once, when it is created, so this must be stored before
// `nativeCall` runs.
beforeEach(() => localStorage.setItem(PICKUP_KEY, 'ptt'))

function nativeCall(answer: () => Promise<unknown>, pickup = 'v1') {
  const composeEl = h('div')
  const orders: string[] = []
  const world = { blocked: false, orders, setMic: vi.fn(), composeEl }
  const nothing = () => {}
  const controller = createCallPickup({
    ...world,
    ...{ interrupt: nothing, setStatus: nothing, showPhase: nothing, riding: nothing, onShellSent: nothing },
    ...{ onPickup: nothing, syncNative: nothing, showThreadStatus: nothing },
    alive: () => true,
    // Replaces the plain `blocked` spread in above and reads it at each call, so a test can close
    // the gate in mid-call.
    blocked: () => world.blocked,
    send: async () => '',
    keep: nothing,
    nativePickup({ mode, holding, cancel }) {
      world.orders.push(`${mode}${holding ? ' holding' : ''}${cancel ? ' cancel' : ''}`)
      return answer()
    },
  })
  controller.callStarted({ native: true, pickup })
  return { controller, world }
}

test.each([
  [{ sent: true, verdict: 'silent_recording' }, 'native', t('ptt.silent'), ''],
  [{ queued: true }, 'queued', `🕓 ${t('outbox.waiting')}`, ''],
  [{ verdict: 'too_short' }, '', t('ptt.too_short'), ''],
  [{ ok: false }, '', undefined, t('err.not_connected_send')],
])("the shell's answer %j to a hold is told as it is", async (answer, result, said, error) => {
  // The element is shared, so the error of an earlier row would otherwise still be there.
  errorLine.textContent = ''
  vi.stubGlobal('__uvraNativeSurfaceLive', true)
  const { controller, world } = nativeCall(async () => answer)
  controller.press()
  expect([await controller.release(), errorLine.textContent]).toEqual([result, error])
  if (said) expect(notice.textContent).toBe(said)
  // Letting go is the order without "holding". In a native call the web microphone is never
  // touched, and with the live flag set no controls are built in the page.
  expect([world.orders, world.setMic.mock.calls, world.composeEl.children.length]).toEqual([
    ['ptt holding', 'ptt'],
    [],
    0,
  ])
})

test('the shell drops a hold when the mode changes or the call ends, and records nothing behind a closed gate', () => {
  const { controller, world } = nativeCall(() => Promise.reject(new Error('gone')))
  controller.press()
  controller.toggle()
  controller.toggle()
  world.blocked = true
  expect(controller.press()).toBe(false)
  world.blocked = false
  controller.press()
  controller.callEnded()
  // The first toggle cancels the hold while the mode is still "ptt", and only then orders "live".
  // The press behind the closed gate leaves no entry.
  expect(world.orders).toEqual(['ptt holding', 'ptt cancel', 'live', 'ptt', 'ptt holding', 'ptt cancel'])
})

// An empty receipt leaves the controller disengaged, so the stored "ptt" mode has no effect on
// this call.
test('an older shell, which cannot hold, is given no orders', () => {
  const { controller, world } = nativeCall(async () => ({}), '')
  expect([controller.inCall(), controller.press(), controller.statusKey(), world.orders]).toEqual([
    false,
    false,
    undefined,
    [],
  ])
})
