/** What stands under the user's own voice message while it has not reached the cloud. */

import { t } from '@/i18n'
import { announce } from '../bubble'
import { h } from '../dom'
import { sendWaitEl, unsentEl } from '../send-wait'

export type SendState = 'waiting' | 'ok' | 'sending' | 'failed'

export function createSendMarks(bubble: HTMLElement) {
  let state: SendState = 'ok'
  let retry: (() => unknown) | undefined
  let mark: HTMLElement | undefined

  function retryOnce(): void {
    const armed = retry
    retry = undefined
    armed?.()
  }

  function repaint(): void {
    mark?.remove()
    bubble.classList.toggle('vsendfail', state === 'failed')
    if (state === 'ok') return
    const words = t(state === 'sending' ? 'voice.resending' : 'voice.send_failed_retry')
    const key = { type: 'button', class: 'vsendfail-btn', disabled: state === 'sending', onclick: retryOnce }
    mark = bubble.appendChild(unsentEl(state === 'waiting' ? sendWaitEl() : h('button', key, words)))
  }

  return {
    repaint,
    setSendState(next: SendState, onRetry?: () => unknown): void {
      retry = onRetry
      if (next === state) return
      state = next
      repaint()
      if (state === 'failed') announce(t('voice.send_failed_retry'))
    },
  }
}
