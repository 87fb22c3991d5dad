/** The history, the thread on screen, and the tools of the log. */

import { agentLiveChanged } from '@/app/agents'
import { replayBrainSettings } from '@/app/brain-settings'
import { onChatLeft, onChatShown } from '@/app/chat-shown'
import { showThreadStatus } from '@/app/head-status'
import { updateRelayUi } from '@/app/onboard'
import { keepWordsInThread, markTextSendFailed } from '@/app/text-send'
import { initThread, renderThread } from '@/app/thread'
import { isOpenThread } from '@/net/active-brain'
import { byId } from '@/ui/dom'
import { resetHistTools } from '@/ui/hist-tools'
import { onLogChange } from '@/ui/log-patch'
import { initMsgMenu } from '@/ui/msg-menu'
import { renderMyComputersEntry } from '@/ui/my-computers'
import { syncSendMode } from '@/ui/reply-stop'
import { endThinking } from '@/ui/thinkline'
import { agentIdOf } from '@/util/brain-id'
import { urlTail } from '@/util/hist-entry'
import { onThreadCleared } from '@/util/thread-cleared'
import type { ThreadId } from '@/wire/types'
import { attach, playback, viewers, work } from '../blocks'
import { afterHistoryFrame } from '../connection'
import { footer } from '../footer'
import { updateBrainName, updateHint } from '../header'
import { tellOfThread } from '../late'
import { agentStatusMap, root } from '../state'
import { MF } from './transcript'

export function wireThreads(): void {
  initMsgMenu(byId('log'), viewers.load)
  onLogChange(MF.remount)
  Object.assign(window, { __urlTail: urlTail })
  initThread({
    tools: {
      composer: footer.ta,
      composeRow: footer.composeEl,
      headRight: byId('hright'),
      nameButton: byId('brainnamebtn'),
      searchButton: byId('histsearch'),
      hasStaged: () => attach.now?.hasStaged() ?? false,
    },
    markTextSendFailed,
    liveBusy: () => playback.now?.liveBusy() ?? false,
    coveredByLive: (entry) => playback.now?.coveredByLive(entry) ?? false,
    isWorking: (thread) => (root.busyKnown ? agentStatusMap[agentIdOf(thread)]?.busy === true : undefined),
    onThreadChange: [
      keepWordsInThread,
      () => playback.now?.leaveThread(),
      showOwnStatus,
      resetHistTools,
      syncSendMode,
      tellOfThread,
      replayBrainSettings,
    ],
    onThreadAsked: [updateBrainName, updateRelayUi, renderMyComputersEntry],
    onLanded: (entries) => work.now?.liveSayLanded(entries),
    afterHistoryFrame,
  })
  for (const follow of [updateHint, syncSendMode]) {
    onChatShown(follow)
    onChatLeft(follow)
  }
}

function showOwnStatus(): void {
  // The cloud assistant's thoughts must not stay under an agent's name.
  endThinking()
  showThreadStatus()
}

/** Once all have forgotten the thread, and the history that told of it is merged: so it is drawn only once. */
onThreadCleared((thread) => queueMicrotask(() => showCleared(thread)))

function showCleared(thread: ThreadId): void {
  agentLiveChanged()
  if (!isOpenThread(thread)) return
  showThreadStatus()
  syncSendMode()
  renderThread()
}
