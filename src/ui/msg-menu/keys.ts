/** The keyboard's way to a message: Tab into the log, arrows from message to message, Enter for its actions. */

import { isTextEntry } from '@/util/space-talk'
import { closestTo, isEnter } from '../dom'
import { openMsgMenu } from '../msg-menu'
import { MESSAGE } from './press'

export function watchMsgKeys(log: HTMLElement): void {
  const messages = () => [...log.querySelectorAll<HTMLElement>(MESSAGE)]

  const lastInSight = () => {
    const { bottom } = log.getBoundingClientRect()
    return messages().findLast((bubble) => bubble.getBoundingClientRect().top < bottom)
  }

  /** Also from a key that stands between the messages. */
  const neighbour = (from: Element, step: number) => {
    const side = step < 0 ? Node.DOCUMENT_POSITION_PRECEDING : Node.DOCUMENT_POSITION_FOLLOWING
    return messages()
      .filter((bubble) => from.compareDocumentPosition(bubble) & side)
      .at(Math.min(step, 0))
  }

  log.addEventListener('focus', ({ relatedTarget }) => {
    const leaving = relatedTarget instanceof Node && log.contains(relatedTarget)
    if (!leaving && log.matches(':focus-visible')) focus(lastInSight())
  })

  log.addEventListener('keydown', (event) => {
    const { target } = event
    if (event.defaultPrevented || isTextEntry(document.activeElement) || !(target instanceof Element)) return
    const bubble = closestTo(event, MESSAGE)
    const step = Number(event.key === 'ArrowDown') - Number(event.key === 'ArrowUp')
    if (step) {
      event.preventDefault()
      const next = target === log ? lastInSight() : neighbour(bubble ?? target, step)
      focus(next)?.scrollIntoView({ block: 'nearest' })
    } else if (bubble && bubble === target && isEnter(event)) {
      event.preventDefault()
      openMsgMenu(bubble, bubble, bubble.getBoundingClientRect().top)
    }
  })
}

function focus(bubble: HTMLElement | undefined): HTMLElement | undefined {
  bubble?.setAttribute('tabindex', '-1')
  // What Enter opens.
  bubble?.setAttribute('aria-describedby', 'msgactions')
  bubble?.focus({ preventScroll: true })
  return bubble
}
