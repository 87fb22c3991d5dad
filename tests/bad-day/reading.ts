/** Reads a page as a person would: thread by thread, from the top, with every mark that is still standing. */

import { sleep } from '@/util/wait'
import type { ThreadId } from '@/wire/types'
import type { Cloud, Device } from '../support/journey'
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

const RED_MARK = '#log .vsendfail-btn'
const BUSY_MARKS = [
  '#status:not(:empty)',
  '#thinkline.show',
  '#log .tk-live',
  '#log .sendwait',
  '#log .msgfate:not(.merged)',
  '#send[data-mode=stop]',
  '.chatrow-st.st-run',
].join()

const READ_BACK_MS = 30_000
const LOOK_MS = 100
/** A mark stands at least until the next connection, and that takes longer. */
const MARK_LOOK_MS = 500

export async function readPage(page: string, device: Device, cloud: Cloud): Promise<Reading> {
  // First as it stands: going to another thread clears much.
  const marks = await marksOn(device, 'the open thread')
  const threads: Reading['threads'] = {}
  for (const thread of THREADS) {
    await device.backToList()
    marks.push(...(await marksOn(device, 'the list')))
    await device.open(thread)
    await readBack(device, cloud.texts(thread).length)
    marks.push(...(await marksOn(device, thread)))
    threads[thread] = await bubblesOn(device)
  }
  return { page, threads, marks: [...new Set(marks)] }
}

/** Tells of each line that any tab of the device calls "not sent", in the open thread or in another. */
export async function watchRedMarks({ context }: Device, onMarked: (text: string) => void): Promise<void> {
  await context.exposeFunction('onMarked', onMarked)
  await context.addInitScript((everyMs) => {
    if (location.protocol === 'about:') return
    setInterval(() => {
      const stored = localStorage.getItem('tamsel_hist') ?? ''
      const entries: { text: string; fail?: 1 }[] = stored.includes('"fail"') ? JSON.parse(stored) : []
      const drawn = [...document.querySelectorAll('.bubble.vsendfail')].map(({ firstChild }) => firstChild?.textContent)
      const marked = [...drawn, ...entries.flatMap(({ text, fail }) => (fail ? text : []))]
      for (const text of marked) Reflect.get(window, 'onMarked')(text)
    }, everyMs)
  }, MARK_LOOK_MS)
}

/** One tap on each, and the lines that had it. */
export async function tapRedMarks(device: Device): Promise<string[]> {
  const tapped: string[] = []
  for (const thread of THREADS) {
    await device.open(thread)
    for (const { text } of (await bubblesOn(device)).filter(({ red }) => red)) {
      await device.page.locator(RED_MARK).first().click()
      tapped.push(text)
    }
  }
  return tapped
}

/** Scrolls up until the page shows as much as there is, or says that there is no more. */
async function readBack({ page }: Device, expected: number): Promise<void> {
  const giveUpAt = performance.now() + READ_BACK_MS
  const bubbles = page.locator('#log .bubble:not(.vsendfail)')
  const atTheTop = async () => (await bubbles.count()) >= expected || page.locator('#log .histrow.done').isVisible()
  while (!(await atTheTop()) && performance.now() < giveUpAt) {
    await page.locator('#log').evaluate((log) => {
      log.scrollTo(0, 0)
      log.querySelector<HTMLElement>('.histrow[role=button]')?.click()
    })
    await sleep(LOOK_MS)
  }
}

function bubblesOn({ page }: Device): Promise<Bubble[]> {
  return page.locator('#log .bubble').evaluateAll((bubbles) =>
    bubbles.map((bubble) => {
      const words = document.importNode(bubble, true)
      for (const mark of words.querySelectorAll('.msgfate, .qmark, .sendwait, button')) mark.remove()
      const has = (mark: string) => bubble.querySelector(mark) !== null
      return { text: words.textContent.trim(), recalled: has('.qmark.recalled'), red: has('.vsendfail-btn') }
    }),
  )
}

async function marksOn({ page }: Device, place: string): Promise<string[]> {
  const marks = await page
    .locator(BUSY_MARKS)
    .evaluateAll((found) => found.map((mark) => (mark.closest('.bubble') ?? mark).textContent || mark.ariaLabel))
  return marks.map((mark) => `"${mark}" in ${place}`)
}
