/** An agent's models and commands, its token usage, compaction and progress. */

import { frozen } from '../frozen'

export const SET_MODEL_FIELDS = frozen(['type', 'brain', 'modelId'])
export const SET_MODEL_RESULT_FIELDS = frozen([
  'type',
  'brain',
  'modelId',
  'ok',
  'reason?',
  'actualModel?',
  'message?',
  'replyTo?',
])
export const LIST_MODELS_FIELDS = frozen(['type', 'agentId?', 'reqId?', 'refresh?'])
export const MODELS_FIELDS = frozen([
  'type',
  'items',
  'source?',
  'loading?',
  'reqId?',
  'agentId?',
  'status?',
  'checkedAt?',
])
export const MODELS_STATUS = frozen(['fresh', 'failed', 'timeout', 'unsupported', 'offline', 'cached'])
export const MODEL_ITEM_FIELDS = frozen(['id', 'name', 'available', 'configured', 'current?'])
export const REFRESH_MODELS_FIELDS = frozen(['type', 'reqId'])

export const LIST_COMMANDS_FIELDS = frozen(['type', 'brain?'])
export const LIST_SLASH_COMMANDS_FIELDS = frozen(['type', 'agentId?'])
export const SLASH_COMMANDS_FIELDS = frozen(['type', 'agentId?', 'items', 'source?', 'loading?'])
export const SLASH_ITEM_FIELDS = frozen(['cmd', 'desc', 'argHint?', 'aliases?'])

/** The connector's leg; the `usage` that reaches the app is another record and has no list. */
export const USAGE_FIELDS = frozen([
  'type',
  'taskId',
  'usage',
  'model',
  'modelReason?',
  'actualEffort?',
  'actualEffortSource?',
])
export const COMPACT_FIELDS = frozen(['type', 'brain?'])
export const COMPACT_EVENT_FIELDS = frozen(['type', 'brain', 'phase', 'trigger', 'reason?', 'at?', 'agentId?'])

export const GOAL_PROGRESS_FIELDS = frozen([
  'type',
  'taskId',
  'goalId',
  'steps',
  'wave',
  'passed',
  'total',
  'pct',
  'status',
  'stopReason?',
])
export const PROGRESS_EVENT_FIELDS = frozen(['type', 'taskId', 'agent', 'phase', 'pct', 'model', 'elapsed', 'status'])

/** The connector's copy lacks `agentId` and `kind`. */
export const AGENT_REJECTED_FIELDS = frozen(['type', 'agentId?', 'kind?', 'reason', 'missing'])
