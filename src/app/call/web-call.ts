/** What one call on the page holds. It exists from the tap on, so that a stop at any moment finds all there is to end. */

import { t } from '@/i18n'
import { createDetector, type Detector, loadDetector } from '@/net/detector'
import { newClientMessageId } from '@/net/message-id'
import { wsSend } from '@/net/ws'
import { pushOrbAudio, setOrbState } from '@/ui/orb'
import { recOff, recOn } from '@/ui/rec-indicator'
import { SFX } from '@/ui/sfx'
import { waitForVad, withTimeout } from '@/util/async-wait'
import { mayFail } from '@/util/attempt'
import { createTurnGroup, type TurnGroup } from '@/util/speech-onset'
import { sendGroupEnd } from '@/util/voice-group-end'
import { running, voiceStartGeneration } from '../call-state'
import { callVadStream } from '../call-vad-stream'
import { setStatus, showPhase, showsPhase } from '../head-status'
import { getMicStream, requireMicrophoneAccess, stopTracks } from '../mic'
import { aiIsSpeaking, interruptLiveSpeech } from '../playback'
import { beginContinuousVoice, closeContinuousGroup } from '../voice-uplink'
import { createDeafProbe } from './deafness'
import { deps } from './deps'
import { CALLPTT } from './pickup'
import { stopIfBlocked } from './stop'

export interface WebCall {
  /** Resolves when the detector hears, or the call has been closed. */
  listen(): Promise<void>
  setMic(on: boolean): void
  /** Hold-to-talk takes over. An upload left open would keep every later message waiting. */
  leaveContinuous(): void
}

const MIC_START_MS = 12_000

export let webCall: WebCall | undefined
let close: (() => void) | undefined

/** Call it inside the user's tap: only there does an iPhone let audio begin. */
export function openWebCall(generation: number): WebCall {
  const context = new AudioContext()
  const current = () => running && generation === voiceStartGeneration
  const group = createTurnGroup(() => newClientMessageId().replace('c_', 'g_'))
  const capture = captureInto(group, generation, () => current() && !CALLPTT.isPtt())
  const probe = createDeafProbe()
  let streams: MediaStream[] = []
  let detector: Detector | undefined
  let closed = false

  async function listen(): Promise<void> {
    requireMicrophoneAccess()
    await waitForVad(loadDetector)
    if (closed || stopIfBlocked()) return
    await withTimeout(startDetector(), MIC_START_MS, t('vad.mic_start'))
  }

  async function startDetector(): Promise<void> {
    detector = await createDetector({
      ...capture,
      context,
      getStream,
      onFrameProcessed(probability, frame) {
        if (!current() || stopIfBlocked()) return
        // The reply that was talked over ends a moment later, and would put orb and status line to rest.
        if ((capture.streaming() || CALLPTT.holding()) && !showsPhase('listening')) showListening()
        if (CALLPTT.frame(frame)) return
        capture.onFrameProcessed(probability, frame)
        pushOrbAudio(frame)
        probe.frame(frame)
      },
      onSpeechStart() {
        capture.onSpeechStart()
        probe.cancel()
      },
      onBroken: deps.onMicInterrupted,
    })
    if (closed) detector.destroy()
    else probe.arm()
  }

  /** The permission's question can be answered long after the call was given up. */
  async function getStream(): Promise<MediaStream> {
    const stream = await getMicStream()
    streams = [...streams.filter(({ active }) => active), stream]
    if (closed) stopTracks(stream)
    return stream
  }

  function setMic(on: boolean): void {
    if (on) detector?.start().catch(micStaysOff)
    else detector?.pause()
    if (CALLPTT.isPtt()) probe.cancel()
  }

  /** A hold then ends as "not ready". A call that is always on would only pretend to listen. */
  function micStaysOff(error: unknown): void {
    console.warn('[call]', error)
    if (current() && !CALLPTT.isPtt()) deps.onMicInterrupted()
  }

  function leaveContinuous(): void {
    capture.cancel()
    closeContinuousGroup(group.reset())
    recOff()
  }

  close = () => {
    closed = true
    capture.cancel()
    sendGroupEnd(group.reset(), wsSend)
    probe.cancel()
    streams.forEach(stopTracks)
    if (detector) detector.destroy()
    else if (context.state !== 'closed') void mayFail('call', () => context.close())
  }
  webCall = { listen, setMic, leaveContinuous }
  return webCall
}

export function closeWebCall(): void {
  close?.()
  webCall = close = undefined
}

function captureInto(group: TurnGroup, generation: number, allowed: () => boolean) {
  return callVadStream({
    group,
    allowed,
    closeGroup: closeContinuousGroup,
    speaking: aiIsSpeaking,
    interrupt: interruptLiveSpeech,
    begin: (groupId) => beginContinuousVoice(generation, groupId),
    listening: showListening,
    thinking() {
      recOff()
      showPhase('thinking')
      SFX.sendVoice()
    },
    failed() {
      setStatus({ key: 'voicecall.incall' })
      setOrbState('listening')
    },
  })
}

function showListening(): void {
  recOn()
  showPhase('listening')
}
