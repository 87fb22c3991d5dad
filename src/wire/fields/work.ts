/** An agent at work as the apps see it: tools, narration, background helpers, mail, questions, the end of a turn. */

export const AGENT_TOOL_EVENT_FIELDS = Object.freeze([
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
] as const)
export const TASK_LOG_FIELDS = Object.freeze(['type', 'agentId', 'seq', 'kind', 'text', 'at', 'turn?'] as const)
export const NARRATION_DELTA_FIELDS = Object.freeze(['type', 'agentId', 'seq', 'text', 'done?', 'at'] as const)
export const AGENT_DONE_FIELDS = Object.freeze([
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
] as const)

export const AGENT_HELPER_FIELDS = Object.freeze([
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
] as const)
/** "unknown": no end signal arrived; the helper may or may not have finished. */
export const AGENT_HELPER_STATES = Object.freeze([
  'queued',
  'running',
  'done',
  'failed',
  'skipped',
  'stopped',
  'unknown',
] as const)
export const AGENT_HELPERS_SYNC_FIELDS = Object.freeze(['type', 'items', 'at'] as const)
/** The sender trims to both, starting with the helpers that ended longest ago. */
export const AGENT_HELPERS_SYNC_CAP = 60
export const AGENT_HELPERS_SYNC_BYTES = 65_536
export const AGENT_BG_DONE_FIELDS = Object.freeze([
  'type',
  'agentId',
  'status',
  'description?',
  'summary?',
  'at',
] as const)

export const HELPER_STOP_FIELDS = Object.freeze(['type', 'agentId', 'hid'] as const)
export const HELPER_STOP_CONN_FIELDS = Object.freeze(['type', 'hid'] as const)
export const HELPER_STOP_RESULT_FIELDS = Object.freeze(['type', 'agentId', 'hid', 'status', 'reason?'] as const)
/** "rejected" is the cloud's own; the other four come from the connector. */
export const HELPER_STOP_STATUS = Object.freeze(['stopped', 'ended', 'not_found', 'failed', 'rejected'] as const)
export const HELPER_STOP_REJECT_REASONS = Object.freeze([
  'bad_frame',
  'rate_limited',
  'offline',
  'unsupported',
] as const)

export const DISPATCH_TO_AGENT_FIELDS = Object.freeze([
  'type',
  'agentId?',
  'task',
  'capability?',
  'computerId?',
  'reqId?',
] as const)
export const DISPATCH_CANCEL_FIELDS = Object.freeze(['type', 'reqId'] as const)
export const TASK_QUEUE_FIELDS = Object.freeze([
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
] as const)

export const AGENT_MESSAGE_FIELDS = Object.freeze([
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
] as const)
export const AGENT_ACK_FIELDS = Object.freeze([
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
] as const)

export const ULTRA_ASK_HUMAN_FIELDS = Object.freeze(['type', 'reqId', 'question', 'kind'] as const)
/** Only the boolean true allows. */
export const ULTRA_HUMAN_DECISION_FIELDS = Object.freeze(['type', 'reqId', 'allow'] as const)
