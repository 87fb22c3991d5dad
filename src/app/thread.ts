/** The conversation's history on this device, and the one thread of it that is on screen. */

import { activeBrain } from '@/net/active-brain'
import { initHistTools } from '@/ui/hist-tools'
import { brainOf } from '@/util/brain-id'
import { threadTitle } from '@/util/brain-name'
import { onAccountChange } from './account'
import { onChatShown } from './chat-shown'
import { onLangChange } from './on-lang'
import { setDeps, type ThreadDeps } from './thread/deps'
import {
  currentThreadEntries,
  followLanguage,
  followLogin,
  paintOwed,
  renderThread,
  renderThreadAt,
  renderThreadKeep,
} from './thread/draw'
import { shareUnseenMarks } from './thread/new-reply'
import { onLineStoppedElsewhere } from './thread/stopped-lines'
import { dropDeleted, HS, loadHist } from './thread/store'

export { activeBrain, setActiveBrain, uplinkBrain } from '@/net/active-brain'
export { _net, currentThreadEntries, redrawEntries, renderThread, restoreHist, setEntryViews } from './thread/draw'
export { _auditAfterHistory, frames, setAuditAfterHistory } from './thread/history-frames'
export { addLive } from './thread/live'
export { noteLive } from './thread/live-order'
export { noteNewReply, tellAwaitedReplies } from './thread/new-reply'
export { setThreadSig } from './thread/paint'
export { noteLineStopped } from './thread/stopped-lines'
export {
  clearBrainData,
  dropUnsent,
  HKEY,
  HS,
  hist,
  patchLocalVoice,
  persister,
  pushHist,
  RESET_EPOCH_KEY,
  resetEpochByBrain,
  saveHist,
  saveHistNow,
  setHist,
  setResetEpochByBrain,
} from './thread/store'
export { lastPickedThread, pickThreadLocal, switchToBrain } from './thread/switch'

export function initThread(deps: ThreadDeps): void {
  setDeps(deps)
  loadHist()
  onChatShown(paintOwed)
  onLangChange(followLanguage)
  onAccountChange(followLogin)
  shareUnseenMarks()
  onLineStoppedElsewhere(renderThread)
  initHistTools({
    ...deps.tools,
    sync: HS,
    line: () => activeBrain,
    list: currentThreadEntries,
    renderKeep: renderThreadKeep,
    renderAt: renderThreadAt,
    dropDeleted,
    whoOf: (entry) => (entry.r === 'cc' ? threadTitle(brainOf(entry)) : ''),
  })
}
