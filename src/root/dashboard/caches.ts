/** What a dashboard says of each thread, filed by thread. A field that it leaves out keeps its last value. */

import { MODEL_ID_MAX_CHARS } from '@/app/brain-settings'
import { activeBrain } from '@/app/thread'
import { agentThread } from '@/util/brain-id'
import { asText, isRecord } from '@/util/read'
import type { AgentRow, Dashboard, EngineQuota } from '@/wire/types'
import { effortByBrain, modelDefByBrain, modelSelByBrain, quotaByBrain, unavailByBrain, usageByBrain } from '../state'

export function fileAgentRow(row: AgentRow): void {
  if (!row.agentId) return
  const key = agentThread(row.agentId)
  const { unavailable, effort, model } = row.capabilities ?? {}
  if (row.usage) usageByBrain[key] = row.usage
  if ('quota' in row) quotaByBrain[key] = row.quota || null
  if (Array.isArray(unavailable)) unavailByBrain[key] = unavailable
  if (Array.isArray(effort?.supported)) effortByBrain[key] = effort
  if (typeof row.selectedModel === 'string') modelSelByBrain[key] = row.selectedModel.slice(0, MODEL_ID_MAX_CHARS)

  // The one exception: a default that is no longer reported must not stay on screen as if it were current.
  const defaultModel = asText(model?.defaultModel).slice(0, MODEL_ID_MAX_CHARS)
  if (defaultModel) modelDefByBrain[key] = defaultModel
  else delete modelDefByBrain[key]
}

export function fileAccountFigures(dash: Dashboard): void {
  if (dash.usage) usageByBrain[dash.usage.brain || activeBrain] = dash.usage
  if ('quotaAccount' in dash || 'quota' in dash) quotaByBrain.assistant = accountQuota(dash)
}

/** The subscription of an engine on some computer is never shown as the account's. */
function accountQuota({ quotaAccount, quota }: Dashboard): EngineQuota | null {
  if (quotaAccount && isRecord(quotaAccount)) return quotaAccount
  if (!quota || quota.kind === 'sub' || (quota.uni && quota.uni.scope !== 'account')) return null
  return isRecord(quota) ? quota : null
}
