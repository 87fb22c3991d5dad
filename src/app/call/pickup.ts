/** Joins the pickup controller to the call that runs. */

import { uplinkBrain } from '@/net/active-brain'
import { wsSend } from '@/net/ws'
import { type CallPickup, createCallPickup } from '@/ui/call-ptt'
import { hasStaged, markStagedRiding } from '@/ui/staged'
import { FRAME } from '@/wire/frames'
import { nativeCallRunning, running, setCallThread } from '../call-state'
import { setStatus, showPhase, showThreadStatus } from '../head-status'
import { giveUserTheFloor, interruptsReply, stopPlayback } from '../playback'
import { trayStayedHint } from '../voice-ride'
import { keepVoiceInput, pushVoiceInput } from '../voice-uplink'
import { deps } from './deps'
import { stopIfBlocked } from './stop'
import { webCall } from './web-call'

export let CALLPTT: CallPickup

export function initPickup(): void {
  CALLPTT = createCallPickup({
    composeEl: deps.composeEl,
    alive: () => running || nativeCallRunning,
    setMic: (on) => webCall?.setMic(on),
    send: (samples, thread) => pushVoiceInput(samples, thread, true),
    keep: keepVoiceInput,
    blocked: stopIfBlocked,
    interrupt: interruptForHold,
    setStatus,
    showThreadStatus,
    showPhase,
    riding: markStagedRiding,
    onShellSent() {
      if (!deps.NVC.voiceRideCapability() && hasStaged()) trayStayedHint()
    },
    onPickup(mode) {
      if (mode === 'ptt') webCall?.leaveContinuous()
    },
    nativePickup: (order) => deps.NVC.setPickup(order),
    syncNative: () => deps.NCI.sync(),
  })
}

/** Pressing a key to talk silences the assistant. */
export function interruptForHold(): void {
  const audible = interruptsReply()
  if (audible) wsSend({ type: FRAME.BARGE_IN, why: 'speech', brain: uplinkBrain() })
  stopPlayback('ptt_press', audible)
  giveUserTheFloor()
  setCallThread(uplinkBrain())
}
