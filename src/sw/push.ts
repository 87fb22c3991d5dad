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
  const all = await worker.clients.matchAll({ type: 'window', includeUncontrolled: true })
  // A document that the app shows in a frame counts as a window, too.
  const windows = all.filter(({ frameType }) => frameType !== 'nested')
  const target = windows.find(isApp) ?? windows[0]
  if (!target) return worker.clients.openWindow?.(url)
  target.postMessage({ type: 'ew_open', url })
  return target.focus()
}

function isApp({ url }: Client): boolean {
  return /^\/(index\.html)?$/.test(new URL(url).pathname)
}
