/**
 * The words that the app holds or gives back: a draft that made room for an edit, the caption of a failed upload, a
 * refused edit. They belong to a thread, and stand in the field only while it is open and nothing is being edited.
 * What a person types is theirs, and stays under their eyes wherever they go.
 */

import { activeBrain, isOpenThread } from '@/net/active-brain'
import { backendToken } from '@/net/backend'
import { session } from '@/net/storage'
import { uKey } from '@/util/brain-id'
import { asList, asRecord, asText } from '@/util/read'
import { clearTable, table } from '@/util/table'
import { onThreadCleared } from '@/util/thread-cleared'
import { tokenIdentity } from '@/util/token-identity'
import type { ThreadId } from '@/wire/types'
import { showTextField } from '../compose-mode'
import { composerText, focusField, setComposerText } from './field'

interface Edit {
  thread: ThreadId
  /** What the queued line says. */
  queued: string
  /** What was being typed when it came into the field. */
  draft: string
}

const WORDS_KEY = 'ew_draft'

/** Thread → its words, until it is open. */
const held = table<string>()
let edit: Edit | undefined
/** What was given back, at the beginning of the field, for as long as nobody changes it. */
let given = { thread: '', text: '' }
/** The field as an edit left it that came too late, until a press of send has heard so. */
let lateEdit = ''
/** What an upload has taken along, until it is known to have left. */
const lent = new Set<{ thread: ThreadId; text: string }>()

onThreadCleared((thread) => {
  delete held[thread]
  if (edit && uKey(edit.thread) === thread) endLateEdit()
})

/** Gives back words that could not be sent, in front of whatever has been typed since. */
export function returnToComposer(text: string, thread: ThreadId): void {
  held[uKey(thread)] = onOwnLines(text, held[uKey(thread)])
  giveBack()
}

/** Takes `text` out of the field, unless the user has changed it meanwhile. A draft that was set aside returns. */
export function takeFromComposer(text: string): void {
  if (composerText().trim() === text.trim()) freeField(edit?.draft)
  // While they were on their way, others were given back in front of them.
  else if (typedWords().trim() === text.trim()) setComposerText(given.text)
}

/** Puts a queued line into the field to be edited. What was being typed waits until the field is free again. */
export function editInComposer(queued: string, thread: ThreadId): void {
  takeBack()
  edit = { thread, queued, draft: edit ? leftOfEdit(edit) : composerText() }
  setComposerText(queued)
  showTextField()
  focusField()
}

/** The edit is given up. The draft returns, and what the user has changed stays below it. */
export function cancelEditInComposer(): void {
  if (edit) freeField(leftOfEdit(edit))
}

/** The line has left the queue. What was changed stays, as a draft. */
export function endLateEdit(): void {
  if (!edit) return
  const changed = composerText().trim() !== edit.queued.trim()
  cancelEditInComposer()
  lateEdit = changed ? composerText() : ''
}

/** True when a press of send was still meant for the edit. The next one sends the words as a message. */
export function takeLateEdit(): boolean {
  const isMeant = lateEdit !== '' && composerText().startsWith(lateEdit)
  lateEdit = ''
  return isMeant
}

/** Takes the field's words along with an upload. They come back unless it tells that they have left. */
export function lendFromComposer(thread: ThreadId): { text: string; settle(sent: boolean): void } {
  const loan = { thread, text: composerText() }
  lent.add(loan)
  takeFromComposer(loan.text)
  return {
    text: loan.text.trim(),
    settle(sent) {
      // Another person is here.
      if (!lent.delete(loan)) return
      if (!sent) returnToComposer(loan.text, thread)
      if (document.hidden) keepForNextPage()
    },
  }
}

/** Another thread is open. */
export function composerFollowThread(): void {
  if (!isOpenThread(given.thread)) takeBack()
  giveBack()
}

/** Nothing may leave that nobody sees. */
export function showWords(): void {
  if (composerText().trim()) showTextField()
}

/** Whether the field holds more than what was given back. */
export function isTyping(): boolean {
  return typedWords() !== ''
}

export function forgetHeldWords(): void {
  edit = undefined
  given = { thread: '', text: '' }
  lateEdit = ''
  lent.clear()
  clearTable(held)
  forgetNextPage()
}

/** An update reloads the page, and a phone drops the ones that it does not show. The next page has the words. */
export function keepForNextPage(): void {
  const thread = uKey(activeBrain)
  const words = table(held)
  for (const loan of lent) words[uKey(loan.thread)] = onOwnLines(loan.text, words[uKey(loan.thread)])
  words[thread] = onOwnLines(edit ? leftOfEdit(edit) : composerText(), words[thread])
  session.setJson(WORDS_KEY, [tokenIdentity(backendToken()), words])
}

export function forgetNextPage(): void {
  session.remove(WORDS_KEY)
}

/** Once it is settled who is here. */
export function takeFromLastPage(): void {
  const [person, words] = asList(session.getJson(WORDS_KEY))
  forgetNextPage()
  if (!person || person !== tokenIdentity(backendToken())) return
  for (const [thread, text] of Object.entries(asRecord(words))) hold(thread, asText(text))
  giveBack()
}

function hold(thread: ThreadId, text: string): void {
  if (text.trim()) held[uKey(thread)] = onOwnLines(held[uKey(thread)], text)
}

function giveBack(): void {
  const thread = uKey(activeBrain)
  const text = held[thread]
  if (!text || edit) return
  const typed = typedWords()
  takeBack()
  given = { thread, text: held[thread] ?? text }
  delete held[thread]
  setComposerText(onOwnLines(given.text, typed))
  showTextField()
}

/** What nobody has touched goes back to its thread. */
function takeBack(): void {
  const typed = typedWords()
  if (typed !== composerText()) {
    hold(given.thread, given.text)
    setComposerText(typed)
  }
  given = { thread: '', text: '' }
}

/** The field without what was given back. */
function typedWords(): string {
  const all = composerText()
  const { text } = given
  if (!text || (all !== text && !all.startsWith(`${text}\n`))) return all
  return all.slice(text.length + 1)
}

/** An edit is over, or a line has been sent. What it leaves belongs to its thread. */
function freeField(left = ''): void {
  if (edit) hold(edit.thread, left)
  edit = undefined
  given = { thread: '', text: '' }
  setComposerText('')
  giveBack()
}

function leftOfEdit({ queued, draft }: Edit): string {
  const text = composerText()
  return onOwnLines(draft, text.trim() === queued.trim() ? '' : text)
}

function onOwnLines(...texts: (string | undefined)[]): string {
  return texts.filter((text) => text?.trim()).join('\n')
}
