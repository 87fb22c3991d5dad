/** The two sources of usage. The second unfolds the form of the own key. */

import './group.css'
import { h, setAttr, setText } from '@/ui/dom'
import { label } from '@/ui/settings-page/rows'
import { storedChoice, useIncludedQuota } from './connection'
import { createForm } from './form'

export function createGroup() {
  const form = createForm()
  const included = option('brainfree', label('brain.free'), () => void chooseIncluded())
  const own = option('brainbyo', label('brain.byo'), () => unfold(!form.isOpen()))
  const el = h('div', { id: 'brainpickgrp', class: 'setpg-card' }, included.el, own.el, form.el)
  draw()
  return { el, draw, erase: form.erase }

  async function chooseIncluded(): Promise<void> {
    if (await useIncludedQuota()) unfold(false)
  }

  function unfold(open: boolean): void {
    form.show(open)
    draw()
  }

  function draw(): void {
    const ownChosen = form.isOpen() || storedChoice() !== undefined
    included.mark(!ownChosen)
    own.mark(ownChosen)
    setAttr(own.el, 'aria-expanded', String(form.isOpen()))
    form.draw()
  }
}

function option(id: string, title: HTMLElement, onclick: () => void) {
  const sign = h('span', { class: 'byomark', 'aria-hidden': 'true' })
  const el = h('button', { type: 'button', id, class: 'setpg-row', onclick }, sign, title)
  return {
    el,
    mark(chosen: boolean): void {
      setText(sign, chosen ? '●' : '◯')
      setAttr(el, 'aria-pressed', String(chosen))
      el.classList.toggle('on', chosen)
    },
  }
}
