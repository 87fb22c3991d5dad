/** The round key that leads back to the newest message: for a reader who is far up, or below whom something landed. */

import { t } from '@/i18n'
import { backToBottom, onScrollState, scrollState } from './bubble'
import { h, setAttr, setText } from './dom'
import { inNextFrame } from './frame'
import { icon } from './icon'
import './jump-bottom.css'

const COUNT_MAX = 99

export function initJumpBottom(log: HTMLElement): void {
  const badge = h('span', { class: 'jb-n', hidden: true })
  const key = h('button', { type: 'button', id: 'jumpbtm', class: 'jumpbtm', onclick }, icon('arrow-down'), badge)
  const drawSoon = () => inNextFrame(measure)

  log.after(key)
  onScrollState(drawSoon)
  // The glide to the bottom passes without a report: the reader already counts as being there.
  log.addEventListener('scroll', () => key.matches('.show') && drawSoon(), { passive: true })
  new MutationObserver(drawSoon).observe(document.documentElement, { attributeFilter: ['lang'] })
  draw(false)
  drawSoon()

  function onclick(): void {
    backToBottom()
    draw(isFar())
  }

  function measure(): () => void {
    const { up, fresh } = scrollState()
    const visible = fresh > 0 || ((up || key.matches('.show')) && isFar())
    return () => draw(visible)
  }

  function isFar(): boolean {
    return log.clientHeight > 0 && log.scrollHeight - log.scrollTop > 2 * log.clientHeight
  }

  function focusNewest(): void {
    const newest = [...log.querySelectorAll<HTMLElement>('.bubble')].at(-1)
    newest?.setAttribute('tabindex', '-1')
    newest?.focus({ preventScroll: true })
  }

  function draw(visible: boolean): void {
    const { fresh } = scrollState()
    const takesFocusAlong = !visible && key.matches(':focus')
    const n = fresh > COUNT_MAX ? `${COUNT_MAX}+` : String(fresh)
    key.classList.toggle('show', visible)
    setAttr(key, 'inert', visible ? null : '')
    setAttr(key, 'aria-label', fresh > 0 ? t('jump.bottom_new', { n }) : t('jump.bottom'))
    setAttr(badge, 'hidden', fresh > 0 ? null : '')
    setText(badge, n)
    if (takesFocusAlong) focusNewest()
  }
}
