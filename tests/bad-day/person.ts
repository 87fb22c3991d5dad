/** The person at one device: real keys and real clicks, and a note of each in the diary. */

import type { Locator } from 'playwright-core'
import { asList, asRecord, parseJson } from '@/util/read'
import type { ThreadId } from '@/wire/types'
import type { Device } from '../support/journey'
import type { Diary, TypedLine } from './diary'
import { patiently } from './patience'
import type { Act, Who } from './plan'

export type Person = ReturnType<typeof createPerson>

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
const WAY_MS = 4000
const WAY_MAX_MS = 256_000

export function createPerson(who: Who, device: Device, diary: Diary, nextNumber: () => number) {
  const first: Tab = { name: who, device, draft: '' }
  let second: Tab | undefined
  let secondOpened = 0
  /** Where the person was last; a reload does not change their mind. */
  let thread: ThreadId = 'assistant'
  let acting: Promise<unknown> = Promise.resolve()
  let editAnswers = 0
  const acknowledged = new Set<unknown>()
  listen(device)

  /** Types the first words at once and leaves them standing until the act is due, whatever happens meanwhile. */
  async function perform({ atMs, intent, thread: wanted }: Act): Promise<void> {
    thread = wanted
    const tab = second && diary.lines.length % 2 === 0 ? second : first
    await goTo(tab, thread)
    await type(tab, 'line')
    await diary.until(atMs)
    await finishLine(tab, intent === 'say' ? '' : ` ${SLOWLY}`)
    if (intent === 'say') return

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
    await type(tab, ` ${nextNumber()}${ending}`)
    return record(tab, await pressEnter(tab))
  }

  async function edit(tab: Tab, line: TypedLine): Promise<void> {
    const { composer, bubbles } = tab.device
    const answersBefore = editAnswers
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
    if (ended === 'back') await composer.clear()
    else if (ended === 'own line') record(tab, text)
    else line.edit = text
  }

  async function type(tab: Tab, words: string): Promise<void> {
    await tab.device.composer.focus()
    await tab.device.page.keyboard.type(words)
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
    const found = await device.composer.inputValue()
    const says = `${name}: the composer holds "${found}" where "${draft}" was typed`
    if (found !== draft) diary.findings.push({ kind: 'lost', says, atMs: diary.now() })
  }

  function record(tab: Tab, text: string): TypedLine {
    const line = { text, thread, page: tab.name, atMs: diary.now() }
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

  async function reload(): Promise<void> {
    await first.device.reload()
    first.thread = undefined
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
    openTab,
    reload,
    glanceBack,
    async leaveDraft(): Promise<void> {
      await goTo(first, thread)
      await type(first, 'a thought not yet sent')
    },
    checkDraft: () => checkDraft(first),
  }
}

async function goTo(tab: Tab, thread: ThreadId): Promise<void> {
  if (tab.thread === thread) return
  await openThread(tab.device, thread)
  tab.thread = thread
}

/** With its first roster a page reopens the last thread by itself, which may take the list from under the finger. */
export async function openThread({ page, row }: Device, thread: ThreadId): Promise<void> {
  const back = page.locator('#backtolist')
  await row(thread).waitFor({ state: 'attached' })
  for (let ms = WAY_MS; ms <= WAY_MAX_MS; ms *= 2) {
    if (await back.isVisible()) await tryPress(back, ms)
    if (await tryPress(row(thread), ms)) return
  }
  throw new Error(`The list does not lead to ${thread}.`)
}

export function bubbleOf({ page }: Device, text: string): Locator {
  return page.locator('#log .bubble.me', { hasText: new RegExp(`^${text}(?!\\d)`) })
}

/** False when it was given up on. Whatever of it reached the page has been acted on by then, and nothing lands later. */
export async function tryPress(key: Locator, timeout = KEY_MS): Promise<boolean> {
  try {
    await key.click({ timeout })
    return true
  } catch {
    // A page takes the pointer's events in their order.
    await key.page().mouse.move(0, 0)
    return false
  }
}
