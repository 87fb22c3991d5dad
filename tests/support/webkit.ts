/**
 * The `test` of the journey in WebKit, and as much of a WebDriver client as it needs. There is no touch, offline
 * switch or fake clock here, and page errors are known only from the app's own crash reports.
 */

import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { asRecord, asText } from '@/util/read'
import { hasWebKit, NO_WEBKIT } from '../../tools/webkit.js'
import { test as base, expect } from './journey'

export type WebKit = ReturnType<typeof pageOf>
type Command = (path: string, body?: object) => Promise<unknown>

/** Keys for `type`. Shift stays down until the end of the text. */
export const KEY = { enter: '\uE007', shift: '\uE008' }

const NOT_YET = /something slides|click intercepted|not interactable|stale element/
const BROWSER = {
  'webkitgtk:browserOptions': { args: ['--automation', '--enable-mock-capture-devices=true'] },
  timeouts: { script: 120_000 },
}

export const test = base.extend<{ webkit: WebKit }>({
  async webkit({ cloud, skip }, use) {
    skip(!hasWebKit(), NO_WEBKIT)
    const home = await mkdtemp(join(tmpdir(), 'uvra-webkit-'))
    const started: ChildProcess[] = []
    try {
      await use(pageOf(await startSession(home, started), cloud.url))
    } finally {
      // Each leads a group of its own, with the browser's processes in it.
      for (const { pid, exitCode } of started) if (pid && exitCode === null) process.kill(-pid)
      await rm(home, { recursive: true, force: true, maxRetries: 10 })
    }
    expect(cloud.journal.of('crash').map(({ report }) => report.reason)).toEqual([])
  },
})

async function startSession(home: string, started: ChildProcess[]): Promise<Command> {
  const screenArgs = '-displayfd 1 -screen 0 1400x1100x24 -nolisten tcp'.split(' ')
  const screen = spawn('Xvfb', screenArgs, { detached: true, stdio: ['ignore', 'pipe', 'ignore'] })
  started.push(screen)
  const [display] = await once(screen.stdout, 'data')

  const port = await freePort()
  const env = { PATH: process.env.PATH, HOME: home, DISPLAY: `:${Number(String(display))}`, LANG: 'en_US.UTF-8' }
  started.push(spawn('WebKitWebDriver', [`--port=${port}`], { detached: true, stdio: 'ignore', env }))

  async function command(path: string, body?: object): Promise<unknown> {
    const request = body && { method: 'POST', body: JSON.stringify(body) }
    const response = await fetch(`http://127.0.0.1:${port}${path}`, request)
    const { value } = asRecord(await response.json())
    if (!response.ok) throw new Error(`${path}: ${JSON.stringify(value)}`)
    return value
  }

  await expect.poll(() => command('/status')).toBeTruthy()
  const { sessionId } = asRecord(await command('/session', { capabilities: { alwaysMatch: BROWSER } }))
  return (path, body) => command(`/session/${asText(sessionId)}${path}`, body)
}

function pageOf(command: Command, origin: string) {
  /** Runs in the page; arguments and result travel as data. */
  function run<Args extends unknown[]>(script: (...args: Args) => unknown, ...args: Args): Promise<unknown> {
    return command('/execute/sync', { script: `return (${script}).apply(null, arguments)`, args })
  }

  /** Waits until an element that matches is laid out, and holds `text`. */
  async function waitFor(selector: string, text = ''): Promise<void> {
    const isThere = (css: string, words: string) =>
      [...document.querySelectorAll(css)].some((el) => el.getClientRects().length > 0 && el.textContent.includes(words))
    await expect.poll(() => run(isThere, selector, text), { message: `${selector} ${text}` }).toBe(true)
  }

  async function onElement(selector: string, action: string, body: object): Promise<void> {
    await waitFor(`:is(${selector}):not([aria-disabled="true"])`)
    // The driver refuses, and does nothing, while the element is covered or has just been drawn anew.
    async function refusal(): Promise<string> {
      if (!(await run(nothingSlides))) return 'something slides'
      const [id] = Object.values(asRecord(await command('/element', { using: 'css selector', value: selector })))
      return command(`/element/${asText(id)}/${action}`, body).then(() => '', String)
    }
    let last = ''
    const over = async () => {
      last = await refusal()
      return !NOT_YET.test(last)
    }
    await expect.poll(over, { message: selector }).toBe(true)
    expect(last, selector).toBe('')
  }

  return {
    run,
    waitFor,
    visit: (path = '/') => command('/url', { url: origin + path }),
    click: (selector: string) => onElement(selector, 'click', {}),
    type: (selector: string, text: string) => onElement(selector, 'value', { text }),
    /** The narrowest window is 447 px. */
    resize: (width: number, height: number) => command('/window/rect', { width, height }),
    screenshot: async (file: string) => writeFile(file, asText(await command('/screenshot')), 'base64'),
  }
}

/** Below the ports that the system hands out by itself, or somebody else could get it before the driver does. */
async function freePort(): Promise<number> {
  const port = 20_000 + Math.floor(Math.random() * 10_000)
  const server = createServer().listen(port, '127.0.0.1')
  const isFree = await once(server, 'listening').then(Boolean, () => false)
  await new Promise((closed) => server.close(closed))
  return isFree ? port : freePort()
}

/** Runs in the page. The driver clicks where an element is now, also when it is on its way. */
function nothingSlides(): boolean {
  const mayEnd = ({ effect }: Animation) => Number(effect?.getComputedTiming().endTime) < 1000
  return !document.getAnimations().some((animation) => animation.playState === 'running' && mayEnd(animation))
}
