/** The words under a voice message: two lines, and all of them at a tap. Words still on their way take no room. */

import { t } from '@/i18n'
import { pinInNextFrame, rememberRawText } from '../bubble'
import { closestTo, h, idOf, setAttr } from '../dom'
import { renderMarkdown } from '../mdrender'
import { selectionIn } from '../selection'

export interface Transcript {
  /** The final words. The empty text says that there are none. */
  setText(text: string | undefined): void
  /** More of words that are still arriving. */
  appendText(piece: string | undefined): void
  /** False when there is nothing to read. */
  openText(): boolean
  repaint(): void
}

/** Enter and Space press what only has the role of a button. */
export function pressByKey(key: KeyboardEvent): void {
  if (key.target !== key.currentTarget || (key.key !== 'Enter' && key.key !== ' ')) return
  key.preventDefault()
  // Elsewhere the space key is for talking.
  key.stopPropagation()
  if (!key.repeat && key.target instanceof HTMLElement) key.target.click()
}

export function createTranscript(bubble: HTMLElement, bar: HTMLElement, isReply: boolean): Transcript {
  const el = h('div', { class: 'transcript', tabindex: 0, dir: 'auto', onclick: toggle, onkeydown: pressByKey })
  // No button: the links in it would be lost to a screen reader.
  setAttr(el, 'role', 'group')
  setAttr(el, 'aria-labelledby', idOf(el))
  let text = ''
  let complete = false
  let drawn = ''

  function toggle(click: Event): void {
    // Letting go after a selection also counts as a click.
    if (!closestTo(click, 'a, button') && !selectionIn(el)) setOpen(!el.classList.contains('open'))
  }

  function setOpen(open: boolean): boolean {
    if (!text) return false
    if (el.classList.toggle('open', open)) el.scrollIntoView({ block: 'nearest' })
    return true
  }

  function repaint(): void {
    rememberRawText(bubble, text)
    if (!text && !complete) return
    // Half a text is no Markdown yet, and the user's own words never are.
    const markdown = isReply && complete && text !== ''
    const shown = text || t('voice.no_transcript')
    if (drawn === `${markdown} ${shown}`) return
    drawn = `${markdown} ${shown}`
    el.classList.toggle('none', !text)
    el.classList.remove('md')
    el.textContent = markdown ? '' : shown
    if (markdown) renderMarkdown(text, el)
    if (!el.parentNode) bar.after(el)
  }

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
