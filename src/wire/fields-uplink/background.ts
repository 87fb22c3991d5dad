/** What an engine does beside a turn: helpers, extra turns, schedules, blocked steps, compaction. */

import { frozen } from '../frozen'

export const CONN_HELPER_FIELDS = frozen([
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
])
export const HELPER_KINDS = frozen(['agent', 'team', 'cmd'])
export const HELPER_STATES = frozen(['queued', 'running', 'done', 'failed', 'skipped', 'stopped', 'unknown'])
/** Counts for `lanes` and `phases`, characters otherwise. The connector cuts to these, and the cloud again. */
export const HELPER_CAPS = frozen({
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
export const CONN_HELPER_STOP_RESULT_FIELDS = frozen(['type', 'hid', 'status'])
export const CONN_AGENT_BG_RESULT_FIELDS = frozen(['type', 'taskId', 'status', 'summary', 'description', 'lost?'])
export const CONN_AGENT_FOLLOWUP_FIELDS = frozen(['type', 'taskId', 'text', 'model?', 'code?', 'detail?', 'sessionId?'])

export const CONN_SCHEDULE_OP_FIELDS = frozen([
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
])
export const SCHEDULE_OPS = frozen(['cron_set', 'cron_del', 'wake_set', 'wake_stop'])

export const CONN_PERM_DENIED_FIELDS = frozen(['type', 'taskId', 'tool', 'kind', 'reason', 'detail'])

export const CONN_AGENT_COMPACT_FIELDS = frozen([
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
])
/** "end": the task ended before the compaction had an outcome. */
export const AGENT_COMPACT_PHASES = frozen(['start', 'done', 'failed', 'end'])

export const CONN_AGENT_CTX_FIELDS = frozen(['type', 'taskId', 'total', 'max', 'auto?', 'cats'])
export const AGENT_CTX_KINDS = frozen(['used', 'free', 'buffer'])
export const AGENT_CTX_CAPS = frozen({ cats: 16, name: 40 })
