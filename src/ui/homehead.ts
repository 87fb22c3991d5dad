/** The title band of the home screen. It decides nothing: under a back swipe it repeats the open chat's name and status. */

import { setText } from './dom'

export function initHomeHead(title: HTMLElement, state: HTMLElement, status: HTMLElement): void {
  const placeholder = title.textContent.trim()

  function syncHomeHead(): void {
    const { homeIdle, assistantName } = document.body.dataset
    const name = homeIdle ? placeholder : assistantName?.trim()
    if (name) setText(title, name)
    setText(state, homeIdle ? '' : status.textContent.trim())
    state.classList.toggle('on', state.hasChildNodes())
  }

  const observer = new MutationObserver(syncHomeHead)
  observer.observe(document.body, { attributeFilter: ['data-assistant-name', 'data-home-idle'] })
  observer.observe(status, { childList: true, characterData: true, subtree: true })
  syncHomeHead()
}
