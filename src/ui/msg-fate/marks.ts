/** What stands under the user's own bubble: the line's fate with its keys, and "Recalled", "Stopped" or "Edited". */

import { t } from '@/i18n'
import { type FateState, whyText } from '@/util/fate-step'
import { h } from '../dom'
import { icon } from '../icon'

export type QueueAction = keyof typeof ACTION_WORDS

interface Fate {
  state: FateState
  why: string
  busy: boolean
}

const ACTION_WORDS = { recall: 'queue.recall', edit: 'queue.edit', now: 'queue.now', cancel: 'hist.cancel' } as const

/** Every other state is recorded on the bubble and shows nothing. */
const SHOWN = {
  queued: { sign: 'clock', words: 'msgfate.queued' },
  editing: { sign: 'pencil', words: 'queue.editing' },
  merged: { sign: 'merge', words: 'msgfate.merged' },
} as const

export function paintFate(bubble: HTMLElement, fate: Fate, onPress: (action: QueueAction) => void): void {
  const old = bubble.querySelector(':scope > .msgfate')
  // The keyboard's place must not vanish with the key it stands on.
  if (old?.contains(document.activeElement)) {
    bubble.tabIndex = -1
    bubble.focus({ preventScroll: true })
  }
  old?.remove()
  const { state, why, busy } = fate
  bubble.dataset.mfSt = state
  if (state !== 'queued' && state !== 'editing' && state !== 'merged') return

  const { sign, words } = SHOWN[state]
  const reason = state === 'queued' && whyText(why)
  const text = h('span', null, t(words), reason && ` · ${reason}`)
  const keys = actionsOf(bubble, fate).map((action) => actionKey(action, busy, onPress))
  const row = keys.length > 0 && h('span', { class: 'mf-acts' }, ...keys)
  bubble.append(h('div', { class: `msgfate ${state}` }, h('span', { class: 'mf-say' }, icon(sign), text), row))
}

export function paintQueueMark(bubble: HTMLElement | null | undefined, kind: 'recalled' | 'stopped' | 'edited'): void {
  if (!bubble) return
  bubble.querySelector(':scope > .qmark')?.remove()
  bubble.classList.toggle('q-recalled', kind === 'recalled')
  const mark = h('div', { class: `qmark ${kind}` }, t(`queue.${kind}`))
  bubble.insertBefore(mark, bubble.querySelector(':scope > .msgfate'))
}

/** The user's words alone, without quote and marks. */
export function ownText(bubble: HTMLElement): string {
  return textNodesOf(bubble)
    .map((node) => node.textContent)
    .join('')
}

export function setOwnText(bubble: HTMLElement, text: string): void {
  const [first, ...rest] = textNodesOf(bubble)
  for (const node of rest) node.remove()
  if (first) first.textContent = text
  else bubble.insertBefore(new Text(text), bubble.querySelector(':scope > :is(.qmark, .msgfate)'))
}

function textNodesOf(bubble: HTMLElement): ChildNode[] {
  const transcript = bubble.querySelector('.transcript')
  // A browser's translator puts such elements in the place of the text.
  return transcript
    ? [transcript]
    : [...bubble.childNodes].filter((node) => node instanceof Text || node.nodeName === 'FONT')
}

function actionsOf(bubble: HTMLElement, { state, why }: Fate): QueueAction[] {
  if (state === 'editing') return ['cancel']
  // After a time-out the line may already be on its way to the computer, and the cloud would refuse.
  if (state !== 'queued' || why === 'timeout') return []
  const hasFiles = !bubble.matches('.vbubble') && bubble.querySelector('.media, .filechip')
  return hasFiles ? ['recall', 'now'] : ['recall', 'edit', 'now']
}

function actionKey(action: QueueAction, busy: boolean, onPress: (action: QueueAction) => void): HTMLElement {
  function onclick(click: Event): void {
    click.stopPropagation()
    onPress(action)
  }
  const props = { type: 'button', class: 'mf-act', 'data-op': action, disabled: busy, 'aria-busy': busy && 'true' }
  return h('button', { ...props, onclick }, t(ACTION_WORDS[action]))
}
