/** The row of actions beside a message, and the sheet in which its text can be selected. */

import { t } from '@/i18n'
import { attempt } from '@/util/attempt'
import type { HistEntry } from '@/util/hist-entry'
import { logEl, rawTextOf } from '../bubble'
import { copyAsWords } from '../copy-selection'
import { holdDialog } from '../dialog'
import { h } from '../dom'
import { icon } from '../icon'
import { renderMarkdown } from '../mdrender'
import { copyWithToast, type MsgMenuContext, type MsgMenuItem, type OpenMenu } from '../msg-menu'
import { openSheet, type Sheet, sheetHead } from '../sheet'
import './row.css'

interface Press {
  bubble: HTMLElement
  pressed: Element
  /** The height of the finger. */
  y: number
  entry: HistEntry | undefined
}

const BUBBLE_GAP_PX = 8
const SIDE_MARGIN_PX = 8
const FINGER_GAP_PX = 24
const BAND_INSET_PX = 6
/** Scroll positions are whole pixels, heights are not. */
const ROUNDING_PX = 2
/** What the log's bottom padding has beyond this is room for the native input bar. */
const PAGE_MARGIN_PX = 14

/** Nothing opens for a message that has no actions. */
export function openRow(press: Press, items: MsgMenuItem[]): OpenMenu | undefined {
  const context = contextOf(press)
  const keys = items.filter((item) => attempt('msg-menu', () => item.when(context))).map(keyFor)
  if (keys.length === 0) return undefined

  const el = h('div', { class: 'msgmenu', role: 'menu', 'aria-label': t('msgmenu.aria'), onkeydown: walk }, ...keys)
  document.body.append(el)
  press.bubble.classList.add('mm-held')
  place(el, press)
  // Taking the focus from the composer would close a phone's keyboard, and the resize that follows, the menu.
  const release = document.activeElement instanceof HTMLTextAreaElement ? undefined : holdDialog(el, close, false)
  const bubbleTop = () => press.bubble.getBoundingClientRect().top
  const openedAt = bubbleTop()
  return { el, bubble: press.bubble, close, adrift: () => Math.abs(bubbleTop() - openedAt) > ROUNDING_PX }

  function close(): void {
    press.bubble.classList.remove('mm-held')
    el.remove()
    release?.()
  }

  function keyFor(item: MsgMenuItem, at: number): HTMLElement {
    function onclick(click: Event): void {
      click.stopPropagation()
      close()
      attempt('msg-menu', () => item.run(context))
    }
    const props = { class: 'mm-item', role: 'menuitem', 'data-mm': item.id, 'data-autofocus': at === 0, onclick }
    return h('button', props, icon(item.icon), h('span', null, t(item.label)))
  }

  function walk(event: KeyboardEvent): void {
    const forward = getComputedStyle(el).direction === 'rtl' ? -1 : 1
    const step = { ArrowRight: forward, ArrowLeft: -forward, ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (!step) return
    event.preventDefault()
    keys.at((keys.findIndex((key) => key.matches(':focus')) + step) % keys.length)?.focus()
  }
}

/** Bubbles cannot be selected in; here their text can. "Copy All" takes it as written, so that Markdown survives. */
export function openSelectSheet({ text, md }: MsgMenuContext): Sheet {
  const reading = { role: 'document', 'aria-label': t('msgmenu.select') }
  const block = h('div', { class: 'msgsel-text', dir: 'auto', tabindex: 0, ...reading })
  if (md) renderMarkdown(text, block)
  else block.textContent = text
  copyAsWords(block)
  const copyAll = () => void copyWithToast(text)
  const sheet = openSheet(
    { label: t('msgmenu.select'), class: 'msgsel', panelClass: 'msgsel-sheet' },
    sheetHead(t('msgmenu.select'), () => sheet.close()),
    block,
    h(
      'div',
      { class: 'cfmacts' },
      h('button', { class: 'cfmbtn cfmok msgsel-all', onclick: copyAll }, t('msgmenu.copy_all')),
    ),
  )
  return sheet
}

function contextOf({ bubble, pressed, entry }: Press): MsgMenuContext {
  const image = pressed.closest<HTMLImageElement>('img.media') ?? undefined
  const side = bubble.matches('.me') ? 'me' : 'cc'
  const written = rawTextOf(bubble) ?? bubble.querySelector('.transcript:not(.none), .cap')?.textContent ?? ''
  const md = !image && side === 'cc' && bubble.matches('.md, :has(.transcript.md)')
  return { bubble, image, side, entry, md, text: image ? '' : written }
}

/** Above the bubble, else below it, else beside the finger; always between the header and the input bar. */
function place(menu: HTMLElement, { bubble, y: finger }: Press): void {
  const { offsetWidth: width, offsetHeight: height } = menu
  const box = bubble.getBoundingClientRect()
  const log = logEl.getBoundingClientRect()
  const inputBar = Math.max(0, Number.parseFloat(getComputedStyle(logEl).paddingBottom) - PAGE_MARGIN_PX)
  const highest = log.top + BAND_INSET_PX
  const lowest = log.bottom - inputBar - BAND_INSET_PX - height

  const spots = [
    { top: box.top - BUBBLE_GAP_PX - height, above: true },
    { top: box.bottom + BUBBLE_GAP_PX, above: false },
    { top: finger - FINGER_GAP_PX - height, above: true },
  ]
  const belowFinger = { top: finger + FINGER_GAP_PX, above: false }
  const spot = spots.find(({ top, above }) => (above ? top >= highest : top <= lowest)) ?? belowFinger
  const left = clamp(box.left + (box.width - width) / 2, SIDE_MARGIN_PX, innerWidth - width - SIDE_MARGIN_PX)

  // A transformed body, as under the on-screen keyboard, is what fixed positions are measured from.
  const moved = getComputedStyle(document.body).transform !== 'none'
  const origin = moved ? document.body.getBoundingClientRect() : { left: 0, top: 0 }
  menu.style.left = `${Math.round(left - origin.left)}px`
  menu.style.top = `${Math.round(clamp(spot.top, highest, lowest) - origin.top)}px`
  menu.style.transformOrigin = spot.above ? 'center bottom' : 'center top'
}

/** When the bounds cross, the lower one holds. */
function clamp(value: number, min: number, max: number): number {
  return Math.max(min, Math.min(value, max))
}
