/** Reads a page as a person would: thread by thread, from the top, with every mark that is still standing. */

import type { ThreadId } from '@/wire/types'
import type { Device } from '../support/journey'
import type { Decision } from './diary'
import { isEmpty, PATIENCE_MS, patiently } from './patience'
import { bubbleOf, openThread, tryPress } from './person'
import { THREADS } from './plan'

export interface Bubble {
  text: string
  recalled: boolean
  /** It has the resend mark. */
  red: boolean
}

export interface Reading {
  page: string
  threads: Record<ThreadId, Bubble[]>
  /** Whatever says that something is still going on. */
  marks: string[]
}

const BUSY_MARKS = [
  '#status:not(:empty)',
  '#thinkline.show',
  '#log .tk-live',
  '#log .sendwait',
  '#log .msgfate:not(.merged)',
  '#send[data-mode=stop]',
  '.chatrow-st.st-run',
  '#log .upbar',
  '.attachcell',
  '#askhuman',
].join()

/** History that is said to be missing, while all of it is there. */
const HOLES = '#log .histrow:is(.loading, .retry, .more, .gap)'
const NEWS = '.chatrow-new'

/** Once a page has been found wrong, the rest of it is read only for the report. */
const AFTER_A_FLAW_MS = 3000
/** A mark stands at least until the next connection, and that takes longer. */
const MARK_LOOK_MS = 500

/** Stays in each thread until `flawsOf` finds none in it, or waiting is plainly of no use. */
export async function readPage(page: string, device: Device, flawsOf: (part: Reading) => unknown[]): Promise<Reading> {
  const whole: Reading = { page, threads: {}, marks: [] }
  let patienceMs = PATIENCE_MS

  async function read(place: string, look: () => Promise<Reading['threads']>, signs = HOLES): Promise<void> {
    const part = async () => ({ page, threads: await look(), marks: await marksOn(device, place, signs) })
    const isFlawless = (seen: Reading) => isEmpty(flawsOf(seen))
    let seen = await part()
    let had: number
    // On a busy machine each older page takes its time.
    do {
      had = countOf(seen)
      seen = await patiently(part, isFlawless, patienceMs)
    } while (!isFlawless(seen) && countOf(seen) > had)
    if (!isFlawless(seen)) patienceMs = AFTER_A_FLAW_MS
    Object.assign(whole.threads, seen.threads)
    whole.marks.push(...seen.marks)
  }

  await device.backToList()
  await read('the list', async () => ({}))
  for (const thread of THREADS) {
    await openThread(device, thread)
    let looks = 0
    await read(thread, async () => {
      if (looks++ > 0) await scrollUp(device)
      return { [thread]: await bubblesOn(device) }
    })
  }
  await device.backToList()
  await read('the list, after everything was read', async () => ({}), NEWS)
  return whole
}

/** Only what is in sight: the app does not draw what lies behind. */
export async function marksOn({ page }: Device, place: string, more = ''): Promise<string[]> {
  const marks = await page
    .locator([BUSY_MARKS, more].filter(Boolean).join())
    .filter({ visible: true })
    .evaluateAll((found) => found.map((mark) => (mark.closest('.bubble') ?? mark).textContent.trim() || mark.ariaLabel))
  return marks.map((mark) => `"${mark}" in ${place}`)
}

/** Tells of each line that any tab of the device calls "not sent", in the open thread or in another. */
export async function watchRedMarks({ context }: Device, onMarked: (text: string) => void): Promise<void> {
  await context.exposeFunction('onMarked', onMarked)
  await context.addInitScript((everyMs) => {
    if (location.protocol === 'about:') return
    look()
    setInterval(look, everyMs)

    function look(): void {
      const stored = localStorage.getItem('tamsel_hist') ?? ''
      const entries: { text: string; fail?: 1 }[] = stored.includes('"fail"') ? JSON.parse(stored) : []
      const drawn = [...document.querySelectorAll('.bubble.vsendfail')].map(({ firstChild }) => firstChild?.textContent)
      const marked = [...drawn, ...entries.flatMap(({ text, fail }) => (fail ? text : []))]
      for (const text of marked) Reflect.get(window, 'onMarked')(text)
    }
  }, MARK_LOOK_MS)
}

/**
 * Tells of each voice message that has the resend mark. It has no words yet, only an id. Mostly the app reports that.
 * Otherwise the outbox knows it, when the open thread shows as many marks as the outbox holds messages that have left.
 */
export async function watchRedVoices({ context }: Device, onRed: (cmid: string) => void): Promise<void> {
  await context.exposeFunction('onRedVoice', onRed)
  await context.addInitScript(() => {
    if (location.protocol === 'about:') return
    const tell = (cmid: unknown) => Reflect.get(window, 'onRedVoice')(cmid)
    let report = window.ewCrashReport
    Object.defineProperty(window, 'ewCrashReport', {
      get: (): typeof report => (kind, details) => {
        if (kind.startsWith('voice_send_') && details?.cmid) tell(details.cmid)
        return report?.(kind, details)
      },
      set(given: typeof report) {
        report = given
      },
    })
    // At once: the person may leave the thread again in the next moment.
    new MutationObserver(look).observe(document, { childList: true, subtree: true })

    function look(): void {
      const marks = document.querySelectorAll('#log .vbubble.vsendfail').length
      const thread = document.querySelector<HTMLElement>('.chatrow[aria-current]')?.dataset.k
      const { entries = [] } = marks > 0 ? JSON.parse(localStorage.getItem('ew_outbox_v1') ?? '{}') : {}
      const left = entries.filter(
        ({ kind, brain, state }: Record<string, string>) => kind === 'voice' && brain === thread && state !== 'unsent',
      )
      if (left.length === marks) for (const { cmid } of left) tell(cmid)
    }
  })
}

/** Tells of each press of the pointer on a question's key. A key of the keyboard that lands there is no tap. */
export async function watchTaps({ context, name }: Device, taps: Decision[]): Promise<void> {
  await context.exposeFunction('onTap', (question: string, allow: boolean) =>
    taps.push({ device: name, question, allow }),
  )
  await context.addInitScript(() => {
    function note({ isTrusted, detail: byPointer, target }: MouseEvent): void {
      const key = target instanceof Element && target.closest<HTMLElement>('#askhuman [data-allow]')
      const question = document.getElementById('ah-body')?.textContent
      if (key && isTrusted && byPointer) Reflect.get(window, 'onTap')(question, key.dataset.allow === '1')
    }
    addEventListener('click', note, true)
  })
}

/** One tap on each. A mark can go by itself before the finger comes, when a new connection takes its line along. */
export async function tapRedMarks(device: Device, { threads }: Reading, onTap: (text: string) => void): Promise<void> {
  for (const [thread, bubbles] of Object.entries(threads)) {
    for (const { text } of bubbles.filter(({ red }) => red)) {
      await openThread(device, thread)
      onTap(text)
      const bubble = text ? bubbleOf(device, text) : device.page.locator('#log .vbubble')
      await tryPress(bubble.locator('.vsendfail-btn').first(), { timeout: PATIENCE_MS })
    }
  }
}

function countOf({ threads }: Reading): number {
  return Object.values(threads).flat().length
}

function scrollUp({ page }: Device): Promise<void> {
  return page.locator('#log').evaluate((log) => {
    log.scrollTo(0, 0)
    log.querySelector<HTMLElement>('.histrow[role=button]')?.click()
  })
}

function bubblesOn({ page }: Device): Promise<Bubble[]> {
  return page.locator('#log .bubble').evaluateAll((bubbles) =>
    bubbles.map((bubble) => {
      const words = document.importNode(bubble, true)
      for (const mark of words.querySelectorAll('.msgfate, .qmark, .sendwait, .voice, .filechip, button')) mark.remove()
      const has = (mark: string) => bubble.querySelector(mark) !== null
      return { text: words.textContent.trim(), recalled: has('.qmark.recalled'), red: has('.vsendfail-btn') }
    }),
  )
}
