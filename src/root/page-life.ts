/** A phone freezes a hidden page and cuts its line. This is what happens as it goes and when it comes back. */

import { callUnderWay, nativeCallRunning, pttRecording } from '@/app/call-state'
import { _auditAfterHistory, _net, activeBrain, setAuditAfterHistory } from '@/app/thread'
import { connect, getReadyState, probeAlive } from '@/net/ws'
import { isAuthGateOpen } from '@/ui/auth-gate'
import { consentGateBusy } from '@/ui/consent-web'
import { initKeyboardFit } from '@/ui/keyboard-fit'
import { armPending } from '@/util/pending'
import { onAudioInterruption, stopPlayback } from './audio'
import { call, nativeCall, playback, work } from './blocks'
import { CALLKA, NVC } from './shell'
import { replyBooks, root } from './state'

const PROBE_MS = 5000
const AUDIT_WAIT_MS = 5000
const AUDIT_PATH = 'visible:resume'

export function wirePageLife(): void {
  document.addEventListener('visibilitychange', () => (document.hidden ? onHide() : onWake()))
  addEventListener('unhandledrejection', onAudioInterruption)
  if (visualViewport) initKeyboardFit(visualViewport)
  window.ewBusy = isBusy
}

function onHide(): void {
  if (!nativeCallRunning && !CALLKA.held()) stopPlayback('leave_chat')
  call.now?.onPageHidden()
  playback.now?.pauseSilencer()
}

/** No audio resumes here: coming back must not take the sound from a phone call or from music. */
function onWake(): void {
  call.now?.onPageVisible()
  if (NVC.owns()) void nativeCall.now?.drain()
  else if (root.active) {
    // A socket that slept may only look open.
    if (getReadyState() > WebSocket.OPEN) void connect()
    else probeAlive(PROBE_MS)
  }
  work.now?.expireStaleAsks()

  // Whatever landed during the sleep must be on screen: checked after the next history, or when none comes.
  setAuditAfterHistory(AUDIT_PATH)
  armPending('wake-audit', AUDIT_WAIT_MS, () => {
    if (!_auditAfterHistory) return
    setAuditAfterHistory('')
    _net.audit(AUDIT_PATH)
  })
}

/** An update must not interrupt somebody who is reading a gate, talking or listening. */
function isBusy(): boolean {
  const replying = activeBrain in replyBooks.replyingByBrain
  return (
    consentGateBusy() || isAuthGateOpen() || replying || callUnderWay() || pttRecording || !!playback.now?.playerBusy()
  )
}
