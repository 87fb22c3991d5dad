/** The bar that offers an update. Its texts are the page's own; this only chooses among them. */

import css from './banner.css?inline'

export type BarState = 'ready' | 'applying' | 'failed'

export interface Banner {
  state(): BarState | ''
  /** False, and nothing changes, while the page has no words for it. */
  show(state: BarState): boolean
  hide(): void
}

export function createBanner(onTap: () => void): Banner {
  const bar = document.getElementById('otabar')
  const button = document.getElementById('otabtn')
  const messages = [...(bar?.querySelectorAll<HTMLElement>('[data-otastate]') ?? [])]
  const style = Object.assign(document.createElement('style'), { id: 'otabar-css', textContent: css })
  let shown: BarState | '' = ''
  // Only the key: the bar comes up where somebody may be about to tap.
  button?.addEventListener('click', onTap)

  return {
    state: () => shown,
    show(state) {
      const wanted = messages.find(({ dataset }) => dataset.otastate === state)
      if (!bar || !wanted?.textContent.trim() || !button?.textContent.trim()) return false
      if (state === shown) return true
      for (const message of messages) message.hidden = message !== wanted
      button.toggleAttribute('disabled', state === 'applying')
      if (!style.isConnected) place(bar)
      bar.hidden = false
      shown = state
      return true
    },
    hide() {
      bar?.toggleAttribute('hidden', true)
      shown = ''
    },
  }

  /** The footer grows with a long draft and with attachments. */
  function place(el: HTMLElement): void {
    document.head.append(style)
    const footer = document.querySelector('footer')
    if (footer) new ResizeObserver(() => el.style.setProperty('--footer-h', `${footer.offsetHeight}px`)).observe(footer)
  }
}
