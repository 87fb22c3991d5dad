/** The keyboard's way to a message: Tab into the log, arrows from message to message, Enter for its actions. */

import { isEnter } from '../dom'
import { MESSAGE } from './press'

export function watchKeys(log: HTMLElement, open: (bubble: HTMLElement, pressed: Element, y: number) => void): void {
  const messages = () => [...log.querySelectorAll<HTMLElement>(MESSAGE)]

  log.addEventListener('focus', ({ relatedTarget }) => {
    const leaving = relatedTarget instanceof Node && log.contains(relatedTarget)
    if (leaving || !log.matches(':focus-visible')) return
    const { bottom } = log.getBoundingClientRect()
    focus(messages().findLast((bubble) => bubble.getBoundingClientRect().top < bottom))
  })

  log.addEventListener('keydown', (event) => {
    const bubble = event.target
    if (!(bubble instanceof HTMLElement) || !bubble.matches(MESSAGE)) return
    const step = Number(event.key === 'ArrowDown') - Number(event.key === 'ArrowUp')
    if (!step && !isEnter(event)) return
    event.preventDefault()
    if (step) focus(messages()[messages().indexOf(bubble) + step])?.scrollIntoView({ block: 'nearest' })
    else open(bubble, bubble, bubble.getBoundingClientRect().top)
  })
}

function focus(bubble: HTMLElement | undefined): HTMLElement | undefined {
  bubble?.setAttribute('tabindex', '-1')
  bubble?.focus({ preventScroll: true })
  return bubble
}
