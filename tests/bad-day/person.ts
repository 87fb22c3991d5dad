/** The person at one device: keys, clicks and voice, and a note of each in the diary. */

import { errors, type Locator } from 'playwright-core'
import { asList, asRecord, parseJson } from '@/util/read'
import { within } from '@/util/wait'
import type { ThreadId } from '@/wire/types'
import { file, pick, picture } from '../support/files'
import type { Device } from '../support/journey'
import type { Diary, TypedLine } from './diary'
import { patiently } from './patience'
import type { Act, Who } from './plan'
import { pitchOf } from './sounds'
import type { Voice } from './voice'

export type Person = ReturnType<typeof createPerson>

export type WithdrawalStep = 'menu open' | 'asked'

interface Tab {
  name: string
  device: Device
  /** Absent while the list is shown. */
  thread?: ThreadId
  /** What was typed and not sent. */
  draft: string
}

/** The service takes its time over a line with this word. */
export const SLOWLY = 'slowly'

/** A key that is not there by then is one that the person does without. */
const KEY_MS = 1500
/** For a menu or a question, which the person waits for. */
const SHEET_MS = 5000
const LOOK_MS = 100
const NEXT_TAP_MS = 15_000
const LOST_LOAD_MS = 30_000

export function createPerson(who: Who, device: Device, voice: Voice, diary: Diary) {
  const first: Tab = { name: who, device, draft: '' }
  let second: Tab | undefined
  let secondOpened = 0
  /** Where the person was last; a reload does not change their mind. */
  let thread: ThreadId = 'assistant'
  let acting: Promise<unknown> = Promise.resolve()
  let editAnswers = 0
  /** Files that were given back. Each goes with a later line. */
  let filesOwed = 0
  const acknowledged = new Set<unknown>()
  listen(device)

  /** Types the first words at once and leaves them standing until the act is due, whatever happens meanwhile. */
  async function perform({ atMs, intent, thread: wanted }: Act): Promise<void> {
    thread = wanted
    const tab = second && diary.lines.length % 2 === 0 ? second : first
    if (intent === 'hold' || intent === 'call') return speak(atMs, intent)
    await goTo(tab, thread)
    await type(tab, 'line')
    await diary.until(atMs)
    await answerQuestion(tab.device)
    if (intent === 'attach') return attach(tab)
    await finishLine(tab, intent === 'say' ? '' : ` ${SLOWLY}`)
    if (intent === 'say') return filesOwed > 0 ? attachAgain(tab) : undefined

    const line = await say(tab)
    const keyOf = (op: string) => bubbleOf(tab.device, line.text).locator(`[data-op=${op}]`)
    const key = intent === 'stop' ? tab.device.page.locator('#send[data-mode=stop]') : keyOf(intent)
    const pressed = await tryPress(key)
    // A press that was given up on may have landed all the same; for an edit the composer tells.
    const tookEffect = intent === 'edit' ? (await tab.device.composer.inputValue()) !== '' : pressed
    if (!tookEffect) return diary.note(`${tab.name}: finds no key to ${intent} "${line.text}"`)
    diary.note(`${tab.name}: ${intent} at "${line.text}"`)
    diary.done[intent]++
    if (intent === 'edit') await edit(tab, line)
  }

  async function say(tab = first): Promise<TypedLine> {
    await goTo(tab, thread)
    await type(tab, 'line')
    return finishLine(tab)
  }

  async function finishLine(tab: Tab, ending = ''): Promise<TypedLine> {
    await type(tab, ` ${diary.nextNumber()}${ending}`)
    return record(tab, await pressEnter(tab))
  }

  /** Of two lines that wait, the second is deleted by its menu. `at` is told of each step, and may change the world. */
  async function withdraw(at: (step: WithdrawalStep) => Promise<void>): Promise<void> {
    const { page } = device
    await say()
    const line = await say()
    const bubble = bubbleOf(device, line.text)
    const question = page.locator('.cfmsheet')
    await tryPress(bubble.filter({ has: page.locator('.unsent') }), { button: 'right', timeout: NEXT_TAP_MS })
    await at('menu open')
    const isAsked = await tryPress(page.locator('[data-mm=delete]'), { timeout: SHEET_MS })
    const words = (await question.textContent({ timeout: isAsked ? SHEET_MS : KEY_MS }).catch(() => '')) ?? ''
    await at('asked')
    // What has left would be deleted from the history, which is another thing. No question is left standing.
    const stillWaits = /sent|arrived/.test(words)
    const answer = question.locator(stillWaits ? '.cfmok' : '.cfmcancel')
    const isOver = async () =>
      !(await question.isVisible()) || ((await tryPress(answer)) && !(await question.isVisible()))
    await patiently(isOver, Boolean)
    await page.keyboard.press('Escape')
    if (!stillWaits || (await bubble.count()) > 0)
      return diary.note(`${who}: "${line.text}" has left, and cannot be taken back`)

    line.withdrawn = words.includes('may have arrived') ? 'perhaps too late' : 'in time'
    diary.note(`${who}: "${line.text}" is taken back ${line.withdrawn}`)
    diary.done.withdrawal++
  }

  async function speak(atMs: number, how: 'hold' | 'call', cue?: () => Promise<void>): Promise<void> {
    await goTo(first, thread)
    await diary.until(atMs)
    const text = `line ${diary.nextNumber()} spoken`
    const hz = pitchOf(diary.voices.push(text) - 1)
    const line = record(first, text, { spoken: how === 'hold' ? 'held' : 'in a call' })
    await (how === 'hold' ? voice.hold(hz) : voice.call(hz, () => diary.hasArrived(line), cue))
  }

  /** A send that cannot be made gives both back at once: the file in its tray, and the caption in the composer. */
  async function attach(tab: Tab): Promise<void> {
    const { page, composer } = tab.device
    const number = diary.nextNumber()
    const draft = number % 2 ? picture(`${number}.png`, 60, 40) : file(`${number}.txt`, 'text/plain')
    const cell = page.locator('.attachcell')
    await page.locator('html[data-blocks]').waitFor()
    await pick(tab.device, draft)
    await cell.waitFor()
    await type(tab, ` ${number} attached`)
    const text = await pressEnter(tab)
    await page.locator('#log .bubble[data-up-pct]').waitFor({ state: 'detached' })
    if ((await cell.count()) === 0) return void record(tab, text, { file: draft.name })

    diary.note(`${tab.name}: "${text}" is given back`)
    diary.done.refusal++
    filesOwed++
    await checkDraft({ ...tab, draft: text })
    await cell.locator('.rm').press('Enter')
    await composer.clear()
  }

  async function attachAgain(tab: Tab): Promise<void> {
    filesOwed--
    await type(tab, 'line')
    await attach(tab)
  }

  async function edit(tab: Tab, line: TypedLine): Promise<void> {
    const { composer, bubbles } = tab.device
    const answersBefore = editAnswers
    // Its turn has begun. Then there is nothing left to edit, and no key for it.
    const isOver = (await composer.inputValue()) !== line.text
    if (isOver && !(await bubbleOf(tab.device, line.text).locator('[data-op=edit]').isVisible()))
      return diary.note(`${tab.name}: the edit of "${line.text}" came too late`)
    tab.draft = line.text
    await type(tab, ' edited')
    const text = await pressEnter(tab)

    /** An edit ends in one of three ways: back in the composer, as a line of its own, or as the edit. */
    async function ending() {
      // In this order: an answer is seen on the wire before the page has acted on it.
      const answered = editAnswers > answersBefore
      const shown = await bubbles()
      if ((await composer.inputValue()) === text) return 'back'
      if (shown.includes(text) && shown.includes(line.text)) return 'own line'
      return shown.includes(text) && answered ? 'edit' : undefined
    }

    const ended = await patiently(ending, Boolean)
    diary.note(`${tab.name}: "${text}" ends as: ${ended ?? 'nothing'}`)
    if (ended === 'back') {
      // What found no line is still an edit, and would take the next words for its own.
      await composer.press('Escape')
      await composer.clear()
    } else if (ended === 'own line') record(tab, text)
    else line.edit = text
  }

  async function type(tab: Tab, words: string): Promise<void> {
    const { page } = tab.device
    await page.evaluate(() => document.getElementById('ta')?.focus())
    await page.keyboard.insertText(words)
    tab.draft += words
  }

  async function pressEnter(tab: Tab): Promise<string> {
    const text = tab.draft
    await checkDraft(tab)
    await tab.device.page.keyboard.press('Enter')
    tab.draft = ''
    return text
  }

  async function checkDraft({ name, device, draft }: Tab): Promise<void> {
    const found = await device.page.evaluate(() => document.querySelector<HTMLTextAreaElement>('#ta')?.value)
    const says = `${name}: the composer holds "${found}" where "${draft}" was typed`
    if (found !== draft) diary.findings.push({ kind: 'lost', says, atMs: diary.now() })
  }

  function record(tab: Tab, text: string, more: Partial<TypedLine> = {}): TypedLine {
    const line = { text, thread, page: tab.name, atMs: diary.now(), ...more }
    diary.lines.push(line)
    diary.note(`${tab.name}: "${text}" to ${thread}`)
    return line
  }

  /** Every other line is typed there until it is closed again. */
  async function openTab(): Promise<() => Promise<void>> {
    const tab = await device.newTab('about:blank')
    listen(tab)
    await tab.visit()
    second = { name: `${who}, second tab ${++secondOpened}`, device: tab, draft: '' }
    return async () => {
      second = undefined
      await acting
      await tab.page.close()
    }
  }

  /** In a browser that is driven, a load that falls into a change of workers can get lost. Nobody else loses one. */
  async function load(): Promise<void> {
    try {
      await device.page.reload({ timeout: LOST_LOAD_MS })
    } catch (error) {
      if (!(error instanceof errors.TimeoutError)) throw error
      diary.note(`${who}: the browser lost a reload`)
      await load()
    }
  }

  async function reload(how = load): Promise<void> {
    await voice.takeLeave()
    await how()
    first.thread = undefined
  }

  /** What "Check for updates" does. A release that is slow to come takes another tap. */
  async function switchRelease(): Promise<void> {
    const { page } = device
    const loaded = page.waitForEvent('load').then(() => true)
    await page.waitForFunction(() => window.otaCheck)
    do await page.evaluate(() => void window.otaCheck?.(true)).catch(() => {})
    while (!(await within(NEXT_TAP_MS, loaded, false)))
  }

  async function glanceBack(): Promise<void> {
    await goTo(first, thread)
    await first.device.page.locator('#log').evaluate((log) => log.scrollTo(0, 0))
  }

  function listen({ page }: Device): void {
    page.on('websocket', (socket) => {
      socket.on('framereceived', ({ payload }) => {
        if (payload.includes('"queue_op_result"') && payload.includes('"edit"')) editAnswers++
      })
      socket.on('framesent', ({ payload }) => {
        const { type, ids } = asRecord(parseJson(String(payload)))
        if (type === 'reply_ack') for (const id of asList(ids)) acknowledged.add(id)
      })
    })
  }

  return {
    who,
    device,
    /** The ids of the replies that this device has acknowledged, whether or not the service heard it. */
    acknowledged,
    perform(act: Act): Promise<unknown> {
      acting = perform(act)
      return acting
    },
    say: () => say(),
    withdraw,
    async call(cue: () => Promise<void>): Promise<void> {
      diary.done.callAtReturn++
      await speak(0, 'call', cue)
    },
    openTab,
    voice,
    reload: () => reload(),
    update: () => reload(switchRelease),
    glanceBack,
    async leaveDraft(): Promise<void> {
      await goTo(first, thread)
      const tryAgain = async () => filesOwed > 0 && attachAgain(first)
      await patiently(tryAgain, () => filesOwed === 0)
      if (filesOwed > 0) diary.findings.push({ kind: 'stuck', says: `${who} cannot send a file`, atMs: diary.now() })
      await type(first, 'a thought not yet sent')
    },
    checkDraft: () => checkDraft(first),
  }
}

/** Yes, no, or not at all, by its number. Those left standing see many a space and Enter go by. */
async function answerQuestion({ page }: Device): Promise<void> {
  const question = await page.evaluate(() => document.getElementById('ah-body')?.textContent ?? '')
  const choice = Number(/\d+/.exec(question) ?? 2) % 3
  if (choice < 2) await tryPress(page.locator('#askhuman', { hasText: question }).locator(`[data-allow="${choice}"]`))
}

async function goTo(tab: Tab, thread: ThreadId): Promise<void> {
  if (tab.thread === thread) return
  await openThread(tab.device, thread)
  tab.thread = thread
}

/**
 * In one step: with its first roster a page reopens the last thread by itself, and a question's bar lies over the way
 * back. A true pointer would also cost more than all the lines of the day.
 */
export async function openThread({ page }: Device, thread: ThreadId): Promise<void> {
  await page.waitForFunction(
    (thread) => {
      const row = () => document.querySelector<HTMLElement>(`.chatrow[data-k="${thread}"]`)
      const back = document.getElementById('backtolist')
      if (row() && back?.checkVisibility()) back.click()
      row()?.click()
      return row()
    },
    thread,
    { polling: LOOK_MS },
  )
}

export function bubbleOf({ page }: Device, text: string): Locator {
  return page.locator('#log .bubble.me', { hasText: new RegExp(`^${text}(?!\\d)`) })
}

/** False when it was given up on. Whatever of it reached the page has been acted on by then, and nothing lands later. */
export async function tryPress(key: Locator, how: Parameters<Locator['click']>[0] = {}): Promise<boolean> {
  try {
    await key.click({ timeout: KEY_MS, ...how })
    return true
  } catch {
    // A page takes the pointer's events in their order. A button left down would mark text, and move the cursor.
    await key.page().mouse.move(0, 0)
    await key.page().mouse.up()
    return false
  }
}
