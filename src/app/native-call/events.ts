/** What the runtime reports. Only frames and states belong to one call; the rest still counts after the hang-up. */

import { createNativeVoiceRide } from '@/ui/native-voice-ride'
import { pushOrbLevel } from '@/ui/orb'
import { hasStaged } from '@/ui/staged'
import { attempt } from '@/util/attempt'
import { askShell, shellPlugin } from '@/util/native-shell'
import { type Settled, settleWithin } from '@/util/native-start-clock'
import { asNumber, asRecord } from '@/util/read'
import { hasAiConsent } from '../account'
import { CSW, stopVoice } from '../call'
import { nativeCallRunning } from '../call-state'
import { noteShellVoice, SPK } from '../playback'
import { beginVoiceRide, trayStayedHint } from '../voice-ride'
import { call, endWith, pending } from './ownership'
import { type NativeCallSnapshot, PLUGIN, readSnapshot } from './runtime'
import { applyStateEvent } from './status'

declare global {
  interface Window {
    /** The latest changes of the audio route, for the developer's console. */
    __voiceRoutes?: unknown[]
  }
}

const LISTEN_MS = 3000
const ROUTES_MAX = 80

let ride: ReturnType<typeof createNativeVoiceRide>
let subscribed: Promise<unknown> | undefined

export function initEvents(tray: HTMLElement): void {
  ride = createNativeVoiceRide({
    plugin: () => shellPlugin(PLUGIN),
    owns: () => Boolean(call?.uid),
    generation: () => call?.generation ?? 0,
    tray,
    begin: beginVoiceRide,
    staged: hasStaged,
  })
}

/** Subscribes once in the page's life. */
export function listen(): Promise<Settled> {
  const handlers: Record<string, (event: Record<string, unknown>) => unknown> = {
    frame: (frame) => call?.frames.take(frame),
    state: (event) => onState(readSnapshot(event)),
    level: ({ level }) => onLevel(asNumber(level) ?? 0),
    speech: ({ active }) => onSpeech(active === true),
    route: onRoute,
    voiceRideRequest: ride.onRequest,
    voiceRideConsumed: ride.onConsumed,
  }
  subscribed ??= Promise.all(
    Object.entries(handlers).map(([name, handle]) =>
      askShell(PLUGIN, 'addListener', name, (event: unknown) => attempt('native-call', () => handle(asRecord(event)))),
    ),
  )
  return settleWithin(subscribed, LISTEN_MS)
}

function onState(snapshot: NativeCallSnapshot): void {
  const { uid, generation, state } = snapshot
  // A late word of an older call, or of another account's, changes nothing.
  if (!call?.uid || uid !== call.uid) return
  if (call.generation === 0 && generation > call.floor) call.generation = generation
  if (call.generation === 0 || generation !== call.generation) return

  call.onState?.()
  applyStateEvent(call, snapshot)
  if (state === 'listening') void ride.syncCount()
  if (state === 'thinking' && !call.receipts.voiceRide && hasStaged()) trayStayedHint()
  if (state === 'stopped') endWith(snapshot, nativeCallRunning)
}

function onLevel(level: number): void {
  // Whoever has withdrawn consent is heard no longer, also when the runtime did not take the first order to stop.
  if (!hasAiConsent() && !pending.stop) void stopVoice()
  pushOrbLevel(level)
  CSW.level(level, Date.now())
}

function onSpeech(active: boolean): void {
  noteShellVoice(active)
  SPK.sync()
}

function onRoute(route: unknown): void {
  window.__voiceRoutes = [...(window.__voiceRoutes ?? []), route].slice(-ROUTES_MAX)
}
