/** What the call button and the status line say about the call, from its flags alone. */

import { t } from '@/i18n'
import { setAttr, setText } from '@/ui/dom'
import { running, starting } from '../call-state'
import { type HeadText, replaceStatus } from '../head-status'
import { deps } from './deps'
import { CALLPTT } from './pickup'

const PHASE_KEYS = ['voicecall.incall', 'voicecall.starting', 'voicecall.ptt_idle'] as const

/** The status line's resting text: empty outside a call. */
export function callStatusText(): HeadText {
  if (running) return { key: CALLPTT.statusKey() ?? 'voicecall.incall' }
  return starting ? { key: 'voicecall.starting' } : ''
}

/** The call button, which the call knows as `orb`. The orb itself is in `ui/orb`. */
export function updateOrb(): void {
  const { orb, orbLabel, NCI } = deps
  const key = running ? 'talk.end' : starting ? 'talk.starting' : 'talk.start'
  setAttr(orbLabel, 'data-i18n', key)
  setText(orbLabel, t(key))
  setAttr(orb, 'data-label', t(key))
  setAttr(orb, 'aria-label', t(key))
  orb.classList.toggle('live', running)
  document.body.toggleAttribute('data-call', running)
  orb.classList.toggle('starting', starting && !running)
  NCI.sync()
  // The words of a phase that is over must not stay; whatever else stands there is somebody else's.
  replaceStatus(PHASE_KEYS, callStatusText())
}
