/** What a client sends during a conversation, and its diagnostic reports. Here `brain` is always a thread. */

import { frozen } from '../frozen'

export const TEXT_FIELDS = frozen([
  'type',
  'text',
  'clientMessageId?',
  'brain?',
  'kind?',
  'clientCreatedAt?',
  'tz?',
  'quote?',
])
/** One file goes as `path`, `name` and `mime`, several as `files`. */
export const USER_FILE_FIELDS = frozen([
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
])
export const USER_FILE_ITEM_FIELDS = frozen(['path', 'name', 'mime'])

export const BARGE_IN_FIELDS = frozen(['type', 'brain?', 'why?'])
export const CALL_END_FIELDS = frozen(['type'])
export const UTTERANCE_GROUP_END_FIELDS = frozen(['type', 'utteranceGroupId', 'segs', 'brain?'])
export const PLAYBACK_DEAD_FIELDS = frozen(['type', 'brain'])

export const PING_FIELDS = frozen(['type'])
export const CLIENT_PRESENCE_FIELDS = frozen(['type', 'device', 'visible', 'view?'])

/** The two reports carry fixed names, counts and versions; never content, ids or device names. */
export const CLIENT_VOICE_ERROR_FIELDS = frozen([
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
])
export const CLIENT_VIEW_GAP_FIELDS = frozen(['type', 'surface', 'path', 'missing?', 'thread?', 'ver?'])
