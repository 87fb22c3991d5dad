/**
 * One voice message outside a call, recorded while a key is held. The microphone is taken for each hold and let go
 * after it: while an iPhone records, voice messages play without sound.
 */

import { t } from '@/i18n'
import { uplinkBrain } from '@/net/active-brain'
import { reportVoiceError } from '@/net/voice-report'
import { ensureCtx, resumeIfNeeded } from '@/ui/audio-context'
import { acceptHeld, hideHold, refuseHeld, showHold } from '@/ui/hold-feedback'
import { toast } from '@/ui/notify'
import { markStagedRiding } from '@/ui/staged'
import { downTo16k, flatten } from '@/util/pcm'
import { asRecord, asText, messageOf } from '@/util/read'
import type { ThreadId } from '@/wire/types'
import { callUnderWay, pttRecording, setPttRecording } from '../call-state'
import { renderHead } from '../head-status'
import { complainOfMic, endMicComplaint, getMicStream, refreshMics, stopTracks } from '../mic'
import { NA } from '../platform'
import { pushVoiceInput } from '../voice-uplink'
import { deps, micEnv } from './deps'
import { interruptForHold } from './pickup'
import { stopIfBlocked } from './stop'

interface Hold {
  /** To whom it is said, whatever is opened meanwhile. */
  brain: ThreadId
  blocks: Float32Array[]
  /** Once the microphone is up. */
  tap?: { rateHz: number; close(): void }
}

const BLOCK_SAMPLES = 4096
const FAILURE_MS = 9000

let hold: Hold | undefined

export async function pttDown(): Promise<void> {
  // A call that starts would run on beside it, and take the key's way up for its own.
  if (pttRecording || callUnderWay()) return
  const mine: Hold = { brain: uplinkBrain(), blocks: [] }
  setHold(mine)
  try {
    await resumeIfNeeded()
    if (hold !== mine) return
    deps.ensureSession()
    const stream = await getMicStream()
    if (hold !== mine) return stopTracks(stream)
    mine.tap = openTap(stream, mine.blocks)
    endMicComplaint()
    interruptForHold()
    void refreshMics()
  } catch (error) {
    if (hold === mine) pttMicFailed(error)
  }
}

export async function pttUp(): Promise<void> {
  if (!hold) return
  const { brain, blocks, tap } = hold
  endPushToTalk()
  if (stopIfBlocked()) return
  if (!tap || blocks.length === 0) {
    refuseHeld('ptt.not_ready')
    return reportVoiceError('not_ready', { hasStream: Boolean(tap), buf: blocks.length })
  }
  const samples = downTo16k(flatten(blocks), tap.rateHz)
  const notice = acceptHeld(samples)
  if (notice && (await pushVoiceInput(samples, brain)) && !hold) toast(t(notice))
}

export function pttCancelRec(): void {
  if (!hold) return
  endPushToTalk()
  refuseHeld('ptt.cancelled')
}

/** Without a word. */
export function endPushToTalk(): void {
  hold?.tap?.close()
  if (hold) setHold(undefined)
}

function setHold(next: Hold | undefined): void {
  hold = next
  const on = next !== undefined
  setPttRecording(on)
  renderHead()
  deps.orb.classList.toggle('holding', on)
  markStagedRiding(on)
  if (on) showHold()
  else hideHold()
}

function openTap(stream: MediaStream, blocks: Float32Array[]): Hold['tap'] {
  try {
    const ctx = ensureCtx()
    if (!ctx) throw new Error('No audio')
    const source = ctx.createMediaStreamSource(stream)
    const tap = ctx.createScriptProcessor(BLOCK_SAMPLES, 1, 1)
    tap.onaudioprocess = ({ inputBuffer }) => blocks.push(inputBuffer.getChannelData(0).slice())
    // It puts out silence, but runs only while it leads somewhere.
    source.connect(tap).connect(ctx.destination)
    NA.recOn()
    return {
      rateHz: ctx.sampleRate,
      close() {
        stopTracks(stream)
        source.disconnect()
        tap.disconnect()
        // With a listener the engine would keep the node for good, and with it all that was recorded.
        tap.onaudioprocess = null
        NA.recOff()
      },
    }
  } catch (error) {
    stopTracks(stream)
    throw error
  }
}

function pttMicFailed(error: unknown): void {
  endPushToTalk()
  const name = asText(asRecord(error).name)
  const key = name === 'NotAllowedError' ? 'err.mic_denied' : 'err.mic_failed_ptt'
  complainOfMic(t(micEnv().macForm ? 'err.mic_mac_unsupported' : key, { msg: messageOf(error) }), FAILURE_MS)
  reportVoiceError('mic_acquire_fail', { name })
}
