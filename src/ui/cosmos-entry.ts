/** The round keys of the home screen. Where each stands is the style sheet's business. */

import { type MessageKey, t } from '@/i18n'
import { h } from './dom'
import { icon } from './icon'
import type { IconName } from './icon-names'

type HomeKey = 'cosmos-agentset' | 'cosmos-msg' | 'cosmos-projects'

/** A second call finds the first one's key. */
export function mountHomeKey(id: HomeKey, sign: IconName, label: MessageKey, onOpen: () => void): HTMLElement {
  const mounted = document.getElementById(id)
  if (mounted) return mounted
  const key = h(
    'button',
    { type: 'button', id, class: 'cosmos-settings', 'data-i18n-aria': label, 'aria-label': t(label), onclick: onOpen },
    icon(sign),
  )
  document.getElementById('cosmos-settings')?.after(key)
  return key
}
