/** The person at one device: real keys and real clicks, and a note of each in the diary. */

import type { Locator } from 'playwright-core'
import { asList, asRecord, parseJson } from '@/util/read'
import { sleep } from '@/util/wait'
import type { ThreadId } from '@/wire/types'
import type { Device } from '../support/journey'
import type { Diary, TypedLine } from './diary'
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
const PATIENCE_MS = 1500
/** A little longer than the app waits for the answer to an edit. */
const EDIT_ANSWER_MS = 16_500
const LIST_GONE_MS = 5000
const SETTLE_MS = 500
const LOOK_MS = 50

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
    const keyOf = (op: string) => bubbleOf(tab, line.text).locator(`[data-op=${op}]`)
    const key = intent === 'stop' ? tab.device.page.locator('#send[data-mode=stop]') : keyOf(intent)
    const pressed = await tryPress(key)
    // On a slow machine a press may land and still be given up on; for an edit the composer tells.
    if (!pressed) await sleep(SETTLE_MS)
    if (!(intent === 'edit' ? await tab.device.composer.inputValue() : pressed)) return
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

  /** An edit ends in one of three ways: as the edit, as a line of its own, or back in the composer. */
  async function edit(tab: Tab, line: TypedLine): Promise<void> {
    const { composer, bubbles } = tab.device
    const answersBefore = editAnswers
    tab.draft = line.text
    await type(tab, ' edited')
    const text = await pressEnter(tab)
    const shown = await bubbles()
    if (shown.includes(line.text) && shown.includes(text)) return void record(tab, text)

    const giveUpAt = diary.now() + EDIT_ANSWER_MS
    const cameBack = async () => (await composer.inputValue()) === text
    while (editAnswers === answersBefore && diary.now() < giveUpAt && !(await cameBack())) await sleep(LOOK_MS)
    // The answer is seen on the wire before the page has acted on it.
    await sleep(SETTLE_MS)
    if (!(await cameBack())) return void Object.assign(line, { edit: text })
    diary.note(`${tab.name}: "${text}" is back in the composer`)
    await composer.clear()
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
  const { row, backToList, open } = tab.device
  await row(thread).waitFor({ state: 'attached' })
  await backToList()
  // With its first roster a page reopens the last thread by itself, which may take the list from under the finger.
  if (!(await tryPress(row(thread), LIST_GONE_MS))) await open(thread)
  tab.thread = thread
}

function bubbleOf({ device }: Tab, text: string): Locator {
  return device.page.locator('#log .bubble.me', { hasText: new RegExp(`^${text}(?!\\d)`) })
}

function tryPress(key: Locator, timeout = PATIENCE_MS): Promise<boolean> {
  return key.click({ timeout }).then(
    () => true,
    () => false,
  )
}
