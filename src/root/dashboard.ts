/** What becomes of a `dashboard`, the snapshot of the account that comes every three seconds. */

import { agentLiveChanged, reconcileAgentNameOverrides, reconcileDashRow } from '@/app/agents'
import { noteSpeechPin, renderMasterBrain } from '@/app/lang'
import { onDash } from '@/app/on-dash'
import { onLangChange } from '@/app/on-lang'
import { updateRelayUi } from '@/app/onboard'
import { activeBrain, clearBrainData, RESET_EPOCH_KEY, resetEpochByBrain, switchToBrain } from '@/app/thread'
import { askNotifyOnce, resubscribePushOnce } from '@/app/web-push'
import { local } from '@/net/storage'
import { syncSendMode } from '@/ui/reply-stop'
import { agentRowsOf } from '@/util/agent-normalize'
import { attempt } from '@/util/attempt'
import { sameThread, uKey } from '@/util/brain-id'
import { asNumber, asText } from '@/util/read'
import { noteServerTs } from '@/util/server-clock'
import type { AgentRow, Dashboard, ThreadId } from '@/wire/types'
import { fileAccountFigures, fileAgentRow } from './dashboard/caches'
import { renderLocalAgent } from './dashboard/pairing'
import { checkPendingLocalBrain, topBarBrainKey } from './delegation'
import { updateBrainName } from './header'
import { reopenLastThread } from './open-thread'
import { renderQuota, slashRefresh } from './stand-ins'
import { quotaByBrain, root, usageByBrain } from './state'

/** `rows` are the agents that this very dashboard lists. */
type Consumer = (dash: Dashboard, rows: AgentRow[]) => void

/** The order is behaviour: each may read what an earlier one stored. */
const CONSUMERS: Consumer[] = [
  takeSnapshot,
  resubscribePushOnce,
  takeUpWhatWaited,
  (_, rows) => reconcileAgentNameOverrides(rows),
  followSpeechLang,
  takeRoster,
  fillAgentCaches,
  updateRelayUi,
  showAccountFigures,
  reconcileBusy,
  syncSendMode,
]

/** Each consumer is guarded by itself, so that one that stumbles does not freeze those behind it. */
export function wireDashboard(): void {
  onDash((dash) => {
    const rows = agentRowsOf(dash)
    for (const consume of CONSUMERS) attempt('dashboard', () => consume(dash, rows))
  })
  onLangChange(() => renderLocalAgent(root.dash.localAgent))
}

/** Clears a thread that was reset, once: true when the epoch was new. An older one never clears newer content. */
export function applyServerResetEpoch(thread: ThreadId | undefined, epoch: number | undefined): boolean {
  if (!thread || epoch === undefined || !Number.isSafeInteger(epoch)) return false
  const key = uKey(thread)
  if (epoch <= (resetEpochByBrain[key] ?? 0)) return false
  clearBrainData(key)
  resetEpochByBrain[key] = epoch
  delete usageByBrain[key]
  local.setJson(RESET_EPOCH_KEY, resetEpochByBrain)
  return true
}

function takeSnapshot(dash: Dashboard): void {
  root.dash = dash
  root.dashReceived = true
  noteServerTs(asNumber(dash.ts))
  slashRefresh()
}

function takeUpWhatWaited(dash: Dashboard): void {
  askNotifyOnce(dash)
  checkPendingLocalBrain()
}

function followSpeechLang({ speechLang }: Dashboard): void {
  noteSpeechPin(asText(speechLang))
}

function takeRoster(dash: Dashboard, rows: AgentRow[]): void {
  if ('computers' in dash || 'agents' in dash || 'localAgent' in dash) root.dashAgents = rows
  // The thread block never leaves a thread that this device picked, and aligns only towards the cloud assistant's.
  const reported = asText(dash.activeAssistant) || asText(dash.activeBrain)
  if (activeBrain !== 'assistant' && !sameThread(reported, activeBrain)) switchToBrain(reported)
  reopenLastThread()
}

/** The header is drawn here, once, when the roster and the models are in. */
function fillAgentCaches(_: Dashboard, rows: AgentRow[]): void {
  for (const row of rows) fileAgentRow(row)
  updateBrainName()
}

function showAccountFigures(dash: Dashboard): void {
  fileAccountFigures(dash)
  const key = uKey(topBarBrainKey())
  renderQuota(quotaByBrain[key] ?? null, key in quotaByBrain)
  if ('localAgent' in dash) renderLocalAgent(dash.localAgent)
  renderMasterBrain()
}

/** The list is drawn here, once, when everything that it shows is in. */
function reconcileBusy(dash: Dashboard, rows: AgentRow[]): void {
  const dashAt = asNumber(dash.ts) ?? 0
  const now = Date.now()
  for (const row of rows) reconcileDashRow(row, dashAt, now)
  agentLiveChanged()
}
