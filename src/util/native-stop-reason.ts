/** What to tell the user when a call does not start, or the shell ends it. A native error's own words are never shown. */

export interface MicEnv {
  /** The iPhone app runs on a Mac, where it can never have a microphone. */
  macForm: boolean
  /** 0 when it cannot be read. */
  iosMajor: number
}

export interface NativeStartFailure {
  step: string
  detail: string
  reason: string
}

interface StartFailure {
  nativeFail: NativeStartFailure | null
  name: string
  msg: string
  env: MicEnv
}

interface Platform {
  ua: string
  platform: string
  maxTouchPoints: number
  nativeShell: boolean
}

const SHOWN_MS = 9000
/** For texts that describe a way through the settings. */
const SHOWN_LONG_MS = 10_000

const MIC_REFUSED = 'microphone-permission-denied'
const AUDIO_FAILED = ['audio-start-failed', 'audio-session-unavailable', 'invalid-input-format', 'activation-blocked']
const LINE_FAILED = /^network|^session-reset-retry-exhausted$|^invalid-refresh-url$/

/** Nothing for a hang-up, for a lost login, which speaks for itself, and for a reason that is not known here. */
export function nativeStopReasonKey(reason: string, env: MicEnv) {
  if (reason === MIC_REFUSED) return nativeRefusalKey(env)
  if (AUDIO_FAILED.includes(reason)) return 'err.mic_busy'
  return LINE_FAILED.test(reason) ? 'err.not_connected_send' : undefined
}

export function startFailMessage({ nativeFail, name, msg, env }: StartFailure) {
  const say = <const Key>(key: Key, ms = SHOWN_MS) => ({ key, vars: { msg }, ms })
  const nativeKey = nativeFail && nativeStopReasonKey(nativeFail.reason, env)
  if (nativeKey) {
    const restricted = nativeKey.startsWith('err.mic_denied_native') && nativeFail.detail.endsWith('_restricted')
    return say(restricted ? 'err.mic_restricted' : nativeKey, SHOWN_LONG_MS)
  }
  if (name === 'TimeoutError' || /timed out|超时/i.test(msg) || nativeFail?.step.endsWith('_timeout')) {
    return say('err.start_slow')
  }
  if (/NotAllowed|Permission|denied|拒绝/i.test(name + msg)) {
    return say(nativeFail || env.macForm ? nativeRefusalKey(env) : 'err.mic_denied', SHOWN_LONG_MS)
  }
  if (/NotFound|Devices|设备/i.test(name + msg)) return say('err.mic_notfound')
  return say(nativeFail ? 'err.call_start_failed' : 'err.mic_failed')
}

export function iosMajorVersion(ua: string): number {
  return Number(/\bOS (\d{1,3})[_.]\d+(?:[_.]\d+)? like Mac OS X/.exec(ua)?.[1] ?? 0)
}

/** An iPad in desktop mode also calls itself a Mac, but it has touch points. */
export function isIOSAppOnMacForm({ ua, platform, maxTouchPoints, nativeShell }: Platform): boolean {
  if (!nativeShell || maxTouchPoints > 0 || /iPhone|iPod/i.test(ua + platform)) return false
  return /\bMac/i.test(platform) || /Macintosh|Mac OS X/i.test(ua)
}

/** Before iOS 18 the settings have no step "Apps". */
function nativeRefusalKey({ macForm, iosMajor }: MicEnv) {
  if (macForm) return 'err.mic_mac_unsupported'
  return iosMajor >= 1 && iosMajor <= 17 ? 'err.mic_denied_native_ios17' : 'err.mic_denied_native'
}
