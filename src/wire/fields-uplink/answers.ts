/** A connector's acknowledgements, its answers to the cloud's questions, and its upkeep frames. */

import { frozen } from '../frozen'

export const CONN_TASK_ACK_FIELDS = frozen(['type', 'taskId', 'dedup?', 'attemptId?', 'idempotencyKey?'])

export const CONN_TASK_INPUT_ACK_FIELDS = frozen(['type', 'taskId', 'uuid', 'status', 'reason?'])
/** There is no "dropped": only the turn's terminal frame says which messages went unread. */
export const TASK_INPUT_ACK_STATUS = frozen(['accepted', 'folded', 'rejected'])
export const TASK_INPUT_REJECT_REASONS = frozen([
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
])

/** Sent by connectors up to version 227 only. */
export const CONN_TASK_WAIT_FIELDS = frozen(['type', 'taskId', 'state', 'behind?'])
export const TASK_WAIT_STATES = frozen(['waiting', 'started'])

export const CONN_MODELS_REFRESHED_FIELDS = frozen(['type', 'reqId', 'ok', 'checkedAt?'])
export const CONN_TASK_PROBE_RESULT_FIELDS = frozen(['type', 'requestId', 'tasks', 'at'])
export const TASK_PROBE_TASK_FIELDS = frozen([
  'taskId',
  'running',
  'processAlive',
  'startedAt',
  'lastEventAt',
  'lastEventKind',
  'lastEventName',
  'lastAliveAt',
])
export const CONN_DIFF_RESULT_FIELDS = frozen(['type', 'reqId', 'items'])
export const CONN_RECEIPT_RESULT_FIELDS = frozen(['type', 'reqId', 'idemKey?', 'executed', 'attempts', 'error?'])
/** Must hold every name of `SET_COMPUTER_AGENT_RESULT_FIELDS`. */
export const CONN_SET_COMPUTER_AGENT_RESULT_FIELDS = frozen([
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
])

export const CONN_MAILBOX_BATCH_FIELDS = frozen(['type', 'batchId', 'items', 'dropped?'])
export const CONN_PROACTIVE_TURN_REQUEST_FIELDS = frozen([
  'type',
  'requestId',
  'messageId',
  'mailAgentId?',
  'agentKind',
  'instanceId',
  'from',
  'subject',
  'bodyMd',
])
export const CONN_AGENT_SELF_NAME_FIELDS = frozen(['type', 'name'])
