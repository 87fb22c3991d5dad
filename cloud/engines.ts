/** How the engines are set: the model and the depth of a thread. */

import { asText } from '@/util/read'
import { table } from '@/util/table'
import { FRAME } from '@/wire/frames'
import type { AgentRow, ModelItem, ModelReason } from '@/wire/types'
import { announceDashboard } from './dashboard'
import type { Fields } from './service'
import { threadSettings } from './settings'
import { announce, type Line } from './socket/line'
import { ASSISTANT, agentOfThread, agentsOf, threadNamed } from './store'

/**
 * One to 80 letters, digits, underscores, dots, colons, slashes or hyphens. A space or an empty
 * name does not pass.
 */
const MODEL_NAME = /^[\w.:/-]{1,80}$/

/**
 * The order counts: the first model of each engine is its default, and the one marked
 * `configured`.
 */
const CATALOGUES = table<ModelItem[]>({
  'claude-code': [
    { id: 'claude-opus-4-5', name: 'Opus 4.5', available: true, configured: true },
    { id: 'claude-sonnet-4-5', name: 'Sonnet 4.5', available: true, configured: false },
    { id: 'claude-haiku-4-5', name: 'Haiku 4.5', available: true, configured: false },
  ],
  codex: [
    { id: 'gpt-5-codex', name: 'GPT-5 Codex', available: true, configured: true },
    { id: 'gpt-5', name: 'GPT-5', available: true, configured: false },
    { id: 'gpt-5-mini', name: 'GPT-5 mini', available: true, configured: false },
  ],
})

/**
 * An engine without a catalogue gives the empty string.
 */
export function defaultModelOf(agentKind: string): string {
  return CATALOGUES[agentKind]?.[0]?.id ?? ''
}

/**
 * Only the line that asked gets the answer. An agent that is unknown or offline gives an empty
 * list, and the status tells that apart from an online engine without a catalogue, which is
 * `fresh`. Without a textual `reqId`, `receipt` is false and spreads to nothing.
 */
export function listModels({ account, send }: Line, { agentId, reqId }: Fields): void {
  const agent = agentsOf(account).find((row) => row.agentId === agentId)
  const items = agent?.online ? (CATALOGUES[agent.agentKind] ?? []) : []
  const receipt = typeof reqId === 'string' && ({ reqId, status: agent?.online ? 'fresh' : 'offline' } as const)
  send({ type: FRAME.MODELS, items, source: 'connector', agentId: asText(agentId) || undefined, ...receipt })
}

/** The empty id gives the thread its connector's default back. */
export function setModel({ account }: Line, frame: Fields): void {
  const brain = threadNamed(frame.brain)
  const agent = agentOfThread(account, brain)
  const { modelId } = frame
  if (!agent || typeof modelId !== 'string') return
  const reason = whyNot(agent, modelId)
  const outcome = reason ? { ok: false, reason } : { ok: true, actualModel: modelId }
  // All lines of the account hear the outcome, a refusal too, and they hear it before the
  // dashboard that shows the change.
  announce(account, { type: FRAME.SET_MODEL_RESULT, brain, modelId, ...outcome })
  if (reason) return
  // The choice and its effect are kept apart: after an empty id `selectedModel` stays empty, while
  // `model` names the default.
  agent.selectedModel = modelId
  agent.model = modelId || defaultModelOf(agent.agentKind)
  announceDashboard(account)
}

/**
 * Other threads take any text as their depth, and the whole account is told. The assistant's level
 * is checked first, and its receipt goes only to the line that asked.
 */
export function setMode({ account, send }: Line, { brain, level, reqId }: Fields): void {
  if (typeof level !== 'string') return
  const thread = threadNamed(brain)
  if (thread !== ASSISTANT) {
    account.depths[thread] = level
    announce(account, threadSettings(account, thread))
    return
  }
  const receipt = { type: FRAME.MODE, brain: thread, reqId: asText(reqId) }
  const { supported, revision, default: usual } = account.assistantEffort
  // `auto` passes without being in `supported`; it is kept as the choice, while `actual` becomes
  // the default. Each accepted level raises the revision by one, even when it is the same as
  // before; a refused one leaves it alone.
  if (level !== 'auto' && !supported.includes(level)) {
    send({ ...receipt, effortOk: false })
    return
  }
  const actual = level === 'auto' ? usual : level
  const assistantEffort = { supported, default: usual, choice: level, revision: revision + 1, actual }
  account.assistantEffort = assistantEffort
  send({ ...receipt, effortOk: true, effortChoice: level, effortRevision: revision + 1, assistantEffort })
  announceDashboard(account)
}

/** A name that was typed by hand passes when it is of the engine's own family. */
function whyNot({ agentKind }: AgentRow, modelId: string): ModelReason | undefined {
  // This comes before the pattern, which would refuse the empty id.
  if (!modelId) return undefined
  if (!MODEL_NAME.test(modelId)) return 'sanitize_rejected'
  // The family is what stands before the first hyphen: `gpt-5-mini` gives `gpt`, so codex takes
  // any well-formed `gpt-…` name, listed or not, and refuses `claude-opus-4-5`.
  const familyOf = (id: string) => id.split('-')[0]
  return familyOf(modelId) === familyOf(defaultModelOf(agentKind)) ? undefined : 'model_not_supported'
}
