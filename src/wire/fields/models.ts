/** An agent's models and commands, its token usage, compaction and progress. */

export const SET_MODEL_FIELDS = Object.freeze(['type', 'brain', 'modelId'] as const)
export const SET_MODEL_RESULT_FIELDS = Object.freeze([
  'type',
  'brain',
  'modelId',
  'ok',
  'reason?',
  'actualModel?',
  'message?',
  'replyTo?',
] as const)
export const LIST_MODELS_FIELDS = Object.freeze(['type', 'agentId?', 'reqId?', 'refresh?'] as const)
export const MODELS_FIELDS = Object.freeze([
  'type',
  'items',
  'source?',
  'loading?',
  'reqId?',
  'agentId?',
  'status?',
  'checkedAt?',
] as const)
export const MODELS_STATUS = Object.freeze(['fresh', 'failed', 'timeout', 'unsupported', 'offline', 'cached'] as const)
export const MODEL_ITEM_FIELDS = Object.freeze(['id', 'name', 'available', 'configured', 'current?'] as const)
export const REFRESH_MODELS_FIELDS = Object.freeze(['type', 'reqId'] as const)

export const LIST_COMMANDS_FIELDS = Object.freeze(['type', 'brain?'] as const)
export const LIST_SLASH_COMMANDS_FIELDS = Object.freeze(['type', 'agentId?'] as const)
export const SLASH_COMMANDS_FIELDS = Object.freeze(['type', 'agentId?', 'items', 'source?', 'loading?'] as const)
export const SLASH_ITEM_FIELDS = Object.freeze(['cmd', 'desc', 'argHint?', 'aliases?'] as const)

/** The connector's leg; the `usage` that reaches the app is another record and has no list. */
export const USAGE_FIELDS = Object.freeze([
  'type',
  'taskId',
  'usage',
  'model',
  'modelReason?',
  'actualEffort?',
  'actualEffortSource?',
] as const)
export const COMPACT_FIELDS = Object.freeze(['type', 'brain?'] as const)
export const COMPACT_EVENT_FIELDS = Object.freeze([
  'type',
  'brain',
  'phase',
  'trigger',
  'reason?',
  'at?',
  'agentId?',
] as const)

export const GOAL_PROGRESS_FIELDS = Object.freeze([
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
] as const)
export const PROGRESS_EVENT_FIELDS = Object.freeze([
  'type',
  'taskId',
  'agent',
  'phase',
  'pct',
  'model',
  'elapsed',
  'status',
] as const)

/** The connector's copy lacks `agentId` and `kind`. */
export const AGENT_REJECTED_FIELDS = Object.freeze(['type', 'agentId?', 'kind?', 'reason', 'missing'] as const)
