/** Push notifications, with the real service worker. */

import { signIn, signOut } from './support/account'
import { expect, installed, test as journey } from './support/journey'

const test = journey.extend({ wholeBrowser: true })

/** Runs in the page. This browser has no push service; the worker and its registration are real. */
function standInPushService(): void {
  let current: object | null = null
  let made = 0
  Object.assign(PushManager.prototype, {
    getSubscription: async () => current,
    async subscribe({ applicationServerKey }: { applicationServerKey: Uint8Array }) {
      current = {
        endpoint: `https://push.test/${++made}`,
        options: { applicationServerKey: applicationServerKey.buffer },
        toJSON: () => ({ keys: { p256dh: 'p', auth: 'a' } }),
        async unsubscribe() {
          current = null
        },
      }
      return current
    },
  })
}

test('pushes are subscribed to once the worker is installed, and anew for whoever signs in', async ({
  cloud,
  device,
}) => {
  cloud.me.dashboardExtras.vapidPublicKey = 'BAECAw'
  const finishInstalling = cloud.faults.http(/^\/assets\/later_ko-/, { hang: true })
  const phone = await device({ worker: true, path: null })
  const { context, page } = phone
  await context.grantPermissions(['notifications'])
  await context.addInitScript(standInPushService)
  await Promise.all([page.waitForResponse(/assets\/subscribe-/), phone.visit()])
  finishInstalling()
  const told = (type: 'push_subscribe' | 'push_unsubscribe') =>
    cloud.journal.frames(type).map(({ endpoint }) => endpoint)
  await expect.poll(() => told('push_subscribe')).toEqual(['https://push.test/1'])

  await signOut(phone)
  await expect.poll(() => told('push_unsubscribe')).toEqual(['https://push.test/1'])
  await signIn(phone, 'me@uvra.test')
  await expect.poll(() => told('push_subscribe')).toEqual(['https://push.test/1', 'https://push.test/2'])
})

test('a push shows with the app open or closed, and its tap leads to the thread and never away', async ({
  cloud,
  device,
}) => {
  const phone = await installed(device({ worker: true }))
  const { context, page } = phone
  await context.grantPermissions(['notifications'])
  const [worker] = context.serviceWorkers()
  if (!worker) throw new Error('No worker')

  // A page of no origin of ours holds the line to the browser, so that the app's can be closed.
  const devtools = await context.newCDPSession(await context.newPage())
  const registered = new Promise<string>((found) =>
    devtools.on(
      'ServiceWorker.workerRegistrationUpdated',
      ({ registrations: [ours] }) => ours && found(ours.registrationId),
    ),
  )
  await devtools.send('ServiceWorker.enable')
  const registrationId = await registered

  // The browser's own list of notifications drops one that is being shown just as it is read, so they are noted here.
  await worker.evaluate(`{
    const show = registration.showNotification.bind(registration)
    self.shown = []
    registration.showNotification = (title, options) => show(title, options).then(() => shown.push({ title, ...options }))
  }`)
  async function push(payload: object): Promise<void> {
    const data = JSON.stringify(payload)
    await devtools.send('ServiceWorker.deliverPushMessage', { origin: cloud.url, registrationId, data })
    await expect.poll(() => worker?.evaluate('shown')).toMatchObject([{ title: 'UVRA', body: 'Done', tag: 'ew-task' }])
  }
  // No browser lets a test tap a notification, nor open or focus a window without that tap. The event is made by hand.
  const tap = () =>
    worker.evaluate<string>(`new Promise((did) => {
      clients.openWindow = (url) => did('open ' + url)
      WindowClient.prototype.focus = () => did('focus')
      const notification = { ...shown.pop(), close() {} }
      dispatchEvent(Object.assign(new Event('notificationclick'), { notification, waitUntil() {} }))
    })`)

  const thread = (await page.locator('.chatrow', { hasText: 'Nova' }).getAttribute('data-k')) ?? ''
  // A document in the app is a window to the browser, and the first one once it has been touched.
  await page.click('#cosmos-settings')
  await page.click('#setpg-terms')
  await page.frameLocator('iframe[src*="terms"]').getByRole('heading').first().click()
  await push({ body: 'Done', url: `/?b=${encodeURIComponent(thread)}` })
  expect(await tap()).toBe('focus')
  await page.locator('#brainname', { hasText: 'Nova' }).waitFor()

  await page.close()
  await expect.poll(() => worker.evaluate('clients.matchAll().then((all) => all.length)')).toBe(0)
  await push({ body: 'Done', url: '/?b=assistant' })
  expect(await tap()).toBe('open /?b=assistant')
  await push({ body: 'Done', url: 'https://elsewhere.test/' })
  expect(await tap()).toBe('open /')
})
