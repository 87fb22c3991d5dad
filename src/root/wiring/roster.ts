/** The agents, their settings, the home list, and the dashboard that feeds them. */

import { isLoggedIn, onAccountChange, revokeComputer } from '@/app/account'
import { initAgents } from '@/app/agents'
import { initBrainSettings, replayBrainSettings } from '@/app/brain-settings'
import { connLine } from '@/app/head-status'
import { onLangChange } from '@/app/on-lang'
import { activeBrain, pickThreadLocal } from '@/app/thread'
import { initChatHeadEdit } from '@/ui/chat-head-edit'
import { byId } from '@/ui/dom'
import type { OnRename } from '@/ui/inline-rename'
import { closeMyComputers, initMyComputers, renderMyComputersEntry } from '@/ui/my-computers'
import { agentRowOf, dashReceived } from '@/util/brain-name'
import { attach, members, steer, voiceSettings, work } from '../blocks'
import { updateBrainModel, updateBrainName } from '../header'
import { getAgentName, getComputers } from '../roster'
import { agentStatusMap, benchTerminal, modelSelByBrain, root, slashByBrain } from '../state'

export function wireRoster(): void {
  // A name that has been typed is taken, wherever the user goes next.
  const onRename: OnRename = (agentId, current, typed) =>
    steer.use((block) => void block.renameAgent(agentId, current, typed), typed === undefined ? undefined : () => true)
  initAgents({
    agentStatusMap,
    benchTerminal,
    redrawLiveWork: () => work.now?.followAgents(),
  })
  initBrainSettings({
    slashByBrain,
    modelSelByBrain,
    applyServerEffort: (frame) => steer.now?.applyServerEffort(frame),
    applyServerVoice: (voice) => voiceSettings.now?.applyServerVoice(voice),
    applySpeakSettings: (frame, live) => voiceSettings.now?.applySpeakSettings(frame, live),
    renderEngine: (backend) => members.now?.renderEngine(backend),
    onModelEcho: () => (steer.now?.applyServerModelId ?? updateBrainModel)(),
    slashRefresh: () => attach.now?.slashRefresh(),
  })
  initChatHeadEdit({
    titleEl: byId('brainname'),
    nameRowEl: byId('brainnamebtn'),
    settingsKey: byId('chat-head-settings'),
    getOpenAgent,
    onRename,
    openSettings: () => steer.use((block) => block.openSettings()),
  })
  initMyComputers({
    listEl: byId('chatlist'),
    getComputers,
    getDashAt: () => root.dashAt,
    revokeComputer,
    getLine: () => ({ ...connLine(), awaitsRoster: !root.busyKnown, recalled: !dashReceived() }),
    liveOf: (agentId) => agentStatusMap[agentId],
    bgOf: (agentId) => work.now?.helperLive(agentId) ?? { n: 0 },
    pickThread: pickThreadLocal,
    onRename,
  })
  updateBrainName()

  for (const redraw of [updateBrainName, replayBrainSettings, renderMyComputersEntry]) onLangChange(redraw)
  onAccountChange(() => {
    if (!isLoggedIn()) closeMyComputers()
    renderMyComputersEntry()
  })
}

function getOpenAgent() {
  const agentId = agentRowOf(activeBrain)?.agentId
  return agentId ? { agentId, name: getAgentName(agentId) } : undefined
}
