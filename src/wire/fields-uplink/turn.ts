/** What a connector streams while its agent runs one turn, up to the one terminal frame: `final` or `error`. */

import { frozen } from '../frozen'

export const CONN_SESSION_FIELDS = frozen(['type', 'taskId', 'sessionId'])

/** Whole passages, for the log window. */
export const CONN_NARRATION_FIELDS = frozen(['type', 'taskId', 'text', 'sys?'])
/** The same words as they are typed. */
export const CONN_NARRATION_DELTA_FIELDS = frozen(['type', 'taskId', 'text?', 'done?'])
/** A sentence said in the middle of the work that belongs in the chat. */
export const CONN_NARRATION_COMMIT_FIELDS = frozen(['type', 'taskId', 'text', 'handoff?', 'itemId?'])
export const CONN_THINKING_FIELDS = frozen(['type', 'taskId', 'text'])

export const CONN_TOOL_FIELDS = frozen([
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
])
export const CONN_TOOL_RESULT_FIELDS = frozen(['type', 'taskId', 'ok', 'text'])
export const CONN_FILE_FIELDS = frozen(['type', 'taskId', 'name', 'mime', 'size', 'dataB64'])

/** Only `ctxUsage` measures the context: `usage` counts the cached prefix again with every tool call. */
export const CONN_FINAL_FIELDS = frozen([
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
])
export const CONN_ERROR_FIELDS = frozen([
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
])
