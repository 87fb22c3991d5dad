/** What the user sees and hears around a held recording, in a call or outside one. */

import { t } from '@/i18n'
import { reportVoiceError } from '@/net/voice-report'
import { judgeSegment } from '@/util/held-segment'
import { hideToast, toast } from './notify'
import { recOff, recOn } from './rec-indicator'
import { SFX } from './sfx'

export function showHold(): void {
  recOn()
  SFX.press()
  toast(t('ptt.release_hint'), 0)
}

export function hideHold(): void {
  recOff()
  hideToast()
}

/** Whether the recording is to be sent. Either way the user hears it. */
export function acceptHeld(samples: Float32Array): boolean {
  const { refusal, report } = judgeSegment(samples)
  if (report) reportVoiceError(...report)
  if (refusal) refuseHeld(refusal)
  else SFX.sendVoice()
  return !refusal
}

export function refuseHeld(why: 'ptt.cancelled' | 'ptt.not_ready' | 'ptt.too_short'): void {
  SFX.cancel()
  toast(t(why))
}
