/** A connector's acknowledgements, its answers to the cloud's questions, and its upkeep frames. */

export const CONN_TASK_ACK_FIELDS = Object.freeze([
  'type',
  'taskId',
  'dedup?',
  'attemptId?',
  'idempotencyKey?',
] as const)

export const CONN_TASK_INPUT_ACK_FIELDS = Object.freeze(['type', 'taskId', 'uuid', 'status', 'reason?'] as const)
/** There is no "dropped": only the turn's terminal frame says which messages went unread. */
export const TASK_INPUT_ACK_STATUS = Object.freeze(['accepted', 'folded', 'rejected'] as const)
export const TASK_INPUT_REJECT_REASONS = Object.freeze([
  'bad_frame',
  'bad_text',
  'no_task',
  'not_live',
  'closed',
  'too_many',
  'connector_updating',
  'bad_input',
  'too_long',
  'bad_file',
] as const)

/** Sent by connectors up to version 227 only. */
export const CONN_TASK_WAIT_FIELDS = Object.freeze(['type', 'taskId', 'state', 'behind?'] as const)
export const TASK_WAIT_STATES = Object.freeze(['waiting', 'started'] as const)

export const CONN_MODELS_REFRESHED_FIELDS = Object.freeze(['type', 'reqId', 'ok', 'checkedAt?'] as const)
export const CONN_TASK_PROBE_RESULT_FIELDS = Object.freeze(['type', 'requestId', 'tasks', 'at'] as const)
export const TASK_PROBE_TASK_FIELDS = Object.freeze([
  'taskId',
  'running',
  'processAlive',
  'startedAt',
  'lastEventAt',
  'lastEventKind',
  'lastEventName',
  'lastAliveAt',
] as const)
export const CONN_DIFF_RESULT_FIELDS = Object.freeze(['type', 'reqId', 'items'] as const)
export const CONN_RECEIPT_RESULT_FIELDS = Object.freeze([
  'type',
  'reqId',
  'idemKey?',
  'executed',
  'attempts',
  'error?',
] as const)
/** Must hold every name of `SET_COMPUTER_AGENT_RESULT_FIELDS`. */
export const CONN_SET_COMPUTER_AGENT_RESULT_FIELDS = Object.freeze([
  'type',
  'computerId',
  'agentKind',
  'action',
  'ok',
  'error?',
  'note?',
  'instanceId?',
  'reqId?',
  'permDeferred?',
  'url?',
  'userCode?',
] as const)

export const CONN_MAILBOX_BATCH_FIELDS = Object.freeze(['type', 'batchId', 'items', 'dropped?'] as const)
export const CONN_PROACTIVE_TURN_REQUEST_FIELDS = Object.freeze([
  'type',
  'requestId',
  'messageId',
  'mailAgentId?',
  'agentKind',
  'instanceId',
  'from',
  'subject',
  'bodyMd',
] as const)
export const CONN_AGENT_SELF_NAME_FIELDS = Object.freeze(['type', 'name'] as const)
