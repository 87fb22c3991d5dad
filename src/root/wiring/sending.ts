/** Saying something and getting an answer: the reply frames, the typed send, the new-topic key and the stop key. */

import { blockIfNotLoggedIn, wsSendForCurrentIdentity } from '@/app/account'
import { initReplyFrames } from '@/app/reply-frames'
import { initNewSession, initTextSend } from '@/app/text-send'
import { uplinkBrain } from '@/app/thread'
import { byId } from '@/ui/dom'
import { setOrbState } from '@/ui/orb'
import { initReplyStop } from '@/ui/reply-stop'
import { SFX } from '@/ui/sfx'
import { agentIdOf } from '@/util/brain-id'
import { stopPlayback } from '../audio'
import { playback } from '../blocks'
import { ensureSession } from '../connection'
import { applyServerResetEpoch } from '../dashboard'
import { getAgentName } from '../roster'
import { flushStaged, hasStaged, slashMenuOpen } from '../stand-ins'
import { agentStatusMap, replyBooks } from '../state'
import { MF } from './transcript'

export function wireSending(): void {
  const ta = byId('ta', HTMLTextAreaElement)
  const sendBtn = byId('send')
  const { replyingByBrain } = replyBooks

  initReplyFrames({
    forgetReusedTurn: (turn) => playback.now?.forgetReusedTurn(turn),
    MF,
    replyBooks,
    getAgentName,
    setOrbState,
    SFX,
  })
  initTextSend({
    ta,
    sendBtn,
    MF,
    replyBooks,
    ensureSession,
    applyServerResetEpoch,
    SFX,
    slashMenuOpen,
    hasStaged,
    flushStaged,
  })
  initNewSession({ newSessBtn: byId('newsession') })
  initReplyStop({
    ta,
    sendBtn,
    send: wsSendForCurrentIdentity,
    brain: uplinkBrain,
    replying: (thread) => thread in replyingByBrain || Boolean(agentStatusMap[agentIdOf(thread)]?.busy),
    turns: (thread) => Object.keys(replyingByBrain[thread] ?? {}),
    editing: () => MF.editing() !== undefined,
    staged: hasStaged,
    stopSound: stopPlayback,
    loginBlocked: blockIfNotLoggedIn,
  })
}
