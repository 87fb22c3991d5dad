/** The road of every message: an input going up, what became of it in the queue, and the reply coming down. */

/** No frame: the identity of one input, carried by `audio_start` and, in part, by `text` and `user_file`. */
export const INPUT_ENVELOPE_FIELDS = Object.freeze([
  'clientMessageId',
  'brain',
  'kind',
  'clientCreatedAt',
  'utteranceGroupId?',
] as const)

export const AUDIO_START_FIELDS = Object.freeze([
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
] as const)
export const AUDIO_END_FIELDS = Object.freeze(['type', 'clientMessageId', 'silenceMs?'] as const)
export const NEW_SESSION_FIELDS = Object.freeze(['type', 'brain', 'clientMessageId'] as const)
export const RECONCILE_STATE_FIELDS = Object.freeze(['type', 'brain', 'clientMessageId'] as const)
export const REPLY_ACK_FIELDS = Object.freeze(['type', 'ids'] as const)

export const TURN_QUEUED_FIELDS = Object.freeze([
  'type',
  'brain',
  'position',
  'at',
  'cmid?',
  'why?',
  'reason?',
] as const)
/** Why an input was not handed into the running turn. */
export const TURN_QUEUED_WHY = Object.freeze([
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
] as const)
export const TURN_MERGED_INTO_RUNNING_FIELDS = Object.freeze(['type', 'brain', 'n', 'at', 'cmid?', 'stage?'] as const)
export const TURN_MERGED_STAGE = Object.freeze(['handed', 'read'] as const)
export const TURN_INPUT_READ_FIELDS = Object.freeze(['type', 'brain', 'cmid', 'at'] as const)
export const TURN_INPUT_STOPPED_FIELDS = Object.freeze(['type', 'brain', 'cmid', 'at'] as const)
export const TURN_INPUT_UNCERTAIN_FIELDS = Object.freeze(['type', 'brain', 'cmid', 'at'] as const)

export const QUEUE_RECALL_FIELDS = Object.freeze(['type', 'brain', 'cmid'] as const)
export const QUEUE_EDIT_FIELDS = Object.freeze(['type', 'brain', 'cmid', 'text'] as const)
export const QUEUE_NOW_FIELDS = Object.freeze(['type', 'brain', 'cmid'] as const)
export const QUEUE_OP_RESULT_FIELDS = Object.freeze(['type', 'op', 'brain', 'cmid', 'ok', 'reason?', 'note?'] as const)
export const QUEUE_OPS = Object.freeze(['recall', 'edit', 'now'] as const)
export const QUEUE_OP_REJECT_REASONS = Object.freeze([
  'bad_frame',
  'rate_limited',
  'not_queued',
  'handed',
  'busy',
  'not_editable',
] as const)
/** "next": moved to the head of the queue, but not into the running turn. */
export const QUEUE_OP_NOTES = Object.freeze(['next'] as const)

export const STT_FIELDS = Object.freeze(['type', 'text', 'voiceUrl', 'brain?', 'clientMessageId?'] as const)
export const REPLY_START_FIELDS = Object.freeze(['type', 'turn', 'brain', 'replyTo?'] as const)
export const CCTEXT_FIELDS = Object.freeze(['type', 'text', 'brain', 'turn?', 'replyTo?'] as const)
export const VOICE_PCM_BEGIN_FIELDS = Object.freeze([
  'type',
  'turn',
  'seq',
  'rate',
  'text',
  'brain',
  'replyTo?',
  'rid?',
] as const)
export const VOICE_CHUNK_FIELDS = Object.freeze([
  'type',
  'turn',
  'seq',
  'url',
  'text',
  'brain',
  'replyTo?',
  'durSec?',
] as const)
export const VOICE_END_FIELDS = Object.freeze(['type', 'turn', 'text', 'brain', 'replyTo?', 'rid?'] as const)
export const DOING_FIELDS = Object.freeze(['type', 'text', 'brain', 'replyTo?'] as const)
export const FILE_FIELDS = Object.freeze(['type', 'url', 'name', 'mime', 'brain', 'replyTo?'] as const)
export const REPLY_END_FIELDS = Object.freeze(['type', 'turn', 'brain', 'replyTo?'] as const)
