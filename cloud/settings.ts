/** The switches of an account. A value of the wrong type is ignored without an answer. */

import { sanAgentName } from '@/util/agent-label'
import { FRAME } from '@/wire/frames'
import type { Down, ThreadId } from '@/wire/types'
import { announceDashboard } from './dashboard'
import { sendFullHistory } from './history'
import type { Fields } from './service'
import { announce, type Line, linesOf } from './socket/line'
import { type Account, agentOfThread, agentsOf, nameOfAgent, threadNamed, threadsOf } from './store'

const DEFAULT_VOICE = 'female-yujie'

/** Always the thread's whole record: the app replaces the former one by it. */
export function threadSettings(account: Account, brain: ThreadId): Down<'brain_settings'> {
  const agent = agentOfThread(account, brain)
  return {
    type: FRAME.BRAIN_SETTINGS,
    brain,
    voice: account.voices[brain] ?? DEFAULT_VOICE,
    ...(account.mutedThreads.has(brain) && { speak: false }),
    ...(account.backends[brain] && { backend: account.backends[brain] }),
    ...(agent && { level: account.depths[brain] ?? agent.capabilities?.effort?.default, model: agent.selectedModel }),
  }
}

/** What a device reports by itself never replaces what the user chose. */
export function setLang({ account }: Line, { lang, auto }: Fields): void {
  if (typeof lang !== 'string' || (auto && account.langChosen)) return
  account.lang = lang
  account.langChosen = !auto
}

export function setSpeechLang({ account }: Line, { lang }: Fields): void {
  if (typeof lang !== 'string') return
  account.speechLang = lang === 'auto' ? undefined : lang
  announceDashboard(account)
}

export function setSpeak({ account }: Line, { brain, on }: Fields): void {
  if (typeof on !== 'boolean') return
  const thread = threadNamed(brain)
  if (on) account.mutedThreads.delete(thread)
  else account.mutedThreads.add(thread)
  announce(account, threadSettings(account, thread))
  announceDashboard(account)
}

export function setVoice({ account }: Line, { brain = account.activeThread, voice }: Fields): void {
  if (typeof voice !== 'string') return
  const thread = threadNamed(brain)
  account.voices[thread] = voice
  announce(account, threadSettings(account, thread))
  announceDashboard(account)
}

export function setStatusVoice({ account }: Line, { on }: Fields): void {
  if (typeof on !== 'boolean') return
  account.statusVoiceOff = !on
  announceDashboard(account)
}

/** The empty name brings back the one that the computer gave. */
export function setAgentName({ account }: Line, { agentId, name }: Fields): void {
  const agent = agentsOf(account).find((row) => row.agentId === agentId)
  if (!agent || typeof name !== 'string') return
  account.agentNames[agent.agentId] = sanAgentName(name)
  announceDashboard(account)
}

export function setBrain({ account }: Line, frame: Fields): void {
  const brain = threadNamed(frame.brain)
  if (typeof frame.brain !== 'string' || !threadsOf(account).includes(brain)) return
  const agent = agentOfThread(account, brain)
  account.activeThread = brain
  announce(account, { type: FRAME.BRAIN_SWITCHED, brain, name: agent ? nameOfAgent(account, agent) : 'UVRA' })
  for (const line of linesOf(account)) sendFullHistory(line, brain)
}

/** Null gives the cloud assistant its own model back. */
export function setAssistantBrain({ account }: Line, { agentId }: Fields): void {
  const agent = agentsOf(account).find((row) => row.agentId === agentId)
  if (!agent && agentId !== null) return
  account.assistantAgentId = agent?.agentId
  announceDashboard(account)
}
