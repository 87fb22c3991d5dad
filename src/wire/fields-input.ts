/** The cloud's word that it has taken one input. */

import { frozen } from './frozen'
import type { Down, ThreadId } from './types'

export const INPUT_ACK = 'input_ack'

/** `inputId`, not `clientMessageId`: a frame with that key counts as the input's answer, and this is only a receipt. */
export const INPUT_ACK_FIELDS = frozen(['type', 'inputId', 'brain', 'dup'])

/** `dup` marks an input that the cloud had already taken. */
export function inputAck(cmid: string | number, brain: ThreadId, dup?: unknown): Down<'input_ack'> {
  return { type: INPUT_ACK, inputId: String(cmid), brain: String(brain), ...(dup ? { dup: true } : {}) }
}
