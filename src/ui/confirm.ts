/** The app's own confirm and prompt sheets. They share one slot: opening one closes whatever holds it. */

import { t } from '@/i18n'
import { attempt } from '@/util/attempt'
import { type Child, h, isEnter, VERBATIM } from './dom'
import { openSheet, type Sheet } from './sheet'
import { hearOnceRead } from './unasked'

interface Question {
  title: string
  body?: string
  okLabel: string
  cancelLabel?: string
}

export interface ConfirmOptions extends Question {
  /** A red OK key, for what cannot be undone. */
  danger?: boolean
  /** It does not follow a tap of the person who sees it. */
  unasked?: boolean
  /** Runs after the sheet is gone, so it may open the next one. */
  onOk?: () => void
  /** Runs when the sheet went away in any other way. */
  onDismiss?: () => void
}

export interface PromptOptions extends Question {
  value?: string
  placeholder?: string
  maxLength?: number
}

let slot: Sheet | null = null

export function uiConfirm(options: ConfirmOptions): void {
  ask(options)
}

/** Resolves with the text exactly as typed (the empty text too), or with null when the sheet went away unanswered. */
export function uiPrompt({ value = '', placeholder, maxLength, ...question }: PromptOptions): Promise<string | null> {
  return new Promise((resolve) => {
    const input = h('input', {
      class: 'field cfminput',
      value,
      placeholder,
      maxlength: maxLength,
      'aria-label': question.title,
      dir: 'auto',
      'data-autofocus': true,
      ...VERBATIM,
      enterkeyhint: 'done',
      onkeydown(event) {
        if (!isEnter(event)) return
        event.preventDefault()
        accept()
      },
    })
    const accept = ask({ ...question, onOk: () => resolve(input.value), onDismiss: () => resolve(null) }, input)
    input.select()
  })
}

export function closeConfirm(): void {
  slot?.close()
}

/** Gives the slot to a custom sheet of the same family. */
export function setConfirmSheet(sheet: Sheet): void {
  closeConfirm()
  slot = sheet
}

/** Opens the sheet and returns what its OK key does. */
function ask(options: ConfirmOptions, input?: Child): () => void {
  const { title, body, okLabel, cancelLabel = t('common.cancel'), danger, unasked, onOk, onDismiss } = options
  let accepted = false
  const accept = () => {
    accepted = true
    sheet.close()
  }

  closeConfirm()
  const sheet = openSheet(
    {
      label: title,
      role: input ? 'dialog' : 'alertdialog',
      class: input ? 'uicfm uiprm' : 'uicfm',
      panelClass: 'cfmsheet',
      onClose: () => attempt('confirm', () => (accepted ? onOk : onDismiss)?.()),
    },
    h('h2', { class: 'cdphead' }, title),
    body && h('p', { id: 'cfmbody', class: 'cfmbody' }, body),
    input,
    h(
      'div',
      { class: 'cfmacts' },
      h('button', { class: 'cfmbtn cfmcancel', onclick: () => sheet.close() }, cancelLabel),
      h('button', { class: danger ? 'cfmbtn cfmok danger' : 'cfmbtn cfmok', onclick: accept }, okLabel),
    ),
  )
  if (body) sheet.panel.setAttribute('aria-describedby', 'cfmbody')
  if (unasked) hearOnceRead(sheet.el)
  setConfirmSheet(sheet)
  return accept
}
