/** What becomes of a `dashboard`, the snapshot of the account that comes every three seconds. */

import { agentLiveChanged, forgetAbsentAgents, reconcileDashRow } from '@/app/agents'
import { noteSpeechPin, renderMasterBrain, sendUnsentLang } from '@/app/lang'
import { clearBrainData, hist, RESET_EPOCH_KEY, resetEpochByBrain } from '@/app/thread'
import { askNotifyOnce, resubscribePushOnce } from '@/app/web-push'
import { local } from '@/net/storage'
import { noteDashFrame } from '@/ui/dash-pull'
import { fetchPicturesAgain } from '@/ui/incoming-file'
import { syncMeTab } from '@/ui/metab'
import { syncSendMode } from '@/ui/reply-stop'
import { noteSaid, takeAgentRuns } from '@/ui/stopped-agents'
import { currentTab } from '@/ui/tabnav'
import { agentRowsOf } from '@/util/agent-normalize'
import { attempt } from '@/util/attempt'
import { noteLastSeen } from '@/util/brain-name'
import { noteServerTs } from '@/util/server-clock'
import type { AgentRow, Dashboard, McpEndpoint, ThreadId } from '@/wire/types'
import { me, steer } from './blocks'
import { fileAccountFigures, fileAgentRow } from './dashboard/caches'
import { keepRoster } from './dashboard/last-roster'
import { askAgainForTexts } from './dashboard/texts'
import { updateBrainName } from './header'
import { tellOfDashboard } from './late'
import { leaveUnknownThread, reopenLastThread } from './open-thread'
import { fetchRoomsAhead } from './rooms'
import { root } from './state'

/** `rows` are the agents that this very dashboard lists. */
type Step = (dash: Dashboard, rows: AgentRow[]) => void

/** The twelve consumers and their steps. The order is behaviour: each may read what an earlier one stored. */
const CONSUMERS: Record<string, Step[]> = {
  snapshot: [takeSnapshot, noteDashFrame, retryWhatWaitedForTheLine],

  'endpoints and switches': [({ mcpEndpoints }) => takeMcpEndpoints(mcpEndpoints)],

  push: [resubscribePushOnce],

  'notification question and awaited agent': [askNotifyOnce, () => steer.now?.checkPendingLocalBrain()],

  names: [(_, rows) => steer.now?.reconcileAgentNameOverrides(rows)],

  'speech language': [({ speechLang }) => noteSpeechPin(speechLang ?? '')],

  roster: [takeRoster, () => currentTab() === 'me' && syncMeTab()],

  'caches by agent': [fillAgentCaches],

  'thinking depth': [(dash) => steer.now?.syncAssistantEffort(dash.assistantEffort)],

  'quota and open settings': [showAccountFigures],

  busy: [reconcileBusy, syncSendMode],

  'own key, model switch and login strip': [tellOfDashboard],
}

/** Each step is guarded by itself, so that one that stumbles does not freeze those behind it. */
export function runDash(dash: Dashboard): void {
  const rows = agentRowsOf(dash)
  for (const [name, steps] of Object.entries(CONSUMERS)) {
    for (const step of steps) attempt(`dashboard: ${name}`, () => step(dash, rows))
  }
}

/** Clears a thread that was reset, once: true when the epoch was new. An older one never clears newer content. */
export function applyServerResetEpoch(thread: ThreadId | undefined, epoch: number | undefined): boolean {
  if (!thread || epoch === undefined || !Number.isSafeInteger(epoch)) return false
  if (epoch <= (resetEpochByBrain[thread] ?? 0)) return false
  clearBrainData(thread)
  resetEpochByBrain[thread] = epoch
  local.setJson(RESET_EPOCH_KEY, resetEpochByBrain)
  return true
}

/** A frame without a list never empties the one we have. */
export function takeMcpEndpoints(list: McpEndpoint[] | undefined): void {
  if (!list || JSON.stringify(list) === JSON.stringify(root.myApisList)) return
  root.myApisList = list
  me.now?.refreshMyApis()
}

function takeSnapshot(dash: Dashboard): void {
  root.dash = dash
  root.dashAt = Date.now()
  noteServerTs(dash.ts)
}

/** A dashboard proves that the line carries, and that the cloud knows who we are. */
function retryWhatWaitedForTheLine(): void {
  sendUnsentLang()
  askAgainForTexts()
  fetchRoomsAhead()
  fetchPicturesAgain()
}

function takeRoster(dash: Dashboard, rows: AgentRow[]): void {
  if (hasRoster(dash)) {
    noteLastSeen(root.dashAgents)
    root.dashAgents = rows
    keepRoster(dash)
    leaveUnknownThread()
  }
  if (hasRoster(dash) || 'contacts' in dash) reopenLastThread()
}

function hasRoster(dash: Dashboard): boolean {
  return 'computers' in dash || 'agents' in dash || 'localAgent' in dash
}

/** The header is drawn here, once, when the roster and the models are in. */
function fillAgentCaches(_: Dashboard, rows: AgentRow[]): void {
  for (const row of rows) fileAgentRow(row)
  updateBrainName()
}

function showAccountFigures(dash: Dashboard): void {
  fileAccountFigures(dash)
  renderMasterBrain()
}

/** The list is drawn here, once, when everything that it shows is in. */
function reconcileBusy(dash: Dashboard, rows: AgentRow[]): void {
  const dashAt = dash.ts ?? 0
  const now = Date.now()
  // What was last heard of a computer that went away is not what it does now.
  const present = rows.filter(({ online }) => online !== false)
  for (const row of present) reconcileDashRow(row, dashAt, now)
  if (hasRoster(dash)) forgetAbsentAgents(present)
  // From here on each end is told by itself.
  if (!root.busyKnown) {
    takeAgentRuns(dash.agentHistory ?? [])
    noteSaid(hist)
  }
  root.busyKnown = true
  agentLiveChanged()
}
