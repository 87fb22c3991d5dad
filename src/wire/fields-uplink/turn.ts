/** What a connector streams while its agent runs one turn, up to the one terminal frame: `final` or `error`. */

export const CONN_SESSION_FIELDS = Object.freeze(['type', 'taskId', 'sessionId'] as const)

/** Whole passages, for the log window. */
export const CONN_NARRATION_FIELDS = Object.freeze(['type', 'taskId', 'text', 'sys?'] as const)
/** The same words as they are typed. */
export const CONN_NARRATION_DELTA_FIELDS = Object.freeze(['type', 'taskId', 'text?', 'done?'] as const)
/** A sentence said in the middle of the work that belongs in the chat. */
export const CONN_NARRATION_COMMIT_FIELDS = Object.freeze(['type', 'taskId', 'text', 'handoff?', 'itemId?'] as const)
export const CONN_THINKING_FIELDS = Object.freeze(['type', 'taskId', 'text'] as const)

export const CONN_TOOL_FIELDS = Object.freeze([
  'type',
  'taskId',
  'name',
  'detail?',
  'toolName?',
  'toolInput?',
  'toolUseId?',
  'parentToolUseId?',
  'tokensIn?',
  'tokensOut?',
  'subagentType?',
] as const)
export const CONN_TOOL_RESULT_FIELDS = Object.freeze(['type', 'taskId', 'ok', 'text'] as const)
export const CONN_FILE_FIELDS = Object.freeze(['type', 'taskId', 'name', 'mime', 'size', 'dataB64'] as const)

/** Only `ctxUsage` measures the context: `usage` counts the cached prefix again with every tool call. */
export const CONN_FINAL_FIELDS = Object.freeze([
  'type',
  'taskId',
  'text',
  'usage?',
  'ctxUsage?',
  'model?',
  'modelReason?',
  'codeHealth?',
  'costUsd?',
  'turns?',
  'durationMs?',
  'incarnation?',
  'idempotencyKey?',
  'receipt?',
  'dispatchIncarnation?',
  'inputUuids?',
  'inputDropped?',
  'inputUncertain?',
  'narrationId?',
] as const)
export const CONN_ERROR_FIELDS = Object.freeze([
  'type',
  'taskId',
  'message',
  'code?',
  'detail?',
  'params?',
  'retryable?',
  'failClosed?',
  'busy?',
  'watchdog?',
  'agentKind?',
  'elapsedMs?',
  'lastProgressKind?',
  'lastUpdateAgeMs?',
  'lastAliveAgeMs?',
  'incarnation?',
  'idempotencyKey?',
  'receipt?',
  'dispatchIncarnation?',
  'inputUuids?',
  'inputDropped?',
  'inputUncertain?',
] as const)
