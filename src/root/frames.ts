/** The frames that no single block owns: they touch several, or end in a notice. */

import { agentLiveChanged, applyAgentDone } from '@/app/agents'
import { showThreadStatus } from '@/app/head-status'
import { endCancelledTurn } from '@/app/reply-frames'
import { activeBrain, clearBrainData, HS } from '@/app/thread'
import { t } from '@/i18n'
import { setError, toast } from '@/ui/notify'
import { FRAME } from '@/wire/frames'
import type { Down, FrameHandlers } from '@/wire/types'
import { ownKey, steer, uplink, work } from './blocks'
import { applyServerResetEpoch, runDash, takeMcpEndpoints } from './dashboard'
import { updateBrainModel } from './header'
import { usageByBrain } from './state'
import { MF } from './wiring/transcript'

const CATCHUP_MS = 4000
/** What an error gives as its place is mostly the name of a frame, and none is a word for people. */
const FRAME_NAME = /_|^(audio|compact|stt|text)?$/

export const frames: FrameHandlers = {
  [FRAME.DASHBOARD]: runDash,
  [FRAME.AGENT_DONE]: onAgentDone,
  [FRAME.BRAIN_SWITCHED]: showThreadStatus,
  [FRAME.CLEAR_BRAIN]: onClearBrain,
  [FRAME.USAGE]: onUsage,
  [FRAME.MCP_ENDPOINTS]: ({ endpoints }) => takeMcpEndpoints(endpoints),
  [FRAME.CATCHUP]: () => toast(t('catchup.done'), CATCHUP_MS),
  [FRAME.ERROR]: onError,
}

/** An error does not end a running turn; only the reply's end does. */
function onError(frame: Down<'error'>): void {
  uplink.now?.failPendingVoiceByErrorFrame(frame)
  const { where = '', msg = '' } = frame
  // A block that shows the error in its own place claims it.
  if (where === FRAME.SET_COMPUTER_AGENT && !steer.now?.forgetRefusedChange() && steer.now?.onLoginCloudError(msg))
    return
  if (ownKey.now?.byoErrorFrame(frame)) return
  setError(FRAME_NAME.test(where) ? msg || t('queue.opFailed') : t('err.generic', { where, msg }))
}

function onAgentDone(frame: Down<'agent_done'>): void {
  applyAgentDone(frame)
  MF.agentDone(frame)
  endCancelledTurn(frame)
  work.now?.onAgentDone(frame)
  agentLiveChanged()
}

function onClearBrain({ brain, resetEpoch }: Down<'clear_brain'>): void {
  if (!brain) return
  if (Number.isSafeInteger(resetEpoch) && Number(resetEpoch) >= 1) applyServerResetEpoch(brain, resetEpoch)
  else clearBrainData(brain)
  HS.clearLine(brain, resetEpoch)
}

function onUsage(frame: Down<'usage'>): void {
  const thread = frame.brain || activeBrain
  usageByBrain[thread] = frame
  steer.now?.noteRingUsage(thread)
  ownKey.now?.noteByoUsage(frame)
  if (thread === activeBrain) updateBrainModel()
}
