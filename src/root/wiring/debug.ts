/** Handles for inspecting the page and driving it from the console, on a device whose `ew_debug` is "1". */

import { setNativeCallRunning } from '@/app/call-state'
import {
  _net,
  activeBrain,
  currentThreadEntries,
  HS,
  hist,
  persister,
  renderThread,
  setActiveBrain,
  switchToBrain,
} from '@/app/thread'
import { getTransportOwner } from '@/net/ws'
import { _histToolsProbe } from '@/ui/hist-tools/probe'
import type { VoiceBubble } from '@/ui/voice-bubble'
import { playback, uplink } from '../blocks'

const ONE_SECOND = 16_000

export function wire(): void {
  const __ewChain = {
    get ccBubbles() {
      return playback.now?.ccBubbles() ?? []
    },
    playUnreadChain: (from: VoiceBubble) => playback.now?.playUnreadChain(from),
    /** The cloud's word for what is open, which no screen follows. */
    switchBrain: renderThread,
    switchLocal: switchToBrain,
    curBrain: () => activeBrain,
    pushVoice,
    pendingVoiceSize: () => uplink.now?.pendingUserVoice.size ?? 0,
    voiceRetrySize: () => uplink.now?.voiceRetrySize() ?? 0,
    forceBrain: setActiveBrain,
    setNativeCall: setNativeCallRunning,
    transportOwner: getTransportOwner,
  }
  const __ewHist = { sync: HS, view: currentThreadEntries, hist: () => hist, probe: _histToolsProbe }
  Object.assign(window, { __ewChain, __ewHist, __ewPersist: persister, __screenNet: _net })
}

async function pushVoice(samples: number[] = Array(ONE_SECOND).fill(0.2)): Promise<string> {
  return (await uplink.load()).pushVoiceInput(Float32Array.from(samples))
}
