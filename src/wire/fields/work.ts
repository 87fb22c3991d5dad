/** An agent at work as the apps see it: tools, narration, background helpers, mail, questions, the end of a turn. */

import { frozen } from '../frozen'

export const AGENT_TOOL_EVENT_FIELDS = frozen([
  'type',
  'agentId',
  'seq',
  'label',
  'at',
  'toolName?',
  'toolInput?',
  'toolUseId?',
  'parentToolUseId?',
  'subagentType?',
  'tokensIn?',
  'tokensOut?',
  'model?',
])
export const TASK_LOG_FIELDS = frozen(['type', 'agentId', 'seq', 'kind', 'text', 'at', 'turn?'])
export const NARRATION_DELTA_FIELDS = frozen(['type', 'agentId', 'seq', 'text', 'done?', 'at'])
export const AGENT_DONE_FIELDS = frozen([
  'type',
  'agentId',
  'ok',
  'reason?',
  'cancelled?',
  'tokensIn?',
  'tokensOut?',
  'cacheRead?',
  'cacheCreate?',
  'costUsd?',
  'turns?',
  'durationMs?',
  'incarnation?',
  'at?',
  'chat?',
])

export const AGENT_HELPER_FIELDS = frozen([
  'type',
  'agentId',
  'hid',
  'kind',
  'name',
  'state',
  'at',
  'startAt?',
  'endAt?',
  'model?',
  'toolUseId?',
  'phases?',
  'lanes?',
  'lanesTotal?',
  'report?',
])
/** "unknown": no end signal arrived; the helper may or may not have finished. */
export const AGENT_HELPER_STATES = frozen(['queued', 'running', 'done', 'failed', 'skipped', 'stopped', 'unknown'])
export const AGENT_HELPERS_SYNC_FIELDS = frozen(['type', 'items', 'at'])
/** The sender trims to both, starting with the helpers that ended longest ago. */
export const AGENT_HELPERS_SYNC_CAP = 60
export const AGENT_HELPERS_SYNC_BYTES = 65_536
export const AGENT_BG_DONE_FIELDS = frozen(['type', 'agentId', 'status', 'description?', 'summary?', 'at'])

export const HELPER_STOP_FIELDS = frozen(['type', 'agentId', 'hid'])
export const HELPER_STOP_CONN_FIELDS = frozen(['type', 'hid'])
export const HELPER_STOP_RESULT_FIELDS = frozen(['type', 'agentId', 'hid', 'status', 'reason?'])
/** "rejected" is the cloud's own; the other four come from the connector. */
export const HELPER_STOP_STATUS = frozen(['stopped', 'ended', 'not_found', 'failed', 'rejected'])
export const HELPER_STOP_REJECT_REASONS = frozen(['bad_frame', 'rate_limited', 'offline', 'unsupported'])

export const DISPATCH_TO_AGENT_FIELDS = frozen(['type', 'agentId?', 'task', 'capability?', 'computerId?', 'reqId?'])
export const DISPATCH_CANCEL_FIELDS = frozen(['type', 'reqId'])
export const TASK_QUEUE_FIELDS = frozen([
  'type',
  'i',
  'total',
  'status',
  'task?',
  'computer?',
  'assignee?',
  'orderId?',
  'parentOrderId?',
  'depth?',
  'attempt?',
  'agentKind?',
  'startAt?',
  'endAt?',
  'tokens?',
  'note?',
  'ahead?',
  'at',
])

export const AGENT_MESSAGE_FIELDS = frozen([
  'type',
  'messageId',
  'from',
  'to',
  'subject',
  'preview',
  'at',
  'kind?',
  'threadId?',
  'agentId?',
  'computerId?',
])
export const AGENT_ACK_FIELDS = frozen([
  'type',
  'messageId',
  'from',
  'text',
  'at',
  'ackKind?',
  'to?',
  'threadId?',
  'agentId?',
  'computerId?',
])

export const ULTRA_ASK_HUMAN_FIELDS = frozen(['type', 'reqId', 'question', 'kind'])
/** Only the boolean true allows. */
export const ULTRA_HUMAN_DECISION_FIELDS = frozen(['type', 'reqId', 'allow'])
