/** The menu behind the composer's plus key: files, skills, connectors. */

import { type MessageKey, t } from '@/i18n'
import { h } from '../dom'
import { menuIcon } from './rows'
import { closeSlashMenu, openSkillMenu } from './slash'

export interface PlusMenu {
  menu: HTMLElement
  close(): void
  toggle(): void
}

export function initPlusMenu({ plusBtn, attachBtn }: { plusBtn: HTMLElement; attachBtn: HTMLElement }): PlusMenu {
  const menu = h('div', { id: 'compose-plus-menu', class: 'composer-menu', role: 'menu', hidden: true, onkeydown })
  const actions: [action: string, label: MessageKey, run: () => void][] = [
    ['file', 'skills.file', () => attachBtn.click()],
    ['skill', 'skills.use', () => openSkillMenu('skills')],
    ['plugin', 'skills.plugins', () => openSkillMenu('plugins')],
  ]
  let entries: HTMLElement[] = []

  plusBtn.closest('footer')?.append(menu)
  plusBtn.setAttribute('aria-controls', menu.id)
  const closeUnlessInside = (press: Event) =>
    press.composedPath().some((el) => el === menu || el === plusBtn) || close()
  document.addEventListener('pointerdown', closeUnlessInside, true)
  return { menu, close, toggle: () => (menu.hidden ? open() : close()) }

  /** Built anew each time, in the language of the moment. */
  function open(): void {
    closeSlashMenu()
    entries = actions.map(([action, label, run]) => {
      function onclick(): void {
        backToKey()
        run()
      }
      return h(
        'button',
        { class: 'mdlrow', role: 'menuitem', 'data-action': action, onclick },
        menuIcon(action),
        t(label),
      )
    })
    menu.replaceChildren(...entries)
    menu.ariaLabel = t('skills.more')
    menu.hidden = false
    plusBtn.ariaExpanded = 'true'
    entries[0]?.focus()
  }

  function close(): void {
    menu.hidden = true
    plusBtn.ariaExpanded = 'false'
  }

  function backToKey(): void {
    close()
    plusBtn.focus()
  }

  function onkeydown(event: KeyboardEvent): void {
    const step = Number(event.key === 'ArrowDown') - Number(event.key === 'ArrowUp')
    if (step || event.key === 'Escape') event.preventDefault()
    if (event.key === 'Escape' || event.key === 'Tab') backToKey()
    if (step) entries.at((entries.findIndex((entry) => entry.matches(':focus')) + step) % entries.length)?.focus()
  }
}
