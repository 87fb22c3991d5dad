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

/** What to say once the recording is out; nothing when it is not to be sent. Either way the user hears it. */
export function acceptHeld(samples: Float32Array): 'ptt.sent' | 'ptt.silent' | undefined {
  const { refusal, report } = judgeSegment(samples)
  if (report) reportVoiceError(...report)
  if (refusal) return refuseHeld(refusal)
  SFX.sendVoice()
  return sentNotice(report?.[0])
}

/** Silence is sent, too; but nothing will come of it. */
export function sentNotice(verdict: unknown): 'ptt.sent' | 'ptt.silent' {
  return verdict === 'silent_recording' ? 'ptt.silent' : 'ptt.sent'
}

export function refuseHeld(why: 'ptt.cancelled' | 'ptt.not_ready' | 'ptt.too_short'): undefined {
  SFX.cancel()
  toast(t(why))
}
