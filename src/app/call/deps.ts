/** What the call is given, and what it asks of the device. */

import type { PickupDeps } from '@/ui/call-ptt'
import { inNativeShell } from '@/util/native-shell'
import { iosMajorVersion, isIOSAppOnMacForm, type MicEnv, type NativeStartFailure } from '@/util/native-stop-reason'

export interface CallDeps {
  /** The call button and its label. */
  orb: HTMLElement
  orbLabel: HTMLElement
  composeEl: HTMLElement
  ta: HTMLTextAreaElement
  ensureSession(): void
  /** The audio device was taken away: everything stops, and the user is told. */
  onMicInterrupted(): void
  NVC: NativeCall
  NCI: { sync(): void }
  CALLKA: KeepAlive
}

/** The bridge to the iPhone shell's call runtime. */
interface NativeCall {
  /** It has the line and the audio, or is about to take or return them. */
  owns(): boolean
  /** False where there is no runtime to use. */
  start(stillWanted: () => boolean): Promise<boolean>
  /** True once the runtime has confirmed it. */
  stop(keepOffline: boolean): Promise<boolean>
  takeStartFailure(): NativeStartFailure | null
  pickupCapability(): string
  voiceRideCapability(): string
  setPickup: PickupDeps['nativePickup']
}

/** The Android shell's service that keeps a web call alive in the background. */
interface KeepAlive {
  available(): boolean
  held(): boolean
  start(options: { lang: string }): Promise<boolean>
  stop(): Promise<unknown>
}

export let deps: CallDeps

export function setCallDeps(given: CallDeps): void {
  deps = given
}

export function micEnv(): MicEnv {
  const { userAgent: ua, platform, maxTouchPoints } = navigator
  const macForm = isIOSAppOnMacForm({ ua, platform, maxTouchPoints, nativeShell: inNativeShell() })
  return { macForm, iosMajor: iosMajorVersion(ua) }
}
