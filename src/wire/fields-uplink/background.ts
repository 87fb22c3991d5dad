/** What an engine does beside a turn: helpers, extra turns, schedules, blocked steps, compaction. */

export const CONN_HELPER_FIELDS = Object.freeze([
  'type',
  'taskId',
  'hid',
  'seq',
  'kind',
  'name',
  'state',
  'runMs?',
  'durMs?',
  'model?',
  'toolUseId?',
  'phases?',
  'lanes?',
  'lanesTotal?',
  'report?',
  'complete?',
] as const)
export const HELPER_KINDS = Object.freeze(['agent', 'team', 'cmd'] as const)
export const HELPER_STATES = Object.freeze([
  'queued',
  'running',
  'done',
  'failed',
  'skipped',
  'stopped',
  'unknown',
] as const)
/** Counts for `lanes` and `phases`, characters otherwise. The connector cuts to these, and the cloud again. */
export const HELPER_CAPS = Object.freeze({
  hid: 40,
  name: 120,
  label: 60,
  phaseTitle: 40,
  result: 300,
  report: 600,
  model: 64,
  toolUseId: 64,
  lanes: 40,
  phases: 12,
})
export const CONN_HELPER_STOP_RESULT_FIELDS = Object.freeze(['type', 'hid', 'status'] as const)
export const CONN_AGENT_BG_RESULT_FIELDS = Object.freeze([
  'type',
  'taskId',
  'status',
  'summary',
  'description',
  'lost?',
] as const)
export const CONN_AGENT_FOLLOWUP_FIELDS = Object.freeze([
  'type',
  'taskId',
  'text',
  'model?',
  'code?',
  'detail?',
  'sessionId?',
] as const)

export const CONN_SCHEDULE_OP_FIELDS = Object.freeze([
  'type',
  'taskId',
  'op',
  'id?',
  'cron?',
  'prompt?',
  'recurring?',
  'human?',
  'delaySeconds?',
  'at?',
  'reason?',
] as const)
export const SCHEDULE_OPS = Object.freeze(['cron_set', 'cron_del', 'wake_set', 'wake_stop'] as const)

export const CONN_PERM_DENIED_FIELDS = Object.freeze(['type', 'taskId', 'tool', 'kind', 'reason', 'detail'] as const)

export const CONN_AGENT_COMPACT_FIELDS = Object.freeze([
  'type',
  'taskId',
  'phase',
  'trigger?',
  'preTokens?',
  'postTokens?',
  'detail?',
  'compactSeq?',
  'code?',
  'errorDetail?',
] as const)
/** "end": the task ended before the compaction had an outcome. */
export const AGENT_COMPACT_PHASES = Object.freeze(['start', 'done', 'failed', 'end'] as const)

export const CONN_AGENT_CTX_FIELDS = Object.freeze(['type', 'taskId', 'total', 'max', 'auto?', 'cats'] as const)
export const AGENT_CTX_KINDS = Object.freeze(['used', 'free', 'buffer'] as const)
export const AGENT_CTX_CAPS = Object.freeze({ cats: 16, name: 40 })
