/** What one call on the page holds. It exists from the tap on, so that a stop at any moment finds all there is to end. */

import { t } from '@/i18n'
import { uplinkBrain } from '@/net/active-brain'
import { createDetector, loadDetector } from '@/net/detector'
import { newClientMessageId } from '@/net/message-id'
import { wsSend } from '@/net/ws'
import { pushOrbAudio } from '@/ui/orb'
import { recOff, recOn } from '@/ui/rec-indicator'
import { SFX } from '@/ui/sfx'
import { waitForVad, withTimeout } from '@/util/async-wait'
import { startFailMessage } from '@/util/native-stop-reason'
import { asRecord, asText } from '@/util/read'
import { createTurnGroup, type TurnGroup } from '@/util/speech-onset'
import { sendGroupEnd } from '@/util/voice-group-end'
import { running, setCallThread, voiceStartGeneration } from '../call-state'
import { callVadStream } from '../call-vad-stream'
import { renderHead, setStatus, showPhase, showThreadStatus } from '../head-status'
import { complainOfMic, getMicStream, requireMicrophoneAccess } from '../mic'
import { aiIsSpeaking, interruptLiveSpeech } from '../playback'
import { beginContinuousVoice, closeContinuousGroup } from '../voice-uplink'
import { createDeafProbe } from './deafness'
import { deps, micEnv } from './deps'
import { CALLPTT } from './pickup'
import { stopIfBlocked } from './stop'

export interface WebCall {
  /** Resolves when the detector hears, or the call has been closed. */
  listen(): Promise<void>
  /** Somebody is in the middle of a sentence. */
  hearsSpeech(): boolean
  isMuted(): boolean
  setMic(on: boolean): void
  /** Hold-to-talk takes over. An upload left open would keep every later message waiting. */
  leaveContinuous(): void
  /** What was said so far is a message of its own: another thread was opened, or the call ends. */
  endSentence(): void
}

/** The first call asks for permission, and the person may have to read. */
const PERMISSION_MS = 120_000
const MIC_START_MS = 12_000

export let webCall: WebCall | undefined
let close: (() => void) | undefined

/** Call it inside the user's tap: only there does an iPhone let audio begin. */
export function openWebCall(generation: number): WebCall {
  const current = () => running && generation === voiceStartGeneration
  const group = createTurnGroup(() => newClientMessageId().replace('c_', 'g_'))
  const capture = captureInto(group, () => current() && !CALLPTT.isPtt())
  const probe = createDeafProbe()
  let closed = false
  let muted = false
  let noteGranted = () => {}
  const granted = new Promise<void>((resolve) => {
    noteGranted = resolve
  })
  const detector = createDetector({
    ...capture,
    async getStream() {
      const stream = await getMicStream()
      noteGranted()
      return stream
    },
    onFrameProcessed(probability, frame) {
      if (!current() || stopIfBlocked()) return
      if (CALLPTT.frame(frame)) return
      capture.onFrameProcessed(probability, frame)
      pushOrbAudio(frame)
      probe.frame(frame)
    },
    onSpeechStart() {
      capture.onSpeechStart()
      probe.cancel()
    },
    onMute(on) {
      muted = on
      renderHead()
    },
    onBroken: (_, error) => loseMic(error),
  })

  async function listen(): Promise<void> {
    requireMicrophoneAccess()
    await waitForVad(loadDetector)
    if (closed || stopIfBlocked()) return
    const started = detector.start()
    await withTimeout(Promise.race([granted, started]), PERMISSION_MS, t('vad.mic_start'))
    await withTimeout(started, MIC_START_MS, t('vad.mic_start'))
    if (!closed) probe.arm()
  }

  function setMic(on: boolean): void {
    if (on) detector.start().catch(micStaysOff)
    else detector.pause()
    if (CALLPTT.isPtt()) probe.cancel()
  }

  /** A hold then ends as "not ready". A call that is always on would only pretend to listen. */
  function micStaysOff(error: unknown): void {
    console.warn('[call]', error)
    if (current() && !CALLPTT.isPtt()) loseMic(error)
  }

  function leaveContinuous(): void {
    capture.cancel()
    closeContinuousGroup(group.reset())
    recOff()
  }

  function endSentence(): void {
    const speaking = capture.streaming()
    capture.divide()
    if (!speaking) return
    recOff()
    showThreadStatus()
  }

  close = () => {
    closed = true
    capture.cancel()
    sendGroupEnd(group.reset(), wsSend)
    probe.cancel()
    detector.destroy()
  }
  webCall = {
    listen,
    hearsSpeech: capture.streaming,
    isMuted: () => muted,
    setMic,
    leaveContinuous,
    endSentence,
  }
  return webCall
}

export function closeWebCall(): void {
  close?.()
  webCall = close = undefined
}

function loseMic(error: unknown): void {
  deps.onMicInterrupted()
  const name = asText(asRecord(error).name)
  if (name !== 'NotAllowedError') return
  const { key, vars, ms } = startFailMessage({ name, msg: '', env: micEnv(), nativeFail: null })
  complainOfMic(t(key, vars), ms)
}

function captureInto(group: TurnGroup, allowed: () => boolean) {
  return callVadStream({
    group,
    allowed,
    closeGroup: closeContinuousGroup,
    speaking: aiIsSpeaking,
    interrupt: interruptLiveSpeech,
    begin(groupId) {
      setCallThread(uplinkBrain())
      return beginContinuousVoice(groupId)
    },
    listening() {
      recOn()
      renderHead()
    },
    thinking() {
      recOff()
      showPhase('thinking')
      SFX.sendVoice()
    },
    failed() {
      setStatus({ key: 'voicecall.incall' }, 'listening')
    },
  })
}
