/** The service worker: the app opens without a line, and the service reaches a closed page. */

import { onNotificationClick, onPush } from './sw/push'
import { worker } from './sw/release'
import { dropOldCaches, precache, shellAnswer } from './sw/shell'
import { vendorAnswer, warmHeavyVendor } from './sw/vendor'

// No failure keeps a worker from taking over: what it could not store ahead, it stores as it is asked for.
worker.addEventListener('install', (event) => {
  event.waitUntil(Promise.allSettled([precache()]).then(() => Promise.allSettled([worker.skipWaiting()])))
})

worker.addEventListener('activate', (event) => {
  const claimed = Promise.allSettled([dropOldCaches()]).then(() => Promise.allSettled([worker.clients.claim()]))
  event.waitUntil(claimed)
  // Not waited for: requests are held back until the activation is over.
  void claimed.then(warmHeavyVendor)
})

// What gets no answer here (the socket, the API, media, the standalone pages) goes to the network untouched.
worker.addEventListener('fetch', (event) => {
  if (event.request.method !== 'GET') return
  const answer = vendorAnswer(event) ?? shellAnswer(event)
  if (answer) event.respondWith(answer)
})

worker.addEventListener('push', onPush)
worker.addEventListener('notificationclick', onNotificationClick)
