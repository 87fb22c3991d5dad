/**
 * The `test` of the journey in WebKit and Firefox, and as much of a WebDriver client as it needs. There is no touch,
 * offline switch or fake clock here, and page errors are known only from the app's own crash reports.
 */

import type { ChildProcess } from 'node:child_process'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { asRecord, asText } from '@/util/read'
import { missingFor } from '../../tools/other-engines.js'
import { startFirefox } from './firefox'
import { test as base, expect } from './journey'
import { startWebKit } from './webkit'

type Name = 'Navigate' | 'Back' | 'ExecuteScript' | 'FindElement' | 'ElementClick' | 'ElementSendKeys' | 'SetWindowRect'
/** Both drivers know these by the same names and fields; `id` is an element's. */
export type Command = (name: Name, fields: { id?: string; [field: string]: unknown }) => Promise<unknown>
export type Browser = ReturnType<typeof pageOf>

/** Keys for `type`. Shift stays down until the end of the text. */
export const KEY = { enter: '\uE007', shift: '\uE008' }

const START = { WebKit: startWebKit, Firefox: startFirefox }
const NOT_YET = /something slides|click intercepted|not interactable|stale element/

export const test = base.extend<{ open: (engine: keyof typeof START) => Promise<Browser> }>({
  async open({ cloud, skip }, use) {
    const home = await mkdtemp(join(tmpdir(), 'uvra-engine-'))
    const started: ChildProcess[] = []
    try {
      await use(async (engine) => {
        skip(missingFor(engine) !== '', `No ${engine}. To run this, install the Linux packages ${missingFor(engine)}.`)
        return pageOf(await START[engine](home, started), cloud.url)
      })
    } finally {
      // Each leads a group of its own, with the browser's processes in it.
      for (const { pid, exitCode } of started) if (pid && exitCode === null) process.kill(-pid)
      await rm(home, { recursive: true, force: true, maxRetries: 10 })
    }
    expect(cloud.journal.of('crash').map(({ report }) => report.reason)).toEqual([])
  },
})

function pageOf(command: Command, origin: string) {
  /** Runs in the page; arguments and result travel as data. */
  function run<Args extends unknown[]>(script: (...args: Args) => unknown, ...args: Args): Promise<unknown> {
    // Firefox would give the script a global object of its own.
    return command('ExecuteScript', {
      script: `return window.eval(${JSON.stringify(`(${script})`)}).apply(null, arguments)`,
      args,
    })
  }

  /** Waits until an element that matches is laid out, and holds `text`. */
  async function waitFor(selector: string, text = ''): Promise<void> {
    const isThere = (css: string, words: string) =>
      [...document.querySelectorAll(css)].some((el) => el.getClientRects().length > 0 && el.textContent.includes(words))
    await expect.poll(() => run(isThere, selector, text), { message: `${selector} ${text}` }).toBe(true)
  }

  async function onElement(selector: string, action: 'ElementClick' | 'ElementSendKeys', body = {}): Promise<void> {
    await waitFor(`:is(${selector}):not([aria-disabled="true"])`)
    // The driver refuses, and does nothing, while the element is covered or has just been drawn anew.
    async function refusal(): Promise<string> {
      if (!(await run(nothingSlides))) return 'something slides'
      const [id] = Object.values(asRecord(await command('FindElement', { using: 'css selector', value: selector })))
      return command(action, { id: asText(id), ...body }).then(() => '', String)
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
    visit: (path = '/') => command('Navigate', { url: origin + path }),
    goBack: () => command('Back', {}),
    click: (selector: string) => onElement(selector, 'ElementClick'),
    type: (selector: string, text: string) => onElement(selector, 'ElementSendKeys', { text }),
    /** The narrowest window is 447 px, and 500 in Firefox. */
    resize: (width: number, height: number) => command('SetWindowRect', { width, height }),
  }
}

/** Runs in the page. The driver clicks where an element is now, also when it is on its way. */
function nothingSlides(): boolean {
  const mayEnd = ({ effect }: Animation) => Number(effect?.getComputedTiming().endTime) < 1000
  return !document.getAnimations().some((animation) => animation.playState === 'running' && mayEnd(animation))
}
