/** The voice call, hold-to-talk and the choice of microphone. */

import { CALLPTT, initCall, restartCall, updateOrb } from '@/app/call'
import { initCallMic, refreshMics } from '@/app/mic'
import { onLangChange } from '@/app/on-lang'
import { flushNativeTerminalDiagnostics } from '@/net/native-terminal-diagnostics'
import { byId } from '@/ui/dom'
import { initRecIndicator } from '@/ui/rec-indicator'
import { onMicInterrupted } from '../audio'
import { ensureSession } from '../connection'
import { footer } from '../footer'
import { CALLKA, NCI, NVC } from '../shell'

export {
  callStatusText,
  followThread,
  hangUp,
  lastingStatus,
  onPageHidden,
  onPageVisible,
  releaseMic,
  stopVoice,
  toggleCall,
  userTalks,
} from '@/app/call'
export { flushNativeTerminalDiagnostics, refreshMics }

export function wire(): void {
  const { composeEl, ta, callBtn, callLabel, wave } = footer
  const micSel = byId('mic', HTMLSelectElement)
  initRecIndicator(wave, callBtn)
  initCall({ composeEl, ta, orb: callBtn, orbLabel: callLabel, ensureSession, onMicInterrupted, NVC, NCI, CALLKA })
  initCallMic({ micSel, nativeOwns: () => NVC.owns(), restartCall })
  updateOrb()
  onLangChange(() => {
    updateOrb()
    CALLPTT.relabel()
    if (micSel.length > 0) void refreshMics()
  })
  void flushNativeTerminalDiagnostics()
}
