/** What is read while it is spoken is plain text, and is drawn as Markdown once it is whole. The words stay in place. */

import { eyeLevel, logEl, placeScroll, scrollState } from '../bubble'

export function keepWords(el: HTMLElement, redraw: () => void): void {
  const eye = eyeLevel()
  const box = el.getBoundingClientRect()
  const isRead = scrollState().up && box.top < eye && box.bottom > eye
  const letter = isRead ? firstLetterBelow(el, eye) : 0
  const before = topOfLetter(el, letter)
  redraw()
  const moved = topOfLetter(el, letter) - before
  if (isRead && moved)
    placeScroll(
      () => {},
      () => logEl.scrollBy(0, moved),
    )
}

function firstLetterBelow(el: HTMLElement, edge: number): number {
  let [from, to] = [0, el.textContent.length]
  while (from < to) {
    const middle = (from + to) >> 1
    if (topOfLetter(el, middle) < edge) from = middle + 1
    else to = middle
  }
  return from
}

/** Only letters count: the signs of Markdown go when it is drawn. Behind the last one, the end of the text. */
function topOfLetter(el: HTMLElement, letter: number): number {
  const texts = document.createTreeWalker(el, NodeFilter.SHOW_TEXT)
  const range = document.createRange()
  let left = letter
  while (texts.nextNode()) {
    const text = texts.currentNode
    if (text.parentElement?.closest('button')) continue
    for (const { index } of text.textContent?.matchAll(/\p{L}/gu) ?? []) {
      if (left-- > 0) continue
      range.setStart(text, index)
      range.setEnd(text, index + 1)
      return range.getBoundingClientRect().top
    }
  }
  return el.getBoundingClientRect().bottom
}
