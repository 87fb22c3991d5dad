/** The words under a voice message: two lines, and all of them at a tap. Words still on their way take no room. */

import { t } from '@/i18n'
import { pinInNextFrame, placeScroll, rememberRawText } from '../bubble'
import { closestTo, h, idOf, setAttr } from '../dom'
import { renderMarkdown } from '../mdrender'
import { selectionIn } from '../selection'
import { keepWords } from './keep-words'

export interface Transcript {
  /** The final words. The empty text says that there are none. */
  setText(text: string | undefined): void
  /** More of words that are still arriving. */
  appendText(piece: string | undefined): void
  /** False when there is nothing to read. */
  openText(): boolean
  repaint(): void
}

/** What is about to be said, and was read before it is heard. */
interface Ahead {
  text: string
  /** Whether `said` is a part of it. */
  holds(said: string): boolean
}

/** By their bubble. */
const unfolders = new WeakMap<Element, (ahead: Ahead) => void>()

/** The voice message takes the place of words that somebody is reading, and shows them from the start. */
export function unfoldFor(bubble: Element | undefined, ahead: Ahead): void {
  if (bubble) unfolders.get(bubble)?.(ahead)
}

/** Enter and Space press what only has the role of a button. */
export function pressByKey(key: KeyboardEvent): void {
  if (key.target !== key.currentTarget || (key.key !== 'Enter' && key.key !== ' ')) return
  key.preventDefault()
  if (!key.repeat && key.target instanceof HTMLElement) key.target.click()
}

export function createTranscript(bubble: HTMLElement, bar: HTMLElement, isReply: boolean): Transcript {
  const el = h('div', { class: 'transcript', tabindex: 0, dir: 'auto', onclick: toggle, onkeydown: pressByKey })
  // No button: the links in it would be lost to a screen reader.
  setAttr(el, 'role', 'group')
  setAttr(el, 'aria-labelledby', idOf(el))
  let text = ''
  let complete = false
  let ahead: Ahead | undefined
  let drawn = ''

  function toggle(click: Event): void {
    // Letting go after a selection also counts as a click.
    if (!closestTo(click, 'a, button') && !selectionIn(el)) setOpen(!el.classList.contains('open'))
  }

  function setOpen(open: boolean): boolean {
    if (!text) return false
    placeScroll(
      () => el.classList.toggle('open', open),
      () => (open ? el : bubble).scrollIntoView({ block: 'nearest' }),
    )
    return true
  }

  function repaint(): void {
    const isAhead = ahead?.holds(text)
    const words = isAhead && ahead ? ahead.text : text
    rememberRawText(bubble, words)
    if (!words && !complete) return
    // Half a text is no Markdown yet, and the user's own words never are.
    const markdown = isReply && words !== '' && (complete || isAhead)
    const shown = words || t('voice.no_transcript')
    if (drawn === `${markdown} ${shown}`) return
    drawn = `${markdown} ${shown}`
    el.classList.toggle('none', !words)
    if (markdown && el.matches('.open:not(.md)')) keepWords(el, write)
    else write()
    if (!el.parentNode) bar.after(el)

    function write(): void {
      el.classList.remove('md')
      el.textContent = markdown ? '' : shown
      if (markdown) renderMarkdown(words, el)
    }
  }

  unfolders.set(bubble, (words) => {
    ahead = words
    el.classList.add('open')
    repaint()
  })

  return {
    repaint,
    openText: () => setOpen(true),
    setText(words = '') {
      text = words
      complete = true
      repaint()
    },
    appendText(piece) {
      if (!piece) return
      text += piece
      complete = false
      repaint()
      pinInNextFrame(false)
    },
  }
}
