import { beforeEach, expect, test, vi } from 'vitest'
import { h } from '@/ui/dom'
import { initNotify } from '@/ui/notify'
import { urlB64ToUint8 } from '@/util/push-subkey'
import { sleep } from '@/util/wait'
import { type FakeSocket, openLine, useFakeLine } from '../../tests/support/fake-line'
import { setAccount } from './account'
import {
  askNotifyOnce,
  initWebPush,
  resetPushForIdentity,
  resubscribePushOnce,
  unsubscribePushForIdentityBoundary,
} from './web-push'
import { subscribePush } from './web-push/subscribe'

interface PushState {
  current: object | null
  hidesKeys: boolean
  /** Subscribing waits for this. */
  gate: Promise<void>
  shown: number
}

const KEY = 'BAECAw'
/**
 * Holds both characters in which the URL alphabet of base64 differs from the plain one, and no
 * padding.
 */
const NEW_KEY = 'BP_-AA'
const MEMO = 'ew_push_subkey'

let socket: FakeSocket
let browser: ReturnType<typeof standInRegistration>
let toastBox: HTMLElement

/** Headless Chromium refuses real subscriptions. */
function standInRegistration() {
  let made = 0
  const state: PushState = { current: null, hidesKeys: false, gate: Promise.resolve(), shown: 1 }
  const registration = {
    getNotifications: async () => [{ close: () => state.shown-- }],
    pushManager: {
      getSubscription: async () => state.current,
      async subscribe({ applicationServerKey }: { applicationServerKey: Uint8Array }) {
        // The number is drawn after the gate, so a held attempt leaves no subscription and uses up
        // no endpoint until it is released.
        await state.gate
        state.current = {
          endpoint: `https://push.test/${++made}`,
          options: { applicationServerKey: state.hidesKeys ? null : applicationServerKey.buffer },
          toJSON: () => ({ keys: { p256dh: 'p', auth: 'a' } }),
          // Clears whatever stands, even when called on an older subscription, so a late
          // unsubscribe that hits the next person's shows up.
          async unsubscribe() {
            state.current = null
          },
        }
        return state.current
      },
    },
  }
  const worker = { ready: Promise.resolve(registration), getRegistration: async () => registration }
  // Without `configurable`, the second test's setup would throw on defining it again.
  Object.defineProperty(navigator, 'serviceWorker', { value: worker, configurable: true })
  // Gives back `state` itself, not a copy: what a test sets on `browser` is what the closures
  // above read.
  return Object.assign(state, { worker })
}

/**
 * Shortens a frame to its type and the endpoint's last digit, as in `push_subscribe 1`. That tells
 * subscriptions apart up to nine.
 */
const pushFrames = () =>
  socket.sent.flatMap(({ type, endpoint }) =>
    String(type).startsWith('push') ? `${type} ${String(endpoint).at(-1)}` : [],
  )

useFakeLine()

beforeEach(async () => {
  browser = standInRegistration()
  toastBox = h('div')
  initNotify(toastBox, null)
  initWebPush({ nativeOwnsTransport: () => false, nativePushLogout: async () => {} })
  // Clears the once-per-page flags that an earlier test may have set. The ledger's generation is
  // not reset and just goes on rising.
  resetPushForIdentity()
  setAccount({ email: 'ann@x.org', verified: true })
  socket = await openLine()
})

test('a subscription is made with the service’s key and reported in both forms', async () => {
  expect(await subscribePush(NEW_KEY, false)).toBe(true)
  const flat = { endpoint: 'https://push.test/1', keys: { p256dh: 'p', auth: 'a' } }
  expect(socket.framesOf('push_subscribe')).toMatchObject([{ ...flat, subscription: flat, device: expect.any(String) }])
  expect([...urlB64ToUint8(NEW_KEY)]).toEqual([4, 255, 254, 0])
  expect(toastBox.textContent).toBe('Subscribed to push')
})

test('a worker that takes long to install is waited for', async () => {
  browser.worker.ready = sleep(15_000).then(browser.worker.getRegistration)
  const attempt = subscribePush(KEY, false)
  // The attempt is awaited only after the clock has moved; awaited before, it would never end.
  await vi.advanceTimersByTimeAsync(15_000)
  expect([await attempt, toastBox.textContent]).toEqual([true, 'Subscribed to push'])
})

/**
 * The same endpoint reported twice: the subscription was kept. Below, the old one is given up and
 * a second one made.
 */
const KEPT = ['push_subscribe 1', 'push_subscribe 1']
const RENEWED = ['push_subscribe 1', 'push_unsubscribe 1', 'push_subscribe 2']

// A key that the browser tells decides without the memo. Where it is hidden the memo decides, and
// with neither the subscription is renewed, even for the same key.
test.for([
  { key: KEY, hidesKeys: false, memo: false, frames: KEPT },
  { key: NEW_KEY, hidesKeys: false, memo: true, frames: RENEWED },
  { key: KEY, hidesKeys: true, memo: true, frames: KEPT },
  { key: NEW_KEY, hidesKeys: true, memo: true, frames: RENEWED },
  { key: KEY, hidesKeys: true, memo: false, frames: RENEWED },
])('the next start with key $key, hidden keys $hidesKeys, memo $memo', async ({ key, hidesKeys, memo, frames }) => {
  // Set before the first subscription, whose options are fixed when it is made.
  browser.hidesKeys = hidesKeys
  await subscribePush(KEY, true)
  if (!memo) localStorage.removeItem(MEMO)
  await subscribePush(key, true)
  expect(pushFrames()).toEqual(frames)
  expect(toastBox.textContent).toBe('')
})

test('a boundary tells the service before it waits, and leaves no subscription and no notification', async () => {
  await subscribePush(KEY, true)
  const leaving = unsubscribePushForIdentityBoundary()
  // Checked before anything is awaited. The frame still names endpoint 1 although the memo is
  // gone, because the endpoint is read before the memo is removed.
  expect([pushFrames().at(-1), localStorage.getItem(MEMO)]).toEqual(['push_unsubscribe 1', null])
  await leaving
  expect([browser.current, browser.shown]).toEqual([null, 0])
})

test('an attempt that a boundary overtakes undoes itself, and the next person’s stands', async () => {
  let letThrough = () => {}
  browser.gate = new Promise((resolve) => (letThrough = resolve))
  const anns = subscribePush(KEY, false)
  // Lets the first attempt get as far as the gate, so that the boundary really overtakes it.
  await vi.advanceTimersByTimeAsync(0)
  void unsubscribePushForIdentityBoundary()
  const bobs = subscribePush(KEY, true)
  letThrough()
  expect([await anns, await bobs]).toEqual([false, true])
  // Endpoint 1 was made and undone without a report. No unsubscribe frame goes out either, since
  // no memo named an endpoint at the boundary.
  expect(pushFrames()).toEqual(['push_subscribe 2'])
  expect(browser.current).toMatchObject({ endpoint: 'https://push.test/2' })
  expect(toastBox.textContent).toBe('')
})

// An attempt still waiting for its worker must not delay the boundary at all; one that waits for
// the push service may do so for the full `ATTEMPTS_WAIT_MS`.
test.for([
  ['worker', 0],
  ['push service', 10_000],
] as const)('a %s that never answers holds a sign-out for %i ms', async ([who, ms]) => {
  let letThrough = () => {}
  const never = new Promise<void>((resolve) => (letThrough = resolve))
  if (who === 'worker') browser.worker.ready = never.then(browser.worker.getRegistration)
  else browser.gate = never
  const attempt = subscribePush(KEY, true)
  await vi.advanceTimersByTimeAsync(0)
  const ended = vi.fn()
  void unsubscribePushForIdentityBoundary().then(ended)
  await vi.advanceTimersByTimeAsync(ms)
  expect(ended).toHaveBeenCalled()
  letThrough()
  // Released after the boundary has ended, the attempt finds another generation and leaves nothing
  // behind.
  expect([await attempt, browser.current, pushFrames()]).toEqual([false, null, []])
})

test('the question comes with a tap, never to nobody, and again only until it was answered', async () => {
  const browserAsks = { permission: 'default', requestPermission: vi.fn(async () => browserAsks.permission) }
  vi.stubGlobal('Notification', browserAsks)
  const { requestPermission } = browserAsks
  async function dashboardsThenTaps() {
    // Walks the string by letter, so the dashboard comes three times; only the first may put up a
    // listener.
    for (const _ of 'two') askNotifyOnce({ vapidPublicKey: KEY })
    // The click listener is added only once the subscriber module has loaded; an earlier tap would
    // be missed.
    await vi.dynamicImportSettled()
    const before = requestPermission.mock.calls.length
    document.body.click()
    document.body.click()
    await vi.advanceTimersByTimeAsync(0)
    return requestPermission.mock.calls.length - before
  }
  setAccount(null)
  expect(await dashboardsThenTaps()).toBe(0)
  setAccount({ email: 'ann@x.org', verified: true })
  // The answer stays `default`, which counts as none: nothing is stored, yet the same page does
  // not ask again.
  expect([await dashboardsThenTaps(), await dashboardsThenTaps()]).toEqual([1, 0])
  expect([localStorage.getItem('push.asked.v1'), toastBox.textContent]).toEqual([null, ''])

  // The next start.
  resetPushForIdentity()
  // Now the request itself changes the permission, as a refusal does, and the answer is
  // remembered.
  requestPermission.mockImplementation(async () => (browserAsks.permission = 'denied'))
  expect(await dashboardsThenTaps()).toBe(1)
  expect(toastBox.textContent).toContain('Notifications blocked')
  expect(localStorage.getItem('push.asked.v1')).not.toBeNull()
})

test('the silent resubscription runs once per person', async () => {
  vi.stubGlobal('Notification', { permission: 'granted' })
  // The dashboard without a key returns before the flag is set, so it does not use up the one run;
  // the third finds the flag set.
  for (const dash of [{}, { vapidPublicKey: KEY }, { vapidPublicKey: KEY }]) resubscribePushOnce(dash)
  await expect.poll(pushFrames).toEqual(['push_subscribe 1'])
  resetPushForIdentity()
  resubscribePushOnce({ vapidPublicKey: KEY })
  // The reset alone unsubscribes nothing, so the same endpoint is reported again.
  await expect.poll(pushFrames).toEqual(KEPT)
})
