/** What the call button and the status line say about the call, from its flags alone. */

import { t } from '@/i18n'
import { isOpenThread } from '@/net/active-brain'
import { userSpokeAt } from '@/net/resume'
import { setAttr, setText } from '@/ui/dom'
import type { HeadText } from '@/util/head-line'
import { backAt, callThread, pttRecording, running, starting } from '../call-state'
import { renderHead } from '../head-status'
import { deps } from './deps'
import { CALLPTT } from './pickup'
import { webCall } from './web-call'

/** What has arrived meanwhile must not take the words away at once. */
const BACK_AGAIN_MS = 8000

/** The status line's resting text: empty outside a call. */
export function callStatusText(): HeadText {
  if (running) return lastingStatus() || { key: CALLPTT.statusKey() ?? 'voicecall.incall' }
  if (starting) return { key: 'voicecall.starting' }
  const goesOn = isOpenThread(callThread) && userSpokeAt() <= backAt && !pttRecording
  return goesOn && Date.now() - backAt < BACK_AGAIN_MS ? { key: 'voicecall.backagain' } : ''
}

/** What the line still says when all else has faded: whoever has forgotten the mute key must not speak in vain. */
export function lastingStatus(): HeadText {
  return running && !CALLPTT.isPtt() && webCall?.isMuted() ? { key: 'voicecall.muted' } : ''
}

/** Somebody speaks, and the call hears it. */
export function userTalks(): boolean {
  return CALLPTT.holding() || (webCall?.hearsSpeech() ?? false)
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
  renderHead()
}
