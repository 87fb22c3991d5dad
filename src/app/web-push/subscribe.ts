/** Asking for the permission, subscribing the browser with the service's key, and reporting the subscription. */

import { type MessageKey, t } from '@/i18n'
import { local } from '@/net/storage'
import { deviceId, wsSendConfirmed, wsSendUser } from '@/net/ws'
import { toast } from '@/ui/notify'
import { canReadServerKey, sameServerKey, urlB64ToUint8 } from '@/util/push-subkey'
import { FRAME } from '@/wire/frames'
import { blockIfNotLoggedIn } from '../account'
import { ASKED_KEY, forgetSubKey, ledger, memoSaysCurrent, rememberSubKey } from './ledger'

/** Asks before it waits for anything, or it would no longer be within the tap. */
export async function askNotify(vapid: string): Promise<void> {
  const asksFirst = Notification.permission === 'default'
  const answer = asksFirst ? await Notification.requestPermission() : Notification.permission
  if (answer === 'granted') await subscribePush(vapid, false)
  // Whoever only closed the question has blocked nothing, and is asked again some other time.
  else if (answer === 'denied') toast(t('bench.notify_blocked'))
  if (answer !== 'default') local.set(ASKED_KEY, String(Date.now()))
}

/** True when the service has been told of a subscription. */
export async function subscribePush(vapid: string, silent: boolean): Promise<boolean> {
  if (blockIfNotLoggedIn()) return false
  const { generation } = ledger
  const samePerson = () => generation === ledger.generation
  const say = (key: MessageKey) => !silent && samePerson() && toast(t(key))
  if (!('serviceWorker' in navigator && 'PushManager' in window)) {
    say('bench.notify_subwait')
    return false
  }

  // A new worker first fetches the whole app, for as long as the line takes. No sign-out has to wait for that.
  const { pushManager } = await navigator.serviceWorker.ready
  if (!samePerson()) return false

  const attempt = subscribeAndReport(pushManager, vapid, samePerson)
  ledger.attempts = Promise.allSettled([ledger.attempts, attempt])
  try {
    const reported = await attempt
    if (reported) say('bench.notify_subok')
    return reported
  } catch {
    say('bench.notify_subfail')
    return false
  }
}

/** False when the person left meanwhile; throws when the device failed. */
async function subscribeAndReport(manager: PushManager, vapid: string, samePerson: () => boolean): Promise<boolean> {
  await ledger.cleanup
  if (!samePerson()) return false

  const subscription = await ensureSubForKey(manager, vapid)
  if (samePerson()) {
    if (blockIfNotLoggedIn()) return false
    if (!(await report(subscription))) throw new Error('Not accepted')
    if (samePerson()) return true
  }
  forgetSubKey()
  await subscription.unsubscribe()
  return false
}

/** In doubt it renews: that costs one exchange, while a subscription of an old key would never receive anything. */
async function ensureSubForKey(manager: PushManager, vapid: string): Promise<PushSubscription> {
  const key = urlB64ToUint8(vapid)
  const current = await manager.getSubscription()
  const fits =
    current && (canReadServerKey(current) ? sameServerKey(current, key) : memoSaysCurrent(current.endpoint, vapid))
  const subscription = fits ? current : await renew(manager, current, key)
  rememberSubKey(subscription.endpoint, vapid)
  return subscription
}

async function renew(manager: PushManager, old: PushSubscription | null, key: BufferSource): Promise<PushSubscription> {
  const subscribe = () => manager.subscribe({ userVisibleOnly: true, applicationServerKey: key })
  if (!old) return subscribe()
  const dropOld = () =>
    old.unsubscribe().then(
      () => true,
      () => false,
    )

  const dropped = await dropOld()
  // Or the service would keep trying a dead address.
  if (old.endpoint) wsSendUser({ type: FRAME.PUSH_UNSUBSCRIBE, endpoint: old.endpoint })
  if (dropped) return subscribe()
  // While the old one stands, a browser refuses another key.
  return subscribe().catch(() => dropOld().then(subscribe))
}

/** The service reads either the flat or the nested form, so both go out. */
function report(subscription: PushSubscription): Promise<boolean> {
  const { endpoint } = subscription
  const { p256dh = '', auth = '' } = subscription.toJSON().keys ?? {}
  const flat = { endpoint, keys: { p256dh, auth } }
  return wsSendConfirmed({ type: FRAME.PUSH_SUBSCRIBE, ...flat, subscription: flat, device: deviceId() })
}
