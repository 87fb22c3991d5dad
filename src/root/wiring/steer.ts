/** Steering the open thread's agent: its usage, model, depth, permission and sign-in. */

import { initAgentRename, renameAgent } from '@/app/agent-rename'
import { brainSettingsCache } from '@/app/brain-settings'
import { applyConnUpdateStatus } from '@/app/connector-update'
import { depthOffered, initEffortMode } from '@/app/effort-mode'
import { onLangChange } from '@/app/on-lang'
import { updateRelayUi } from '@/app/onboard'
import { initQuota, renderQuota } from '@/app/quota'
import { sendCompactLine } from '@/app/text-send'
import { activeBrain, clearBrainData, hist } from '@/app/thread'
import { t } from '@/i18n'
import { wsSendConfirmed } from '@/net/ws'
import { initAgentCwd } from '@/ui/agent-cwd'
import { initAgentManage } from '@/ui/agent-manage'
import { initAgentSettings, openAgentSet, updateSettingLabels } from '@/ui/agent-settings'
import { mountHomeKey } from '@/ui/cosmos-entry'
import { byId } from '@/ui/dom'
import { checkAccount, initLoginStrip, renderLoginStrip } from '@/ui/login-strip'
import * as models from '@/ui/modelpick'
import { toast } from '@/ui/notify'
import { tellIfLost } from '@/ui/tell-if-lost'
import { initUsageRing, refreshRing } from '@/ui/usage-ring'
import { brainOf } from '@/util/brain-id'
import { agentRowOf, dashReceived } from '@/util/brain-name'
import { applyServerEffort, initEffort, shownEffort, syncAssistantEffort } from '@/util/effort'
import { inNativeShell } from '@/util/native-shell'
import * as ReadState from '@/util/readstate'
import { onWipe } from '@/util/wipe'
import { ViewCompact } from '@/viewcore/compact-rule'
import { FRAME } from '@/wire/frames'
import type { FrameHandlers } from '@/wire/types'
import { onAgentChangeResult, onAgentRejected } from '../agent-changes'
import { leaveChatStop } from '../audio'
import { updateBrainModel, updateBrainName } from '../header'
import {
  agentCtxOfBrain,
  agentUnavailNow,
  effortCapsNow,
  loginRowOf,
  modelSwitchApplies,
  topBarBrainKey,
} from '../open-agent'
import { modelOf } from '../roster'
import {
  agentNameOverrides,
  agentStatusMap,
  modelDefByBrain,
  modelSelByBrain,
  permPending,
  quotaByBrain,
  replyBooks,
  root,
  usageByBrain,
} from '../state'

export { reconcileAgentNameOverrides, renameAgent } from '@/app/agent-rename'
export { forgetRefusedChange } from '@/ui/agent-manage'
export { onLoginCloudError } from '@/ui/login-strip'
export { applyServerModelId } from '@/ui/modelpick'
export { noteRingUsage } from '@/ui/usage-ring'
export { applyServerEffort, assistantEffortState, syncAssistantEffort } from '@/util/effort'
export { checkPendingLocalBrain } from '../delegation'

/** Countdowns move on and figures grow old also while no dashboard comes. */
const AGEING_MS = 30_000

export const frames = {
  [FRAME.MODE]: applyServerEffort,
  [FRAME.MODELS]: models.applyServerModels,
  [FRAME.SET_MODEL_RESULT]: models.applyServerModelResult,
  [FRAME.CONNECTOR_UPDATE_STATUS]: applyConnUpdateStatus,
  [FRAME.SET_COMPUTER_AGENT_RESULT]: onAgentChangeResult,
  [FRAME.AGENT_REJECTED]: onAgentRejected,
} satisfies FrameHandlers

export function wire(): void {
  const header = byId('hright').closest('header') ?? document.body
  wireUsage(header)
  wireSettings()
  initLoginStrip({ after: document.getElementById('helperstrip') ?? header, getAgentRow: loginRowOf })
  onLangChange(redraw)

  for (const kept of Object.values(brainSettingsCache)) applyServerEffort(kept)
  syncAssistantEffort(root.dash.assistantEffort)
}

export function openSettings(): void {
  leaveChatStop()
  openAgentSet()
}

/** Once the dashboard is filed: all of it is read from the root's state, so this also catches up with the last one. */
export function followDashboard(): void {
  if (root.dash.modelSwitch === true) models.mountModelSwitch()
  models.followStoredModel()
  checkAccount(true)
  showOpenThread()
}

export function followThread(): void {
  models.resetForBrain()
  showOpenThread()
}

/** For the header: the model in force by its name, and the depth where there is one. */
export function settingsInWords(): { model: string; depth: string } {
  if (!dashReceived()) return { model: '', depth: '' }
  const model = models.modelSwitchShown() ? models.modelInForce() : models.modelDisplayName(modelOf(activeBrain))
  return {
    model: models.modelPickPending() ? t('model.switching') : model,
    depth: depthOffered() ? shownEffort() : '',
  }
}

onWipe('header', redraw)

function wireUsage(header: HTMLElement): void {
  const getDashAt = () => root.dashAt
  const getQuota = () => quotaByBrain[topBarBrainKey()]
  initUsageRing({
    bar: initQuota({ header, topBarBrainKey, getQuota, getDashAt, agentUnavailNow }),
    headRight: byId('hright'),
    getDashAt,
    live: (thread) => usageByBrain[thread],
    busy: (thread) => thread in replyBooks.replyingByBrain,
    hasMsgs: (thread) => ViewCompact.talkedSince(hist, '', (entry) => brainOf(entry) === thread),
    sendCompact: sendCompactLine,
  })
  // At home the bar speaks for the cloud assistant.
  new MutationObserver(drawUsage).observe(document.body, { attributeFilter: ['data-home-idle'] })
  setInterval(drawUsage, AGEING_MS)
  Object.assign(window, { ReadState })
}

function wireSettings(): void {
  initEffort({
    getActiveBrain: () => activeBrain,
    getEffortCaps: effortCapsNow,
    sendControl: wsSendConfirmed,
    tellIfLost,
    renderMode: drawSettings,
    toast,
  })
  initEffortMode({ agentUnavailNow })
  models.initModelPick({
    getSelectedModel: () => modelSelByBrain[activeBrain] ?? '',
    getDefaultModel: () => modelDefByBrain[activeBrain] ?? '',
    applies: () => modelSwitchApplies(activeBrain),
    onChange: drawSettings,
  })
  initAgentRename({ agentNameOverrides, updateBrainName })
  initAgentManage({
    permPending,
    agentCtxOfBrain,
    statusOf: (agentId) => agentStatusMap[agentId],
    renameAgent,
    clearThread: (thread) => clearBrainData(thread, true),
  })
  initAgentCwd()
  initAgentSettings({ cloudCanPush: () => Boolean(root.dash.vapidPublicKey) })

  if (inNativeShell()) return
  const key = mountHomeKey('cosmos-agentset', 'sliders-horizontal', 'agentset.open_aria', openSettings)
  addEventListener('uvra-native-interaction-ready', () => key.remove())
}

function showOpenThread(): void {
  // A computer that is offline is asked once it is back.
  if (models.modelSwitchShown() && agentRowOf(activeBrain)?.online !== false) void models.requestModels()
  redraw()
}

/** Every step touches the page only when it has something new to show. */
function redraw(): void {
  drawUsage()
  drawSettings()
  renderLoginStrip()
}

/** The bar first: the ring stands in it only while it shows. */
function drawUsage(): void {
  renderQuota()
  refreshRing()
}

function drawSettings(): void {
  models.renderChip()
  updateSettingLabels()
  updateBrainModel()
  updateRelayUi()
}
