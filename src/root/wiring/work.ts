/** Agents at work: what they do and did, what runs in the background, their questions and their mail. */

import { blockIfNotLoggedIn, wsSendForCurrentIdentity } from '@/app/account'
import { agentLiveChanged } from '@/app/agents'
import { onLangChange } from '@/app/on-lang'
import { setEntryViews } from '@/app/thread'
import { lookUp } from '@/i18n'
import { initAgentActions } from '@/ui/agent-actions'
import { initAgentLiveSay, liveSayDone, noteLiveDelta, syncAgentLiveSay } from '@/ui/agent-live-say'
import { initAgentWorkLine, noteAgentDone, noteAgentLog, noteAgentTool, syncAgentWorkLine } from '@/ui/agent-work-line'
import { onAgentAck, onAgentMessage } from '@/ui/agentmsg'
import { dropAsk, initAskHuman, pushAsk, renderAskHuman, syncAsks } from '@/ui/askhuman'
import { mountHomeKey } from '@/ui/cosmos-entry'
import { onDispatchLive, onDispatchLiveSync, relabelDispatches } from '@/ui/dispatch-cancel'
import { byId } from '@/ui/dom'
import { addNotif, feedBadge, mergeFeed, openFeed, renderFeed } from '@/ui/feed'
import * as helpers from '@/ui/helper-strip'
import { onLogChange } from '@/ui/log-patch'
import { onStopAllConfirm, onStopAllResult, renderStopAllCards, reopenStopAll } from '@/ui/stop-all-confirm'
import { onDiffResult, workBlockEl } from '@/ui/work-view'
import { ActivityHumanize } from '@/viewcore/activity-humanize'
import { WorkSay } from '@/viewcore/work-say'
import { FRAME } from '@/wire/frames'
import type { Down, FrameHandlers } from '@/wire/types'
import { leaveChatStop } from '../audio'
import { agentStatusMap } from '../state'

export { liveSayLanded, liveSayReply, resetAgentLiveSay } from '@/ui/agent-live-say'
export { expireStaleAsks } from '@/ui/askhuman'
export { helperLive } from '@/ui/helper-strip'
export { syncDiffRows as followDashboard } from '@/ui/work-view'

export const frames = {
  [FRAME.AGENT_TOOL_EVENT]: (frame) => noteAgentTool(frame) && helpers.onLaneTool(frame),
  [FRAME.NARRATION_DELTA]: noteLiveDelta,
  [FRAME.DIFF_RESULT]: onDiffResult,
  [FRAME.AGENT_HELPER]: inOrder(helpers.onAgentHelper, agentLiveChanged),
  [FRAME.AGENT_HELPERS_SYNC]: inOrder(helpers.onAgentHelpersSync, agentLiveChanged),
  [FRAME.HELPER_STOP_RESULT]: inOrder(helpers.onHelperStopResult, agentLiveChanged),
  [FRAME.ULTRA_ASK_HUMAN]: pushAsk,
  [FRAME.ASK_DROP]: ({ reqId }) => reqId && dropAsk(reqId),
  [FRAME.ASK_SYNC]: ({ reqIds = [] }) => syncAsks(reqIds),
  [FRAME.DISPATCH_LIVE]: onDispatchLive,
  [FRAME.DISPATCH_LIVE_SYNC]: inOrder(onDispatchLiveSync, reopenStopAll),
  [FRAME.STOP_ALL_CONFIRM]: onStopAllConfirm,
  [FRAME.STOP_ALL_RESULT]: onStopAllResult,
  [FRAME.NOTIFY]: addNotif,
  [FRAME.FEED_INIT]: ({ items = [] }) => mergeFeed(items),
  [FRAME.AGENT_MESSAGE]: onAgentMessage,
  [FRAME.AGENT_ACK]: onAgentAck,
} satisfies FrameHandlers

export const onTaskLog = (frame: Down<'task_log'>) => noteAgentLog(frame) && helpers.onLaneLog(frame)
export const onAgentDone = inOrder<Down<'agent_done'>>(noteAgentDone, liveSayDone)

export function wire(): void {
  const live = (agentId: string) => agentStatusMap[agentId]
  ActivityHumanize.useT(lookUp)
  WorkSay.useT(lookUp)
  initAgentActions({ send: wsSendForCurrentIdentity, blockIfNotLoggedIn })
  initAgentWorkLine({ live })
  initAgentLiveSay({ live })
  helpers.initHelperStrip(byId('hright'))
  initAskHuman()
  mountHomeKey('cosmos-msg', 'message-circle', 'metab.msg', openMessages).append(feedBadge)
  setEntryViews({ work: workBlockEl })

  onLogChange(followThread)
  for (const redraw of [followThread, renderFeed, renderAskHuman, relabelDispatches, renderStopAllCards]) {
    onLangChange(redraw)
  }
}

/** Somebody began or stopped working. */
export function followAgents(): void {
  syncAgentWorkLine()
  syncAgentLiveSay()
}

export function followThread(): void {
  followAgents()
  helpers.render()
}

export function openMessages(): void {
  leaveChatStop()
  openFeed()
}

function inOrder<Value>(...steps: ((value: Value) => void)[]): (value: Value) => void {
  return (value) => {
    for (const step of steps) step(value)
  }
}
