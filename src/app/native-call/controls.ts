/** What the page wants of a running native call. Nothing here reports a success that it did not get. */

import { getCurLang, t } from '@/i18n'
import { uplinkBrain } from '@/net/active-brain'
import { backendToken, wsUrl } from '@/net/backend'
import { reportVoiceError } from '@/net/voice-report'
import { setError } from '@/ui/notify'
import { mayFail } from '@/util/attempt'
import { askShell } from '@/util/native-shell'
import { asRecord, asText, isRecord } from '@/util/read'
import { tokenIdentity } from '@/util/token-identity'
import { FRAME } from '@/wire/frames'
import type { UpFrame } from '@/wire/types'
import { call, stop } from './ownership'
import { ask, isAccepted, PLUGIN } from './runtime'

const REFUSED_MS = 6000
const REPLAY_MAX = 8

/** The transport's way out during the call. It sets its own time limit. */
export async function sendControl(frame: UpFrame): Promise<boolean> {
  const carrying = call
  // Until an adoption knows whose call this is, it may be the previous person's.
  if (!carrying?.uid) return false
  if (frame.type === FRAME.SET_BRAIN || frame.type === FRAME.SET_ASSISTANT) {
    const { brain, assistant } = asRecord(frame)
    const thread = (asText(brain) || asText(assistant) || 'master').replace(/^master$/, 'assistant')
    if (thread !== carrying.brain) Object.assign(carrying, { brain: thread, ready: false })
  } else if (!carrying.ready && frame.type !== FRAME.SET_LANG) return false

  if (isAccepted(await mayFail('native-call', () => askShell(PLUGIN, 'sendControl', { frame })))) return true
  carrying.ready = false
  reportVoiceError('native_control_rejected', { frame: frame.type })
  setError(t('err.not_connected_send'), REFUSED_MS)
  return false
}

export async function setPickup(order: { mode: string; holding: boolean; cancel: boolean }): Promise<unknown> {
  const answer = call?.receipts.pickup ? await ask('setPickup', order) : undefined
  return answer?.ok && isRecord(answer.value) ? answer.value : { ok: false }
}

export function acceptsCredential(token: string): boolean {
  return Boolean(call?.uid) && tokenIdentity(token) === call?.uid
}

/** Another person's token never reaches the runtime. */
export function updateCredential(): void {
  const url = wsUrl()
  if (!call || !url) return
  if (!acceptsCredential(backendToken()) || !url.startsWith('wss:')) void stop(false)
  else void mayFail('native-call', () => updateCall({ url }).catch(() => askShell(PLUGIN, 'authRefreshFailed')))
}

export function updateContext(): void {
  void mayFail('native-call', updateCall)
}

/** The runtime mixes the files into the call, which goes on. */
export async function replayMedia(urls: readonly string[]): Promise<boolean> {
  const lines = urls.filter((url) => /^[^\r\n]+$/.test(url)).slice(0, REPLAY_MAX)
  if (!call?.receipts.replay || lines.length === 0) return false
  const answer = await ask('replayMedia', { urls: lines.join('\n') })
  return answer.ok && asRecord(answer.value).ok === true
}

export function stopPlayback(): void {
  if (call) void ask('stopPlayback')
}

/** Only silences: the reply stays whole. It works after the hang-up too. */
export function stopSpeaking(): void {
  void ask('stopPlayback', { reason: 'speak-stop' })
}

function updateCall(more?: { url: string }): Promise<unknown> {
  return askShell(PLUGIN, 'updateCall', { ...more, brain: uplinkBrain(), lang: getCurLang() })
}
