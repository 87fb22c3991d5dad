/**
 * The phone shells' bridges, as the rest of the app knows them. Their code comes in late blocks that only a shell
 * fetches; in a browser every question here ends in its harmless answer.
 */

import { claimNativeTransport, getTransportOwner } from '@/net/ws'
import { mayFail } from '@/util/attempt'
import { hasShellPlugin, inNativeShell } from '@/util/native-shell'
import { sleep } from '@/util/wait'
import { nativeCall, nativeChat } from './blocks'

type CallBridge = NonNullable<typeof nativeCall.now>

const RETRY_MS = 1000

/** The native call. What must not be missed waits for the bridge. */
export const NVC = {
  bootstrap,
  owns: () => nativeCall.now?.owns() ?? getTransportOwner() === 'native',
  start: (stillWanted: () => boolean) => withCallBridge((bridge) => bridge.start(stillWanted), false),
  stop: (keepOffline: boolean) => withCallBridge((bridge) => bridge.stop(keepOffline), true),
  /** Also without a claim: the runtime outlives the page. */
  stopForIdentitySwitch: async () => !hasCallRuntime() || NVC.stop(true),
  reclaimIfIdle: async () => nativeCall.now?.reclaimIfIdle() ?? false,
  takeStartFailure: () => nativeCall.now?.takeStartFailure() ?? null,
  acceptsCredential: (token: string) => nativeCall.now?.acceptsCredential(token) ?? false,
  updateCredential: () => nativeCall.now?.updateCredential(),
  pickupCapability: () => nativeCall.now?.pickupCapability() ?? '',
  voiceRideCapability: () => nativeCall.now?.voiceRideCapability() ?? '',
  setPickup: async (order: Parameters<CallBridge['setPickup']>[0]) => nativeCall.now?.setPickup(order),
  stopSpeaking: () => nativeCall.now?.stopSpeaking(),
  stopPlayback: () => nativeCall.now?.stopPlayback(),
  replayMedia: async (urls: readonly string[]) => nativeCall.now?.replayMedia(urls) ?? false,
}

/** Android's keep-alive. A call has asked `NVC.start` first, so the block is here. */
export const CALLKA = {
  available: () => nativeCall.now?.keepAlive.available() ?? false,
  held: () => nativeCall.now?.keepAlive.held() ?? false,
  start: async (options: { lang: string }) => nativeCall.now?.keepAlive.start(options) ?? false,
  stop: async () => nativeCall.now?.keepAlive.stop(),
}

/** The native chat surface. */
export const NCI = {
  sync: () => nativeChat.now?.sync(),
  formFills: () => nativeChat.now?.formFills() ?? true,
}

function hasCallRuntime(): boolean {
  return hasShellPlugin('AudioSession')
}

/** True when the page must not connect. A call may have survived the reload, so no socket opens until that is known. */
async function bootstrap(): Promise<boolean> {
  if (!hasCallRuntime()) return false
  claimNativeTransport(() => false)
  while (!(await mayFail('block', nativeCall.load))) await sleep(RETRY_MS)
  return withCallBridge((bridge) => bridge.bootstrap(), false)
}

async function withCallBridge(step: (bridge: CallBridge) => Promise<boolean>, inBrowser: boolean): Promise<boolean> {
  return inNativeShell() ? step(nativeCall.now ?? (await nativeCall.load())) : inBrowser
}
