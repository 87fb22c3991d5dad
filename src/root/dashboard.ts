/** What becomes of a `dashboard`, the snapshot of the account that comes every three seconds. */

import { agentLiveChanged, reconcileAgentNameOverrides, reconcileDashRow } from '@/app/agents'
import { brainSettingsCache } from '@/app/brain-settings'
import { setStatus } from '@/app/head-status'
import { noteSpeechPin, renderMasterBrain } from '@/app/lang'
import { onDash } from '@/app/on-dash'
import { onLangChange } from '@/app/on-lang'
import { updateRelayUi } from '@/app/onboard'
import { activeBrain, clearBrainData, RESET_EPOCH_KEY, resetEpochByBrain, switchToBrain } from '@/app/thread'
import { askNotifyOnce, resubscribePushOnce } from '@/app/web-push'
import { local } from '@/net/storage'
import { closeMyComputers, renderMyComputersEntry } from '@/ui/my-computers'
import { resetThinkLine } from '@/ui/thinkline'
import { agentRowsOf } from '@/util/agent-normalize'
import { attempt } from '@/util/attempt'
import { sameThread, uKey } from '@/util/brain-id'
import { asNumber, asText } from '@/util/read'
import { noteServerTs } from '@/util/server-clock'
import { clearTable } from '@/util/table'
import type { Dashboard, ThreadId } from '@/wire/types'
import { fileAccountFigures, fileAgentRow } from './dashboard/caches'
import { renderLocalAgent } from './dashboard/pairing'
import { updateBrainName } from './header'
import { reopenLastThread } from './open-thread'
import { topBarBrainKey } from './roster'
import {
  applySpeakOff,
  applyVoiceByBrain,
  mountModelSwitch,
  onLoginDash,
  renderQuota,
  slashRefresh,
  syncAssistantEffort,
} from './stand-ins'
import {
  agentNameOverrides,
  agentStatusMap,
  benchTerminal,
  effortByBrain,
  modelDefByBrain,
  modelSelByBrain,
  quotaByBrain,
  root,
  slashByBrain,
  unavailByBrain,
  usageByBrain,
} from './state'

/** The order is behaviour: each may read what an earlier one stored. */
const CONSUMERS: ((dash: Dashboard) => void)[] = [
  takeSnapshot,
  followCapabilities,
  resubscribePushOnce,
  askNotifyOnce,
  reconcileAgentNameOverrides,
  followSpeechLang,
  takeRoster,
  fillAgentCaches,
  followAssistantDepth,
  showAccountFigures,
  reconcileBusy,
  onLoginDash,
]

/** Each consumer is guarded by itself, so that one that stumbles does not freeze those behind it. */
export function wireDashboard(): void {
  for (const consume of CONSUMERS) onDash((dash) => attempt('dashboard', () => consume(dash)))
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

/** Forgets what the last person's dashboards and agents said, and draws the header and the list for nobody. */
export function resetRoster(): void {
  clearTable(usageByBrain, quotaByBrain, unavailByBrain, effortByBrain, modelSelByBrain, modelDefByBrain, slashByBrain)
  clearTable(brainSettingsCache, agentStatusMap, agentNameOverrides, benchTerminal)
  closeMyComputers()
  resetThinkLine()
  setStatus('')
  renderLocalAgent(undefined)
  updateBrainName()
  renderMyComputersEntry()
}

function takeSnapshot(dash: Dashboard): void {
  root.dash = dash
  root.dashReceived = true
  noteServerTs(asNumber(dash.ts))
  applySpeakOff(dash.speakOff)
  applyVoiceByBrain(dash.voiceByBrain)
  slashRefresh()
}

function followCapabilities({ modelSwitch }: Dashboard): void {
  if (modelSwitch === true) mountModelSwitch()
}

function followSpeechLang({ speechLang }: Dashboard): void {
  noteSpeechPin(asText(speechLang))
}

function takeRoster(dash: Dashboard): void {
  if ('computers' in dash || 'agents' in dash || 'localAgent' in dash) root.dashAgents = agentRowsOf(dash)
  // The thread block never leaves a thread that this device picked, and aligns only towards the cloud assistant's.
  const reported = asText(dash.activeAssistant) || asText(dash.activeBrain)
  if (activeBrain !== 'assistant' && !sameThread(reported, activeBrain)) switchToBrain(reported)
  reopenLastThread()
}

/** The header is drawn here, once, when the roster and the models are in. */
function fillAgentCaches(dash: Dashboard): void {
  for (const row of agentRowsOf(dash)) fileAgentRow(row)
  updateBrainName()
}

function followAssistantDepth({ assistantEffort }: Dashboard): void {
  syncAssistantEffort(assistantEffort)
  updateRelayUi()
}

function showAccountFigures(dash: Dashboard): void {
  fileAccountFigures(dash)
  const key = uKey(topBarBrainKey())
  renderQuota(quotaByBrain[key] ?? null, key in quotaByBrain)
  if ('localAgent' in dash) renderLocalAgent(dash.localAgent)
  renderMasterBrain()
}

/** The list is drawn here, once, when everything that it shows is in. */
function reconcileBusy(dash: Dashboard): void {
  for (const row of agentRowsOf(dash)) reconcileDashRow(row, asNumber(dash.ts) ?? 0)
  agentLiveChanged()
}
