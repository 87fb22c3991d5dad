/**
 * Words that are not sent yet. What a person types is theirs, and stays under their eyes wherever they go. What the app
 * holds or gives back belongs to a thread: an edit of a queued line, the draft that made room for it, the caption of a
 * failed upload. The field only shows them: it is read before anything here changes, and written anew afterwards.
 */

import type { MessageKey } from '@/i18n'
import { activeBrain } from '@/net/active-brain'
import { backendToken } from '@/net/backend'
import { otherTabs, TAB_ID } from '@/net/tabs'
import { uKey } from '@/util/brain-id'
import { asRecord, asText } from '@/util/read'
import { clearTable, table } from '@/util/table'
import { onThreadCleared } from '@/util/thread-cleared'
import { tokenIdentity } from '@/util/token-identity'
import type { ThreadId } from '@/wire/types'
import { showTextField } from '../compose-mode'
import { chatHidden } from '../tabnav'
import { composerText, focusField, setComposerText } from './field'
import { forgetWords, type KeptWords, keepWords, lastWords, shelve, takeKept } from './kept'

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
  words: string
}

interface Held {
  /** Stands in front of what is typed, and is the person's own as soon as they change it. */
  draft: string
  /** Has the field to itself while the thread is in sight. */
  edit?: Edit
  /** The words of an edit that failed behind the person's back, until a press of send has heard so. */
  late?: { words: string; why: MessageKey }
}

/** A page may end without a word, as in a crash. What has rested in the field for this long is there again. */
const REST_MS = 2000
/** So much may be deleted without being forgotten at once. */
const SLIP_CHARS = 8

/** By thread. */
const held = table<Held>()
let typed = ''
/** What the field shows: this thread's words, and of them the edit, if there is one. */
let shown: ThreadId = 'assistant'
let edit: Edit | undefined
/** What an upload or an edit has taken along, until it is known to have left. */
const lent = new Set<{ thread: ThreadId; text: string; line?: QueuedLine }>()
/** The last page's words are here. Until then an empty field does not forget them. */
let isTaken = false
/** The thread that had gone before that. */
let gone: ThreadId | undefined
let restTimer = 0
let keptLength = 0

onThreadCleared(endLateEdit)

/** Gives back words that could not be sent, in front of whatever has been typed since. */
export function returnToComposer(text: string, thread: ThreadId): void {
  readField()
  const its = heldIn(thread)
  its.draft = onOwnLines(text, its.draft)
  showField()
}

/** Nobody can open that thread any more: what was being written in it comes along. */
export function bringWords(from: ThreadId): void {
  if (!isTaken) gone = from
  readField()
  const its = heldIn(from)
  const text = onOwnLines(its.draft, its.edit && changedWords(its.edit))
  delete held[from]
  returnToComposer(text, activeBrain)
}

/** Takes `text` out of the field, unless the user has changed it meanwhile. A draft that was set aside returns. */
export function takeFromComposer(text: string): void {
  readField()
  const its = heldIn(shown)
  const isIt = (words: string) => words.trim() === text.trim()
  // Files that leave without words end no edit, even one whose field is empty.
  if (edit && text.trim() && isIt(edit.words)) delete its.edit
  else if (isIt(onOwnLines(its.draft, typed))) its.draft = typed = ''
  // While they were on their way, others were given back in front of them.
  else if (isIt(typed)) typed = ''
  showField()
}

/** Puts a queued line into the field to be edited. What was being typed waits until the field is free again. */
export function editInComposer({ cmid, brain, text }: QueuedLine): void {
  readField()
  const its = heldIn(brain)
  if (its.edit) endEdit(its)
  else {
    its.draft = onOwnLines(its.draft, typed)
    typed = ''
  }
  its.edit = { line: { cmid, brain, text }, words: text }
  showField()
  showTextField()
  focusField()
}

export function isEditing(): boolean {
  return edit !== undefined
}

/** The edit is given up. The draft returns, and what the user has changed stays below it. */
export function cancelEditInComposer(): void {
  readField()
  endEdit(heldIn(shown))
  showField()
}

/**
 * Another thread is open, or the chat came or went. What was changed waits in its thread, still as an edit. Gives the
 * line of one that is over, because nothing was changed.
 */
export function composerFollowThread(): QueuedLine | undefined {
  readField()
  const isLeft = shown !== activeBrain || chatHidden()
  const over = isLeft && edit && !changedWords(edit) ? edit.line : undefined
  if (over) delete heldIn(shown).edit
  showField()
  return over
}

/** The thread's line has left the queue. What was changed stays, as a draft. */
export function endLateEdit(thread: ThreadId): void {
  readField()
  const its = heldIn(thread)
  if (its.edit) its.late = { words: endEdit(its), why: 'queue.opGone' }
  showField()
}

/** What to say to a press of send that was not meant for these words. The next one sends them as a message. */
export function takeLateEdit(): MessageKey | undefined {
  const its = heldIn(activeBrain)
  const { late } = its
  delete its.late
  return late?.words && composerText().includes(late.words) ? late.why : undefined
}

/** Takes the field's words along with what may yet fail. They come back unless it tells that they have left. */
export function lendFromComposer(thread: ThreadId): LentWords {
  const text = composerText()
  const loan = { thread, text, line: text.trim() ? edit?.line : undefined }
  lent.add(loan)
  takeFromComposer(loan.text)
  return {
    text: loan.text.trim(),
    settle(sent) {
      // Another person is here.
      if (!lent.delete(loan)) return
      if (sent) return keepForNextPage()
      readField()
      if (loan.line && typed) heldIn(thread).late = { words: loan.text, why: 'queue.opFailed' }
      returnToComposer(loan.text, thread)
    },
  }
}

/** Nothing may leave that nobody sees. */
export function showWords(): void {
  if (composerText().trim()) showTextField()
}

/** Whether the field holds more than what was given back. */
export function isTyping(): boolean {
  readField()
  return isEditing() || typed !== ''
}

export function forgetHeldWords(): void {
  typed = ''
  edit = gone = undefined
  lent.clear()
  clearTable(held)
  forgetNextPage()
}

/** At every key. What was sent or deleted is forgotten at once, and the rest is kept when it has rested. */
export function keepOnceRested(): void {
  const { length } = composerText()
  if (length < keptLength && (length === 0 || length + SLIP_CHARS < keptLength)) keepForNextPage()
  else restTimer ||= window.setTimeout(keepForNextPage, REST_MS)
}

/** An update reloads the page, and a phone drops the ones that it does not show. The next page has the words. */
export function keepForNextPage(): void {
  clearTimeout(restTimer)
  restTimer = 0
  readField()
  keptLength = composerText().length
  const drafts = table<string>()
  const edits: Edit[] = []
  const add = (thread: ThreadId, text: string) => {
    drafts[thread] = onOwnLines(drafts[thread], text)
  }
  for (const { thread, text, line } of lent) {
    if (line) edits.push({ line, words: text })
    else add(thread, text)
  }
  for (const [thread, its] of Object.entries(held)) {
    add(thread, its.draft)
    if (its.edit && changedWords(its.edit)) edits.push(its.edit)
  }
  add(activeBrain, typed)
  const isEmpty = edits.length === 0 && !Object.values(drafts).some(Boolean)
  if (isEmpty && !isTaken) return void shelve(TAB_ID)
  keepWords(TAB_ID, { person: tokenIdentity(backendToken()), drafts, edits }, isEmpty)
}

function forgetNextPage(): void {
  clearTimeout(restTimer)
  restTimer = keptLength = 0
  forgetWords(TAB_ID)
}

/** Once it is settled who is here. `resume` gets the queued lines that were being edited. */
export async function takeFromLastPage(resume: (line: QueuedLine) => void): Promise<void> {
  // Before the wait, in which this page may keep words of its own.
  const own = lastWords()
  const found = takeKept(own, [TAB_ID, ...(await otherTabs())])
  readField()
  for (const kept of found) takeIn(kept, resume)
  isTaken = true
  if (gone) bringWords(gone)
  else showField()
}

function takeIn({ person, drafts, edits }: KeptWords, resume: (line: QueuedLine) => void): void {
  if (!person || person !== tokenIdentity(backendToken())) return
  for (const [thread, text] of Object.entries(drafts)) addDraft(heldIn(thread), asText(text))
  for (const left of edits) {
    const { line, words } = asRecord(left)
    const { cmid, brain, text } = asRecord(line)
    const thread = uKey(asText(brain))
    const its = heldIn(thread)
    if (its.edit) addDraft(its, asText(words))
    else {
      its.edit = { line: { cmid: asText(cmid), brain: thread, text: asText(text) }, words: asText(words) }
      resume(its.edit.line)
    }
  }
}

function heldIn(thread: ThreadId): Held {
  held[thread] ??= { draft: '' }
  return held[thread]
}

function readField(): void {
  const text = composerText()
  const its = heldIn(shown)
  if (edit) edit.words = text
  else if (its.draft && `${text}\n`.startsWith(`${its.draft}\n`)) typed = text.slice(its.draft.length + 1)
  else {
    its.draft = ''
    typed = text
  }
}

function showField(): void {
  shown = activeBrain
  const its = heldIn(shown)
  const before = edit
  edit = chatHidden() ? undefined : its.edit
  const text = edit?.words ?? onOwnLines(its.draft, typed)
  if (text !== composerText() || edit !== before) {
    setComposerText(text)
    if (edit || its.draft) showTextField()
  }
  keepForNextPage()
}

/** Gives what the user has made of the line. It stays below the draft. */
function endEdit(its: Held): string {
  const words = its.edit ? changedWords(its.edit) : ''
  addDraft(its, words)
  delete its.edit
  return words
}

function addDraft(its: Held, text: string): void {
  its.draft = onOwnLines(its.draft, text)
}

function changedWords({ line, words }: Edit): string {
  return words.trim() === line.text.trim() ? '' : words
}

function onOwnLines(...texts: (string | undefined)[]): string {
  return texts.filter((text) => text?.trim()).join('\n')
}
