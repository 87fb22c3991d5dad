/** The blocks that come after the first screen, each with the frames that wait for it. */

import { local } from '@/net/storage'
import { hasShellPlugin, inNativeShell, shellPlatform } from '@/util/native-shell'
import { FRAME } from '@/wire/frames'
import { lateBlock } from './late'

export const playback = lateBlock(() => import('./wiring/playback'), {
  frames: [
    FRAME.VOICE,
    FRAME.VOICE_CHUNK,
    FRAME.VOICE_PCM_BEGIN,
    FRAME.VOICE_PCM,
    FRAME.VOICE_PCM_END,
    FRAME.VOICE_END,
    FRAME.RESUME,
  ],
})

export const work = lateBlock(() => import('./wiring/work'), {
  frames: [
    FRAME.AGENT_TOOL_EVENT,
    FRAME.NARRATION_DELTA,
    FRAME.DIFF_RESULT,
    FRAME.AGENT_HELPER,
    FRAME.AGENT_HELPERS_SYNC,
    FRAME.HELPER_STOP_RESULT,
    FRAME.ULTRA_ASK_HUMAN,
    FRAME.ASK_DROP,
    FRAME.ASK_SYNC,
    FRAME.DISPATCH_LIVE,
    FRAME.DISPATCH_LIVE_SYNC,
    FRAME.STOP_ALL_CONFIRM,
    FRAME.STOP_ALL_RESULT,
    FRAME.NOTIFY,
    FRAME.FEED_INIT,
    FRAME.AGENT_MESSAGE,
    FRAME.AGENT_ACK,
  ],
})

export const voiceSettings = lateBlock(() => import('./wiring/voice-settings'))

export const attach = lateBlock(() => import('./wiring/attach'))

export const viewers = lateBlock(() => import('./wiring/viewers'))

export const uplink = lateBlock(() => import('./wiring/uplink'), {
  frames: [FRAME.STT, FRAME.NOINPUT],
  needs: [playback, attach],
})

export const steer = lateBlock(() => import('./wiring/steer'), {
  frames: [
    FRAME.MODE,
    FRAME.MODELS,
    FRAME.SET_MODEL_RESULT,
    FRAME.CONNECTOR_UPDATE_STATUS,
    FRAME.SET_COMPUTER_AGENT_RESULT,
    FRAME.AGENT_REJECTED,
  ],
})

export const ownKey = lateBlock(() => import('./wiring/own-key'))

export const members = lateBlock(() => import('./wiring/members'), {
  frames: [FRAME.BRAIN_ADDED, FRAME.BRAIN_UPDATED, FRAME.BRAIN_REMOVED, FRAME.BRAIN_CONFIG, FRAME.AGENTS_DISCOVERED],
})

export const me = lateBlock(() => import('./wiring/me'))

export const call = lateBlock(() => import('./wiring/call'), { needs: [uplink, voiceSettings] })

export const nativeCall = lateBlock(() => import('./wiring/native-call'), { needs: [call], when: inNativeShell })

export const nativeChat = lateBlock(() => import('./wiring/native-chat'), {
  needs: [call],
  when: () => hasShellPlugin('NativeChatInteraction'),
})

export const nativeUpdate = lateBlock(() => import('./wiring/native-update'), { when: inNativeShell })

/** Android's tokens are another push service's, which the cloud cannot use. */
export const nativePush = lateBlock(() => import('./wiring/native-push'), { when: () => shellPlatform() === 'ios' })

export const debug = lateBlock(() => import('./wiring/debug'), { when: () => local.get('ew_debug') === '1' })
