/** The one way to take the microphone, and the choice of it. The choice belongs to the device, not to the person. */

import { t } from '@/i18n'
import { local } from '@/net/storage'
import { h } from '@/ui/dom'
import { setError, takeBackError, toast } from '@/ui/notify'
import { showWhen } from '@/ui/settings-page/in-place'
import { asRecord } from '@/util/read'
import { callUnderWay } from './call-state'

export interface MicDeps {
  micSel: HTMLSelectElement
  /** The shell's runtime has the audio, and routes it as it sees fit. */
  nativeOwns(): boolean
  /** Stops the call, or its start, and starts another; true when that one runs. */
  restartCall(): Promise<boolean>
}

const KEY = 'tamsel_mic'
const DEVICE_GONE: unknown[] = ['OverconstrainedError', 'NotFoundError']

let deps: MicDeps | undefined
/** Empty for the system's default. */
let micId = ''
let changing = false
let complaint = ''

export function initCallMic(given: MicDeps): void {
  deps = given
  micId = local.get(KEY) ?? ''
  given.micSel.addEventListener('change', () => void changeMicrophone(given))
  navigator.mediaDevices?.addEventListener?.('devicechange', () => void refreshMics())
}

/** Fails with the platform's error. A chosen device that is gone is forgotten, and the default taken instead. */
export async function getMicStream(): Promise<MediaStream> {
  if (deps?.nativeOwns()) throw new Error('Native voice owns the microphone')
  requireMicrophoneAccess()
  try {
    return await navigator.mediaDevices.getUserMedia({ audio: micConstraints() })
  } catch (error) {
    if (!micId || !DEVICE_GONE.includes(asRecord(error).name)) throw error
    choose('')
    local.remove(KEY)
    return getMicStream()
  }
}

/** Browsers hide the microphone from a page that is not served securely. */
export function requireMicrophoneAccess(): void {
  if (!navigator.mediaDevices) throw new Error('HTTPS required')
}

/** Says why nothing could be heard, until something can. */
export function complainOfMic(text: string, ms: number): void {
  complaint = text
  setError(text, ms)
}

/** "Not authorized" must not stand above a call that listens. */
export function endMicComplaint(): void {
  for (const text of [complaint, t('err.mic_interrupted')]) takeBackError(text)
}

export function stopTracks(stream: MediaStream): void {
  for (const track of stream.getTracks()) track.stop()
}

/** Only lists: it never asks for the microphone in order to learn the names. */
export async function refreshMics(): Promise<void> {
  const devices = await navigator.mediaDevices?.enumerateDevices().catch(() => undefined)
  if (!deps || !devices) return
  const { micSel, nativeOwns } = deps
  // Until access is granted they have no ids, and none can be chosen.
  const inputs = devices.filter(({ kind, deviceId }) => kind === 'audioinput' && deviceId)
  const options = inputs.map(({ deviceId, label }, at) => {
    return h('option', { value: deviceId }, label || t('mic.label', { n: at + 1 }))
  })
  micSel.replaceChildren(h('option', { value: '' }, t('mic.default')), ...options)

  const listed = inputs.some(({ deviceId }) => deviceId === micId)
  micSel.value = listed ? micId : ''
  if (!listed && inputs.length > 0) micId = ''
  micSel.disabled = changing || nativeOwns()
  const row = micSel.closest<HTMLElement>('.grp')
  if (row) showWhen(!nativeOwns() && inputs.length > 1, row)
}

async function changeMicrophone({ micSel, nativeOwns, restartCall }: MicDeps): Promise<void> {
  if (changing) return
  if (nativeOwns()) return refreshMics()
  const previous = micId
  changing = micSel.disabled = true
  micId = micSel.value
  const applied = !callUnderWay() || (await restartCall())
  changing = micSel.disabled = false
  if (!applied) return choose(previous)
  local.set(KEY, micId)
  toast(t('mic.switched', { name: micSel.selectedOptions[0]?.text ?? t('mic.default') }))
}

function choose(id: string): void {
  micId = id
  if (deps) deps.micSel.value = id
}

function micConstraints(): MediaTrackConstraints {
  const device = micId && { deviceId: { exact: micId } }
  return { channelCount: 1, echoCancellation: true, noiseSuppression: true, autoGainControl: true, ...device }
}
