/**
 * The words that the app holds or gives back: a draft that made room for an edit, the caption of a failed upload, a
 * refused edit. They belong to a thread, and stand in the field only while it is open and nothing is being edited.
 * What a person types is theirs, and stays under their eyes wherever they go.
 */

import { activeBrain, isOpenThread } from '@/net/active-brain'
import { backendToken } from '@/net/backend'
import { local, session } from '@/net/storage'
import { otherTabLives } from '@/net/tabs'
import { sameThread, uKey } from '@/util/brain-id'
import { asList, asRecord, asText } from '@/util/read'
import { clearTable, table } from '@/util/table'
import { onThreadCleared } from '@/util/thread-cleared'
import { tokenIdentity } from '@/util/token-identity'
import type { ThreadId } from '@/wire/types'
import { showTextField } from '../compose-mode'
import { chatHidden } from '../tabnav'
import { composerText, focusField, setComposerText } from './field'

export interface QueuedLine {
  cmid: string
  brain: ThreadId
  text: string
}

export interface LentWords {
  text: string
  settle(sent: boolean): void
}

interface Edit {
  line: QueuedLine
  /** What was being typed in its thread when it came into the field. */
  draft: string
  /** The field as it was left, with its thread. */
  words: string
}

const WORDS_KEY = 'ew_draft'

/** Thread → its words, until it is open. */
const held = table<string>()
/** Thread → the edit that was left there half done. */
const leftEdits = table<Edit>()
/** The one in the field. */
let edit: Edit | undefined
/** What was typed elsewhere, and makes room for an edit that was come back to. */
let aside = ''
/** What was given back, at the beginning of the field, for as long as nobody changes it. */
let given = { thread: '', text: '' }
/** The words of an edit that came too late, until a press of send in its thread has heard so. */
let lateEdit = { thread: '', words: '' }
/** What an upload or an edit has taken along, until it is known to have left. */
const lent = new Set<{ thread: ThreadId; text: string; line?: QueuedLine }>()

onThreadCleared((thread) => {
  delete held[thread]
  endLateEdit(thread)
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
  else if (aside.trim() === text.trim()) aside = ''
}

/** Puts a queued line into the field to be edited. What was being typed waits until the field is free again. */
export function editInComposer(line: QueuedLine): void {
  takeBack()
  edit = { line, draft: edit ? leftOfEdit(edit) : composerText(), words: line.text }
  setComposerText(line.text)
  showTextField()
  focusField()
}

export function isEditing(): boolean {
  return edit !== undefined
}

/** The edit is given up. The draft returns, and what the user has changed stays below it. */
export function cancelEditInComposer(): void {
  if (edit) freeField(leftOfEdit(edit))
}

/** The edit's thread is left. What was changed waits there, still as an edit. Gives the line of one that is over. */
export function leaveEditInComposer(): QueuedLine | undefined {
  if (!edit) return undefined
  const { line, draft } = edit
  const words = changedWords(edit)
  if (words) leftEdits[uKey(line.brain)] = { line, draft: '', words }
  freeField(draft)
  return words ? undefined : line
}

/** Its thread is in sight again. */
export function resumeEditInComposer(): void {
  const thread = uKey(activeBrain)
  const left = leftEdits[thread]
  if (!left || edit || chatHidden()) return
  takeBack()
  aside = composerText()
  edit = { ...left, draft: held[thread] ?? '' }
  delete held[thread]
  delete leftEdits[thread]
  setComposerText(left.words)
  showTextField()
}

/** The thread's line has left the queue. What was changed stays, as a draft. */
export function endLateEdit(thread: ThreadId): void {
  const left = leftEdits[uKey(thread)]
  delete leftEdits[uKey(thread)]
  if (left) {
    hold(thread, left.words)
    giveBack()
    lateEdit = { thread, words: left.words }
  } else if (edit && sameThread(edit.line.brain, thread)) {
    const words = changedWords(edit)
    cancelEditInComposer()
    lateEdit = { thread, words }
  }
}

/** True when a press of send was still meant for the edit. The next one sends the words as a message. */
export function takeLateEdit(): boolean {
  const { thread, words } = lateEdit
  if (!isOpenThread(thread)) return false
  lateEdit = { thread: '', words: '' }
  return words !== '' && composerText().includes(words)
}

/** Takes the field's words along with what may yet fail. They come back unless it tells that they have left. */
export function lendFromComposer(thread: ThreadId): LentWords {
  const loan = { thread, text: composerText(), line: edit?.line }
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
  lateEdit = { thread: '', words: '' }
  aside = ''
  lent.clear()
  clearTable(held, leftEdits)
  forgetNextPage()
}

/** An update reloads the page, and a phone drops the ones that it does not show. The next page has the words. */
export function keepForNextPage(): void {
  const thread = uKey(activeBrain)
  const words = table(held)
  const edits = Object.values(leftEdits)
  for (const { thread, text, line } of lent) {
    if (line) edits.push({ line, draft: '', words: text })
    else words[uKey(thread)] = onOwnLines(text, words[uKey(thread)])
  }
  words[thread] = onOwnLines(edit ? onOwnLines(edit.draft, aside) : composerText(), words[thread])
  if (edit && changedWords(edit)) edits.push({ ...edit, words: composerText() })
  // An app that the system has ended starts in a new tab.
  for (const store of [session, local]) store.setJson(WORDS_KEY, [tokenIdentity(backendToken()), words, edits])
}

export function forgetNextPage(): void {
  for (const store of [session, local]) store.remove(WORDS_KEY)
}

/** Once it is settled who is here. `resume` gets the queued lines that were being edited. */
export async function takeFromLastPage(resume: (line: QueuedLine) => void): Promise<void> {
  const ours = session.getJson(WORDS_KEY)
  const kept = asList(ours ?? local.getJson(WORDS_KEY))
  // What another tab has kept is its own.
  if (!ours && (kept.length === 0 || (await otherTabLives()))) return
  forgetNextPage()
  const [person, words, edits] = kept
  if (!person || person !== tokenIdentity(backendToken())) return
  for (const [thread, text] of Object.entries(asRecord(words))) hold(thread, asText(text))
  giveBack()
  for (const left of asList(edits)) {
    const { line, words } = asRecord(left)
    const { cmid, brain, text } = asRecord(line)
    const edited = { cmid: asText(cmid), brain: uKey(asText(brain)), text: asText(text) }
    if (leftEdits[edited.brain]) hold(edited.brain, asText(words))
    else {
      leftEdits[edited.brain] = { line: edited, draft: '', words: asText(words) }
      resume(edited)
    }
  }
  resumeEditInComposer()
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
  if (edit) hold(edit.line.brain, left)
  edit = undefined
  given = { thread: '', text: '' }
  setComposerText(aside)
  aside = ''
  giveBack()
}

function leftOfEdit(left: Edit): string {
  return onOwnLines(left.draft, changedWords(left))
}

/** What the user has made of the line in the field. */
function changedWords({ line }: Edit): string {
  const text = composerText()
  return text.trim() === line.text.trim() ? '' : text
}

function onOwnLines(...texts: (string | undefined)[]): string {
  return texts.filter((text) => text?.trim()).join('\n')
}
