/** One person's browser, and the few words in which a journey speaks of it. For anything else there is `page`. */

import type { Browser, BrowserContext, Locator, Page } from 'playwright-core'
import { table } from '@/util/table'
import type { ThreadId } from '@/wire/types'
import { DEVICE_COOKIE } from '../../cloud/faults/tap'
import type { Cloud } from '../../cloud/server'
import type { Account } from '../../cloud/store'

export interface DeviceOptions {
  size?: keyof typeof SIZES
  colorScheme?: 'dark' | 'light'
  /** The browser's language: "en-US", "ar" … */
  locale?: string
  /** Who is signed in: `cloud.me`, another account, or nobody. */
  account?: Account | null
  consented?: boolean
  /** In local storage before the first visit. */
  storage?: Record<string, string>
  /** Where the pages come from, when not from the service's own address. */
  origin?: string
  /** The first page. With null nothing is loaded yet: prepare `page` or `context`, then `visit`. */
  path?: string | null
  /** Puts the page's time under the control of `page.clock`. */
  fakeClock?: boolean
  /** Lets the app install its service worker, which stores the whole build and answers before any fault or route. */
  worker?: boolean
  /** The app starts with the call button. Most journeys type, so their user taps the keyboard key after every load. */
  input?: 'typing' | 'voice'
}

export interface Device {
  /** What the journal calls it. A device can be given to any fault as its `on`; its tabs share the name. */
  name: string
  context: BrowserContext
  page: Page
  composer: Locator
  visit(path?: string): Promise<void>
  reload(): Promise<void>
  /** Waits until the app has its line, and with it the history and the dashboard, and its late blocks. */
  connected(): Promise<void>
  /** The thread's row in the chat list. */
  row(thread: ThreadId): Locator
  /** Goes to a thread from wherever the app is, by way of the list. */
  open(thread: ThreadId): Promise<void>
  backToList(): Promise<void>
  /** Types a line and sends it. */
  say(text: string): Promise<void>
  /** The bubbles that contain `text`. */
  bubble(text: string | RegExp): Locator
  /** The words of the open thread's bubbles, oldest first, without their marks and buttons. */
  bubbles(): Promise<string[]>
  /** The line under the name in the header. */
  status(): Promise<string>
  /** The oldest toast that was not asked for yet, else the one in sight, else the empty text. */
  toast(): Promise<string>
  stored(key: string): Promise<string | null>
  /** Takes the network away, until every tab has heard that its line is gone, or gives it back. */
  setOffline(offline: boolean): Promise<void>
  /** Runs an operation of `tests/backstage/<room>.ts` inside the app. Arguments and result travel as data. */
  call(room: string, operation: string, ...args: unknown[]): Promise<unknown>
  /** Another tab of the same browser. */
  newTab(path?: string): Promise<Device>
}

declare global {
  interface Window {
    nextToast(): string
  }
}

const SIZES = {
  phone: { viewport: { width: 390, height: 844 }, hasTouch: true, isMobile: true },
  desktop: { viewport: { width: 1280, height: 800 } },
}

const WAIT_MS = 60_000

/** What a bubble holds beside its words. */
const BUBBLE_TRIMMINGS = '.msgfate, .qmark, .sendwait, .tk, .qblk, .voice, button'

export async function openDevice(browser: Browser, cloud: Cloud, name: string, options: DeviceOptions) {
  const { size = 'phone', colorScheme = 'dark', locale = 'en-US', account = cloud.me, consented = true } = options
  const { origin = cloud.url } = options
  const storage = table<string>()
  if (account) storage.ew_backend = JSON.stringify({ mode: 'cloud', token: cloud.token(account) })
  if (account) storage.ew_acct = JSON.stringify({ email: account.email })
  if (account && consented) storage.ew_consent_v1 = '1'
  const localStorage = Object.entries({ ...storage, ...options.storage }).map(([name, value]) => ({ name, value }))

  const context = await browser.newContext({
    ...SIZES[size],
    colorScheme,
    locale,
    timezoneId: 'UTC',
    baseURL: origin,
    ignoreHTTPSErrors: true,
    storageState: { cookies: [], origins: [{ origin, localStorage }] },
  })
  context.setDefaultTimeout(WAIT_MS)
  await context.addCookies([{ name: DEVICE_COOKIE, value: name, url: cloud.url, httpOnly: true }])
  await context.addInitScript(collectToasts)
  if (!options.worker) await context.addInitScript(refuseWorkers)
  if (options.fakeClock) await context.clock.install()
  if (options.input !== 'voice') await context.addInitScript(switchToTyping)
  return deviceOn(await context.newPage(), name, cloud)
}

/** Runs in the page. The key works from the moment in which it gets its title. */
function switchToTyping(): void {
  const watch = new MutationObserver(() => {
    const key = document.querySelector<HTMLElement>('#vtoggle[title]')
    if (!key) return
    watch.disconnect()
    key.onclick?.(new PointerEvent('click'))
    document.getElementById('ta')?.blur()
  })
  watch.observe(document, { subtree: true, attributeFilter: ['title'] })
}

function deviceOn(page: Page, name: string, cloud: Cloud): Device {
  const context = page.context()
  const device: Device = {
    name,
    context,
    page,
    composer: page.locator('#ta'),
    visit: async (path = '/') => void (await page.goto(path)),
    reload: async () => void (await page.reload()),
    connected: () => page.locator('[data-blocks] #condot.connected').waitFor({ state: 'attached' }),
    row: (thread) => page.locator(`.chatrow[data-k="${thread}"]`),
    async open(thread) {
      await device.row(thread).waitFor({ state: 'attached' })
      await device.backToList()
      await device.row(thread).click()
      await page.locator('#compose').waitFor()
    },
    async backToList() {
      const back = page.locator('#backtolist')
      if (await back.isVisible()) await back.click()
    },
    async say(text) {
      await device.composer.fill(text)
      await device.composer.press('Enter')
    },
    bubble: (hasText) => page.locator('#log .bubble', { hasText }),
    bubbles: () => page.locator('#log .bubble').evaluateAll(wordsOfBubbles, BUBBLE_TRIMMINGS),
    status: async () => (await page.locator('#status').textContent()) ?? '',
    toast: () => page.evaluate(() => window.nextToast()),
    stored: (key) => page.evaluate((key) => localStorage.getItem(key), key),
    async setOffline(offline) {
      await context.setOffline(offline)
      if (!offline) return
      cloud.faults.drop(device)
      // What is said before that goes into a dead socket, and a cloud that never acknowledged anything gets it only once.
      const connected = context.pages().map((tab) => tab.locator('#condot.connected'))
      await Promise.all(connected.map((dot) => dot.waitFor({ state: 'detached' })))
    },
    call: (room, operation, ...args) =>
      page.evaluate(`__backstage['./${room}.ts']().then((room) => room.${operation}(...${JSON.stringify(args)}))`),
    async newTab(path) {
      const tab = deviceOn(await context.newPage(), name, cloud)
      await tab.visit(path)
      return tab
    },
  }
  return device
}

/** Runs in the page. */
function wordsOfBubbles(bubbles: Element[], trimmings: string): string[] {
  return bubbles.map((bubble) => {
    const copy = document.importNode(bubble, true)
    for (const trimming of copy.querySelectorAll(trimmings)) trimming.remove()
    return copy.textContent.trim()
  })
}

/** Runs in the page. A toast passes by itself, and a busy machine may look only after that. */
function collectToasts(): void {
  const unread: string[] = []
  const box = () => document.getElementById('toast')
  // On a busy machine any tap may have to wait for its code, and say so.
  const isNews = (words: string) => words !== 'Loading…'
  window.nextToast = () => unread.shift() ?? [box()?.textContent ?? ''].find(isNews) ?? ''
  addEventListener('DOMContentLoaded', () => {
    const watch = new MutationObserver((changes) => {
      const added = changes.flatMap(({ addedNodes }) => Array.from(addedNodes, ({ textContent }) => textContent ?? ''))
      unread.push(...added.filter(isNews))
    })
    const toast = box()
    if (toast) watch.observe(toast, { childList: true })
  })
}

/** Runs in the page, as a private window would answer. */
function refuseWorkers(): void {
  if (typeof ServiceWorkerContainer === 'undefined') return
  ServiceWorkerContainer.prototype.register = () => Promise.reject(new DOMException('Refused', 'SecurityError'))
}
