/** Inside a shell, a finger that rests on the viewer raises "Save to Photos". */

import { t } from '@/i18n'
import { canSaveToAlbum, saveToAlbum } from './cosmos-save'
import { closestTo, h } from './dom'

const LONGPRESS_MS = 500

export function initViewerSave(layer: HTMLElement, img: HTMLImageElement): void {
  const key = h(
    'button',
    { class: 'cfmbtn cosmos-saveaction-btn', onclick: () => void save() },
    t('cosmos.save.action'),
  )
  const bar = h('div', { class: 'cosmos-saveaction' }, key)
  let timer = 0
  let saving = false
  // The engine's own menu is the way to save where there is no shell; here it would be a second one.
  layer.style.setProperty('-webkit-touch-callout', 'none')

  layer.addEventListener('pointerdown', (press) => {
    if (press.button !== 0 || closestTo(press, '.cosmos-saveaction')) return
    bar.classList.remove('show')
    clearTimeout(timer)
    timer = window.setTimeout(() => void offer(), LONGPRESS_MS)
  })
  // None of these hides the bar: it must outlast the lift of the finger that raised it.
  for (const type of ['pointermove', 'pointerup', 'pointercancel', 'pointerleave']) {
    layer.addEventListener(type, () => clearTimeout(timer))
  }

  async function offer(): Promise<void> {
    if (!(await canSaveToAlbum()) || !img.src) return
    layer.append(bar)
    bar.classList.add('show')
  }

  async function save(): Promise<void> {
    if (saving) return
    saving = true
    await saveToAlbum(img)
    saving = false
    bar.classList.remove('show')
  }
}
