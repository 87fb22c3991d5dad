/** Files that a person sends: uploaded first, then named in a frame, then answered like a line. */

import { textAsServerKeeps } from '@/util/kept-text'
import { asList, asRecord, asText } from '@/util/read'
import { mediaKindOf } from '@/util/upload-rules'
import { FRAME } from '@/wire/frames'
import type { ThreadId } from '@/wire/types'
import { type StoredFile, uploadNamed } from './files'
import type { Fields } from './service'
import type { Line } from './socket/line'
import { type Account, addEntry, type Entry, threadNamed } from './store'
import { acknowledge, arrive, takeInput } from './turns'

export function takeFiles(line: Line, frame: Fields): void {
  const brain = threadNamed(frame.brain ?? line.account.activeThread)
  arrive(line.account, brain)(() => takeFilesIn(brain, line, frame))
}

function takeFilesIn(brain: ThreadId, line: Line, frame: Fields): void {
  const { account } = line
  const named = Array.isArray(frame.files) ? frame.files : [frame]
  const uploads = uploadsIn(account, named)
  if (uploads.length === 0 || uploads.length < named.length) {
    line.send({ type: FRAME.ERROR, where: FRAME.USER_FILE, msg: 'not an uploaded file', brain })
    return
  }
  const cmid = asText(frame.clientMessageId) || undefined
  if (!acknowledge(line, brain, cmid)) return

  const files = attachedEntries(account, brain, named)
  const entry = files.at(-1)
  if (!entry) return
  Object.assign(entry, { cmid, text: textAsServerKeeps(asText(frame.caption)) || undefined })
  takeInput(account, { entry, files, from: line.instance })
}

/** Stores one entry for each of the `named` files that was really uploaded. Nobody is told yet. */
export function attachedEntries(account: Account, thread: ThreadId, named: unknown): Entry[] {
  return uploadsIn(account, named).map(({ url, name, mime }) =>
    addEntry(account, thread, { r: 'me', kind: mediaKindOf(mime), url, name, mime }),
  )
}

function uploadsIn(account: Account, named: unknown): StoredFile[] {
  return asList(named).flatMap((one) => uploadNamed(account, asRecord(one).path) ?? [])
}
