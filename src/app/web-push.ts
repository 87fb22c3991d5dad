/**
 * Web push, by which the service reaches a closed page. A subscription belongs to the person who is signed in:
 * at every identity boundary the service is told, the shown notifications are closed and the browser unsubscribes.
 */

import { local } from '@/net/storage'
import { wsSend, wsSendConfirmed } from '@/net/ws'
import { mayFail } from '@/util/attempt'
import { within } from '@/util/wait'
import { onWipe } from '@/util/wipe'
import { FRAME } from '@/wire/frames'
import type { Dashboard } from '@/wire/types'
import { loginStands } from './account'
import { ASKED_KEY, forgetSubKey, ledger, pushMemoEndpoint } from './web-push/ledger'

type Subscriber = typeof import('./web-push/subscribe')

interface WebPushDeps {
  /** True while the native call runtime owns the transport. */
  nativeOwnsTransport(): boolean
  nativePushLogout(): Promise<void>
}

const LOGOUT_STEP_MS = 2500
/** A push service that never answers must not hold up a sign-out. */
const ATTEMPTS_WAIT_MS = 10_000

let deps: WebPushDeps
let resubscribed = false
let asking = false

export function initWebPush(given: WebPushDeps): void {
  deps = given
}

/** Refreshes the service's record without a word, once per page and person. */
export function resubscribePushOnce({ vapidPublicKey: key }: Partial<Dashboard>): void {
  if (resubscribed || !key || !loginStands() || permission() !== 'granted') return
  resubscribed = true
  withSubscriber((room) => room.subscribePush(key, true))
}

/**
 * The app asks on its own until it is answered, once per page; a refusal is changed in the system's settings. Safari lets
 * a page ask only within a tap, so the question waits for the next one.
 */
export function askNotifyOnce({ vapidPublicKey: key }: Partial<Dashboard>): void {
  if (asking || resubscribed || !key || !loginStands()) return
  if (local.get(ASKED_KEY) !== null || permission() !== 'default') return
  asking = true
  withSubscriber((room) => {
    const { generation } = ledger
    const ask = () => generation === ledger.generation && void mayFail('push', () => room.askNotify(key))
    document.addEventListener('click', ask, { capture: true, once: true })
  })
}

/** The next person's first dashboard subscribes again. */
export function resetPushForIdentity(): void {
  resubscribed = false
  asking = false
}
onWipe('quota, depth, own key and push', resetPushForIdentity)

/**
 * Everything that orders things happens before the first wait, so a caller that does not wait is just as safe.
 * Telling the service is best effort; unsubscribing the browser is the hard boundary. Always ends, never fails.
 */
export async function unsubscribePushForIdentityBoundary(): Promise<void> {
  ledger.generation++
  const told = Promise.all([tellService(pushMemoEndpoint()), settleLogoutControl(deps.nativePushLogout)])
  forgetSubKey()
  // An attempt that outlasts this wait finds the generation changed and undoes itself.
  const earlier = Promise.all([ledger.cleanup, within(ATTEMPTS_WAIT_MS, ledger.attempts, null)])
  ledger.cleanup = earlier.then(() => settleLogoutControl(unsubscribeBrowser))
  await ledger.cleanup
  await told
}

async function tellService(endpoint: string): Promise<void> {
  if (!endpoint) return
  const frame = { type: FRAME.PUSH_UNSUBSCRIBE, endpoint }
  await settleLogoutControl(() => (deps.nativeOwnsTransport() ? wsSendConfirmed(frame) : wsSend(frame)))
}

async function unsubscribeBrowser(): Promise<void> {
  // Not `ready`, which waits for ever where no worker was installed.
  const registration = await navigator.serviceWorker?.getRegistration()
  if (!registration) return
  await mayFail('push', async () => {
    const alsoScheduled = { tag: '', includeTriggered: true }
    for (const shown of (await registration.getNotifications?.(alsoScheduled)) ?? []) shown.close()
  })
  await (await registration.pushManager?.getSubscription())?.unsubscribe()
}

function settleLogoutControl(step: () => unknown): Promise<unknown> {
  return within(LOGOUT_STEP_MS, mayFail('push', step), null)
}

/** The shells have no web notifications. Reading it waits for the browser's own process, so it is asked last. */
function permission(): NotificationPermission | undefined {
  return globalThis.Notification?.permission
}

function withSubscriber(use: (room: Subscriber) => unknown): void {
  const { generation } = ledger
  void mayFail('push', async () => {
    const room = await import('./web-push/subscribe')
    if (generation === ledger.generation) await use(room)
  })
}
