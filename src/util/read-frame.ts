/**
 * The one reader of what comes down the line. A field's name has one type in all frames, so one table serves them all:
 * whoever begins to act on another field names it here. The dashboard's rows have their reader in `agent-normalize`.
 */

import type { DownFrame } from '@/wire/types'
import { ENTRY } from './hist-entry'
import { isRecord, parseJson } from './read'
import { each, id, listOf, number, recordOf, type Shape, text } from './shape'

/** Whole or not at all: a thread that is missing from it counts as never cleared. */
const epochs: Shape = (value) => isRecord(value) && Object.values(value).every(number)

/** Without these a frame would be taken for the open thread's, and land in the wrong conversation. */
const ADDRESS = ['brain', 'agentId']

/** Here `brain` may be a whole member, not the name of a thread. */
const MEMBER_ANSWERS = ['brain_added', 'brain_updated', 'brain_removed']

const FRAME_SHAPE = recordOf(
  {
    ...each(text, 'brain cmid clientMessageId inputId replyTo rid uid ep floor'),
    ...each(text, 'text url voiceUrl name mime kind activity task voice model level agentKind'),
    ...each(text, 'op action stage why reason note error where msg'),
    ...each(id, 'agentId agent computerId instanceId turn'),
    ...each(number, 'rs ts at startedAt statusAt position n resetEpoch'),
    ...each(listOf(ENTRY), 'entries removed'),
    urls: listOf(text),
    resetEpochs: epochs,
    assistantBrain: recordOf({ agentId: id }),
  },
  ADDRESS,
)

/** Null for what is no frame, or does not say properly whom it is for. */
export function readFrame(data: unknown): DownFrame | null {
  const parsed = typeof data === 'string' ? parseJson(data) : null
  return isFrame(parsed) ? parsed : null
}

function isFrame(value: unknown): value is DownFrame {
  if (!isRecord(value) || typeof value.type !== 'string') return false
  return MEMBER_ANSWERS.includes(value.type) || FRAME_SHAPE(value)
}
