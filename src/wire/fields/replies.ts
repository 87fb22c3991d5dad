/** The road of every message: an input going up, what became of it in the queue, and the reply coming down. */

import { frozen } from '../frozen'

/** No frame: the identity of one input, carried by `audio_start` and, in part, by `text` and `user_file`. */
export const INPUT_ENVELOPE_FIELDS = frozen([
  'clientMessageId',
  'brain',
  'kind',
  'clientCreatedAt',
  'utteranceGroupId?',
])

export const AUDIO_START_FIELDS = frozen([
  'type',
  'clientMessageId',
  'brain',
  'kind',
  'clientCreatedAt',
  'utteranceGroupId?',
  'utteranceGroupEnd?',
  'files?',
  'filesFailed?',
  'filesFailedWhy?',
  'quote?',
])
export const AUDIO_END_FIELDS = frozen(['type', 'clientMessageId', 'silenceMs?'])
export const NEW_SESSION_FIELDS = frozen(['type', 'brain', 'clientMessageId'])
export const RECONCILE_STATE_FIELDS = frozen(['type', 'brain', 'clientMessageId'])
export const REPLY_ACK_FIELDS = frozen(['type', 'ids'])

export const TURN_QUEUED_FIELDS = frozen(['type', 'brain', 'position', 'at', 'cmid?', 'why?', 'reason?'])
/** Why an input was not handed into the running turn. */
export const TURN_QUEUED_WHY = frozen([
  'kind',
  'file',
  'slash',
  'long',
  'behind',
  'lane',
  'off',
  'starting',
  'rejected',
  'timeout',
  'not_read',
])
export const TURN_MERGED_INTO_RUNNING_FIELDS = frozen(['type', 'brain', 'n', 'at', 'cmid?', 'stage?'])
export const TURN_MERGED_STAGE = frozen(['handed', 'read'])
export const TURN_INPUT_READ_FIELDS = frozen(['type', 'brain', 'cmid', 'at'])
export const TURN_INPUT_STOPPED_FIELDS = frozen(['type', 'brain', 'cmid', 'at'])
export const TURN_INPUT_UNCERTAIN_FIELDS = frozen(['type', 'brain', 'cmid', 'at'])

export const QUEUE_RECALL_FIELDS = frozen(['type', 'brain', 'cmid'])
export const QUEUE_EDIT_FIELDS = frozen(['type', 'brain', 'cmid', 'text'])
export const QUEUE_NOW_FIELDS = frozen(['type', 'brain', 'cmid'])
export const QUEUE_OP_RESULT_FIELDS = frozen(['type', 'op', 'brain', 'cmid', 'ok', 'reason?', 'note?'])
export const QUEUE_OPS = frozen(['recall', 'edit', 'now'])
export const QUEUE_OP_REJECT_REASONS = frozen([
  'bad_frame',
  'rate_limited',
  'not_queued',
  'handed',
  'busy',
  'not_editable',
])
/** "next": moved to the head of the queue, but not into the running turn. */
export const QUEUE_OP_NOTES = frozen(['next'])

export const STT_FIELDS = frozen(['type', 'text', 'voiceUrl', 'brain?', 'clientMessageId?'])
export const REPLY_START_FIELDS = frozen(['type', 'turn', 'brain', 'replyTo?'])
export const CCTEXT_FIELDS = frozen(['type', 'text', 'brain', 'turn?', 'replyTo?'])
export const VOICE_PCM_BEGIN_FIELDS = frozen(['type', 'turn', 'seq', 'rate', 'text', 'brain', 'replyTo?', 'rid?'])
export const VOICE_CHUNK_FIELDS = frozen(['type', 'turn', 'seq', 'url', 'text', 'brain', 'replyTo?', 'durSec?'])
export const VOICE_END_FIELDS = frozen(['type', 'turn', 'text', 'brain', 'replyTo?', 'rid?'])
export const DOING_FIELDS = frozen(['type', 'text', 'brain', 'replyTo?'])
export const FILE_FIELDS = frozen(['type', 'url', 'name', 'mime', 'brain', 'replyTo?'])
export const REPLY_END_FIELDS = frozen(['type', 'turn', 'brain', 'replyTo?'])
