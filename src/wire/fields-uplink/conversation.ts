/** What a client sends during a conversation, and its diagnostic reports. Here `brain` is always a thread. */

export const TEXT_FIELDS = Object.freeze([
  'type',
  'text',
  'clientMessageId?',
  'brain?',
  'kind?',
  'clientCreatedAt?',
  'tz?',
  'quote?',
] as const)
/** One file goes as `path`, `name` and `mime`, several as `files`. */
export const USER_FILE_FIELDS = Object.freeze([
  'type',
  'path?',
  'files?',
  'name?',
  'mime?',
  'caption?',
  'clientMessageId?',
  'brain?',
  'capture?',
  'tz?',
] as const)
export const USER_FILE_ITEM_FIELDS = Object.freeze(['path', 'name', 'mime'] as const)

export const BARGE_IN_FIELDS = Object.freeze(['type', 'brain?', 'why?'] as const)
export const CALL_END_FIELDS = Object.freeze(['type'] as const)
export const UTTERANCE_GROUP_END_FIELDS = Object.freeze(['type', 'utteranceGroupId', 'segs', 'brain?'] as const)
export const PLAYBACK_DEAD_FIELDS = Object.freeze(['type', 'brain'] as const)

export const PING_FIELDS = Object.freeze(['type'] as const)
export const CLIENT_PRESENCE_FIELDS = Object.freeze(['type', 'device', 'visible', 'view?'] as const)

/** The two reports carry fixed names, counts and versions; never content, ids or device names. */
export const CLIENT_VOICE_ERROR_FIELDS = Object.freeze([
  'type',
  'kind',
  'mode',
  'ctxState?',
  'ua?',
  'ver?',
  'name?',
  'hasStream?',
  'buf?',
  'samples?',
  'peak?',
  'step?',
  'detail?',
  'terminal_reason?',
  'last_failure_stage?',
  'retry_count?',
  'generation?',
  'foreground?',
  'engine_running?',
  'session_active?',
  'interrupted?',
] as const)
export const CLIENT_VIEW_GAP_FIELDS = Object.freeze(['type', 'surface', 'path', 'missing?', 'thread?', 'ver?'] as const)
