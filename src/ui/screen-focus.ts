/**
 * A key that changes the screen vanishes with the old one. When the keyboard pressed it, the focus goes on to the new
 * screen. A tap moves nothing, so no on-screen keyboard comes up unasked. And a key that is held too long does nothing
 * more, neither there nor where a dialog gives the focus back.
 */

import { isTextEntry } from '@/util/space-talk'
import { closestTo } from './dom'
import { keepKeyboardPlace } from './keyboard-place'

/** From a key to the first of these that is in sight. */
const WAYS: [key: string, ...onward: string[]][] = [
  ['.chatrow, .wchip', '#ta', '#talkbar'],
  ['#backtolist', '.chatrow.active', '.chatrow'],
  ['#cosmos-settings', '#metab-back-chat'],
  ['#metab-back-chat', '#cosmos-settings', '.tabnav-btn.on'],
]

/** What had the focus when the key went down. */
let pressedIn: Element | null = null

export function initScreenFocus(): void {
  // On the window, so that the screen has changed by then.
  addEventListener('click', carryFocus)
  addEventListener('keydown', endRepeat, { capture: true })
  keepKeyboardPlace()
}

function endRepeat(event: KeyboardEvent): void {
  const { key, repeat } = event
  const focused = document.activeElement
  if (!repeat) pressedIn = focused
  // A field goes on being written in, but only the one in which the key went down.
  const isEaten = isTextEntry(focused) ? focused !== pressedIn && /^(Enter| )$/.test(key) : key === 'Enter'
  if (!repeat || !(isEaten || key === 'Escape')) return
  event.preventDefault()
  event.stopPropagation()
}

function carryFocus(click: MouseEvent): void {
  const pressed = click.detail === 0 && closestTo(click, ':focus-visible')
  if (!pressed) return
  const [, ...onward] = WAYS.find(([key]) => pressed.matches(key)) ?? []
  focusFirst(onward)
}

/** For a dialog that nobody opened, and so has nowhere to give the focus back to. It raises no on-screen keyboard. */
export function focusScreen(): void {
  const focused = document.activeElement
  if (focused === document.body || !focused?.getClientRects().length)
    focusFirst(['#metab-back-chat', '#backtolist', '.chatrow'])
}

function focusFirst(selectors: string[]): void {
  const stops = selectors.map((selector) => document.querySelector<HTMLElement>(selector))
  stops.find((stop) => stop?.offsetWidth)?.focus()
}
