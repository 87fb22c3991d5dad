/** A push becomes a notification, and a tap on that leads to the conversation. */

import { noticeOf, ownAddress } from '@/util/push-notice'
import { asRecord } from '@/util/read'
import { worker } from './release'

export function onPush(event: PushEvent): void {
  const { title, ...options } = noticeOf(event.data?.text() ?? '')
  event.waitUntil(worker.registration.showNotification(title, options))
}

export function onNotificationClick(event: NotificationEvent): void {
  event.notification.close()
  event.waitUntil(open(ownAddress(asRecord(event.notification.data).url, worker.location.origin)))
}

async function open(url: string): Promise<unknown> {
  const [first] = await worker.clients.matchAll({ type: 'window', includeUncontrolled: true })
  if (!first) return worker.clients.openWindow?.(url)
  first.postMessage({ type: 'ew_open', url })
  return first.focus()
}
