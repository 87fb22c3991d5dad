/** The history, the thread on screen, and the tools of the log. */

import { busyLine } from '@/app/agents'
import { brainSettingsCache, replayBrainSettings } from '@/app/brain-settings'
import { headLine, setStatus } from '@/app/head-status'
import { updateRelayUi } from '@/app/onboard'
import { initThread } from '@/app/thread'
import { byId } from '@/ui/dom'
import { initJumpBottom } from '@/ui/jump-bottom'
import { initMsgMenu } from '@/ui/msg-menu'
import { renderMyComputersEntry } from '@/ui/my-computers'
import { syncSendMode } from '@/ui/reply-stop'
import { endThinking } from '@/ui/thinkline'
import { agentIdOf } from '@/util/brain-id'
import type { ThreadId } from '@/wire/types'
import { stopPlayback } from '../audio'
import { afterHistoryFrame } from '../connection'
import { updateBrainName } from '../header'
import { addVoiceBubble, compactMarkEl, hasStaged, receiptsEl, slashRefresh, workBlockEl } from '../stand-ins'
import { agentStatusMap, replyBooks } from '../state'
import { MF } from './transcript'

export function wireThreads(): void {
  initMsgMenu(byId('log'))
  initJumpBottom(byId('log'))
  initThread({
    tools: {
      composer: byId('ta'),
      composeRow: byId('compose'),
      headRight: byId('hright'),
      nameButton: byId('brainnamebtn'),
      searchButton: byId('histsearch'),
      hasStaged,
    },
    addVoiceBubble,
    workBlockEl,
    receiptsEl,
    compactMarkEl,
    remountLive: MF.remount,
    onThreadChange: [() => stopPlayback('brain_switch'), showReplying, syncSendMode, replayBrainSettings, slashRefresh],
    onThreadAsked: [updateBrainName, updateRelayUi, renderMyComputersEntry, showAgentActivity],
    forgetThread,
    redrawChatList: renderMyComputersEntry,
    afterHistoryFrame,
  })
}

function showReplying(thread: ThreadId): void {
  // The cloud assistant's thoughts must not stay under an agent's name.
  endThinking()
  setStatus(thread in replyBooks.replyingByBrain ? headLine(thread) : '')
}

function showAgentActivity(thread: ThreadId): void {
  const line = busyLine(thread)
  if (line) setStatus(line)
}

function forgetThread(thread: ThreadId): void {
  delete brainSettingsCache[thread]
  delete replyBooks.replyingByBrain[thread]
  delete agentStatusMap[agentIdOf(thread)]
}
