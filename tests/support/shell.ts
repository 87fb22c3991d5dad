/** Journeys inside the stand-in shell, and the words in which they speak of it. */

import type { ThreadId } from '@/wire/types'
import type { Fields } from '../../cloud/service'
import { type ShellOptions, shellScript } from '../../cloud/shell'
import type { DeviceOptions } from './device'
import { type Cloud, type Device, expect, test as journey } from './journey'

export type InShell = Awaited<ReturnType<typeof enterShell>>

interface Options extends ShellOptions, DeviceOptions {
  /** Runs in every page, once the shell is there. */
  prepare?: () => void
  /** For a journey that keeps an answer back: however slow the machine, no wait for it runs out. */
  patient?: boolean
}

declare global {
  interface Window {
    /** The sockets that are open or opening, the page's and the runtime's, and the most there ever were at once. */
    lines(): { page: number; runtime: number; most: number }
    /** What the red line said last, also when that has faded. */
    lastError: string
  }
}

export const test = journey.extend<{ tls: boolean; shell: (options: Options) => Promise<InShell> }>({
  tls: true,
  shell: ({ device, cloud }, use) => use((options) => enterShell(device, cloud, options)),
})

async function enterShell(open: (options: DeviceOptions) => Promise<Device>, cloud: Cloud, options: Options) {
  const { platform, surface, without, prepare } = options
  cloud.faults.media({ cookie: false })
  const origin = platform === 'android' ? await cloud.secondOrigin() : cloud.url
  const device = await open({ input: 'voice', ...options, origin, path: null })
  const { context, page } = device
  const scripts = [
    `(${countLines})()`,
    `(${noteErrors})()`,
    options.patient && `(${stretchWaits})()`,
    shellScript({ platform, surface, without }),
    prepare && `if (window.__shell) (${prepare})()`,
  ]
  await context.addInitScript(scripts.filter(Boolean).join(';\n'))
  await device.visit()
  await device.connected()

  const calls = (op: string) =>
    page.evaluate((op) => window.__shell.calls.filter((call) => call.op === op).map(({ args }) => args), op)
  const emit = (plugin: string, event: string, data: Fields) =>
    page.evaluate((it) => window.__shell.emit(it.plugin, it.event, it.data), { plugin, event, data })
  const tap = (type: string, fields: Fields = {}) => emit('NativeChatInteraction', 'chatAction', { type, ...fields })
  /** Waits until this is what the surface was last told. */
  const shows = (wanted: Fields) => expect.poll(async () => (await calls('configure')).at(-1)).toMatchObject(wanted)
  const lines = () => page.evaluate(() => window.lines())

  return {
    ...device,
    calls,
    emit,
    tap,
    shows,
    lines,
    error: () => page.evaluate(() => window.lastError),
    forgetError: () => page.evaluate(() => void Object.assign(window, { lastError: '' })),
    async open(thread: ThreadId) {
      await device.backToList()
      await device.row(thread).click()
      await shows({ visible: true, surface: 'chat' })
    },
    async startCall() {
      await tap('callToggle')
      await shows({ running: true })
    },
    /** The one connection is this one's, and there never were two. */
    async expectLine(of: 'page' | 'runtime') {
      await expect.poll(lines).toEqual({ page: 0, runtime: 0, [of]: 1, most: 1 })
      await device.connected()
    },
    setLocked: (hidden: boolean) =>
      page.evaluate((hidden) => {
        Object.defineProperty(document, 'hidden', { value: hidden, configurable: true })
        Object.defineProperty(document, 'visibilityState', { value: hidden ? 'hidden' : 'visible', configurable: true })
        document.dispatchEvent(new Event('visibilitychange'))
      }, hidden),
  }
}

/** Runs in the page. Only the page's own sockets ask for resumption. */
function countLines(): void {
  const sockets: WebSocket[] = []
  const open = () => sockets.filter(({ readyState }) => readyState <= WebSocket.OPEN)
  let most = 0
  window.WebSocket = class extends WebSocket {
    constructor(url: string | URL) {
      super(url)
      sockets.push(this)
      most = Math.max(most, open().length)
    }
  }
  window.lines = () => {
    const page = open().filter(({ url }) => url.includes('rsid=')).length
    return { page, runtime: open().length - page, most }
  }
}

/** Runs in the page. */
function noteErrors(): void {
  window.lastError = ''
  addEventListener('DOMContentLoaded', () => {
    const line = document.getElementById('status-error')
    const note = () => Object.assign(window, line?.textContent && { lastError: line.textContent })
    if (line) new MutationObserver(note).observe(line, { childList: true, characterData: true, subtree: true })
    note()
  })
}

/** Runs in the page. */
function stretchWaits(): void {
  const { setTimeout } = window
  Object.assign(window, { setTimeout: (run: () => void, ms = 0) => setTimeout(run, ms < 2500 ? ms : 100 * ms) })
}
