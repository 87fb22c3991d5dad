/** Taking back what has not arrived, in every tab: one message, or all of a thread. */

import { urlTail } from '@/util/hist-entry'
import type { ThreadId } from '@/wire/types'
import { outboxEntry, outboxHoldUp, outboxUnsent } from '../outbox'
import * as box from './box'
import type { StoredEntry } from './entry'
import { inOrder } from './order'
import { ofOtherTabs } from './shelf'

/** The person has cleared the thread. What has not arrived in it is taken back, and never goes out. */
export function outboxWithdraw(thread: ThreadId): void {
  const inThread = [...inOrder(), ...ofOtherTabs()].filter(({ brain }) => brain === thread)
  if (inThread.length > 0) box.takeBack(inThread.flatMap(namesOf))
}

/** The person is being asked whether to take a message back. Until the answer it stays, and what follows waits. */
export function outboxQuestion(name: string) {
  const entry = outboxEntry(name)
  const goOn = entry ? outboxHoldUp(entry.brain, entry.ts - 1) : () => {}
  // The tab that saw to it must not send it meanwhile.
  if (entry?.state === 'unsent') outboxUnsent(name)
  return {
    /** An earlier line took it, or another tab's, and nobody has said whether it arrived. */
    mayHaveLeft: [entry, ...ofOtherTabs()].some((held) => held?.cmid === name && held.tries > 0),
    /** False when it has arrived meanwhile. */
    takeBack(): boolean {
      const isThere = !entry || outboxEntry(name) === entry
      if (isThere) box.takeBack(entry ? namesOf(entry) : [name])
      goOn()
      return isThere
    },
    keep: goOn,
  }
}

/** In the history a file has no id, and goes by its address. */
function namesOf({ cmid, kind, url, files = [] }: StoredEntry): string[] {
  return kind === 'file' ? [cmid, urlTail(url), ...files.map((file) => urlTail(file.url))] : [cmid]
}
