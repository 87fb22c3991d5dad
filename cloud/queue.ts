/** Changing one's mind about a line that still waits for its turn: recall it, edit it, or put it first. */

import { textAsServerKeeps } from '@/util/kept-text'
import { asText } from '@/util/read'
import { queueOpResult } from '@/wire/builders'
import type { Down } from '@/wire/types'
import { announceEntries } from './history'
import type { Fields } from './service'
import type { Line } from './socket/line'
import { threadNamed } from './store'
import { deskOf } from './turns'

type Result = Down<'queue_op_result'>

export function changeQueue({ account, send }: Line, op: Result['op'], frame: Fields): void {
  const brain = threadNamed(frame.brain)
  const cmid = asText(frame.cmid)
  const text = textAsServerKeeps(asText(frame.text))
  const { queue, turn } = deskOf(account, brain)
  const refuse = (reason: Result['reason']) => send(queueOpResult({ op, brain, cmid, ok: false, reason }))

  const input = queue.find(({ entry }) => entry.cmid === cmid)
  if (!input) {
    const handedIn = turn ? [...turn.inputs.slice(1), ...turn.unread] : []
    refuse(handedIn.some(({ entry }) => entry.cmid === cmid) ? 'handed' : 'not_queued')
    return
  }
  const hasFiles = Boolean(input.files?.length)
  if (op === 'edit' && (hasFiles || !text)) {
    refuse(hasFiles ? 'not_editable' : 'bad_frame')
    return
  }

  const at = account.clock.now()
  if (op === 'edit') {
    input.entry.edited = { text, at }
    // What was spoken no longer counts.
    delete input.recording
  } else queue.splice(queue.indexOf(input), 1)
  if (op === 'recall') input.entry.recalled = at
  if (op === 'now') queue.unshift(input)

  send(queueOpResult({ op, brain, cmid, ok: true, note: op === 'now' ? 'next' : undefined }))
  announceEntries(account, brain, [input.entry])
}
