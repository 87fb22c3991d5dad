/** Tells of a reply that landed where the user is not looking: a dot in the list, and a toast over another chat. */

import { t } from '@/i18n'
import { activeBrain } from '@/net/active-brain'
import { renderMyComputersEntry } from '@/ui/my-computers'
import { toast } from '@/ui/notify'
import { wasStopped } from '@/ui/stopped-agents'
import { chatOpen } from '@/ui/tabnav'
import { clearUnseen, isUnseen, markUnseen, onUnseenElsewhere } from '@/ui/unseen'
import { attempt } from '@/util/attempt'
import { threadTitle } from '@/util/brain-name'
import { personTable } from '@/util/person-table'
import type { ThreadId } from '@/wire/types'
import { deps } from './deps'

const TOAST_MS = 3000
/** One toast per thread in this time, however much it has to say. */
const TOAST_GAP_MS = 15_000

const toastedAt = personTable<number>('unseen replies')
/** Whose reply is told once it is known how their work has ended. True for notices of the app. */
const awaited = personTable<boolean>('unseen replies')

/** What one tab shows is no news in the others. */
export function shareUnseenMarks(): void {
  const seeOpenThread = () => chatOpen() && !document.hidden && clearUnseen(activeBrain)
  onUnseenElsewhere(() => {
    seeOpenThread()
    renderMyComputersEntry()
  })
  document.addEventListener('visibilitychange', () => seeOpenThread() && renderMyComputersEntry())
}

/** `appOnly`: nothing landed but notices of the app. */
export function noteNewReply(thread: ThreadId, toastIt = false, appOnly = false): void {
  if (chatOpen() && thread === activeBrain) return
  if (markUnseen(thread, appOnly)) attempt('thread', renderMyComputersEntry)
  if (!toastIt) return
  awaited[thread] = appOnly && awaited[thread] !== false
  tellAwaitedReplies()
}

/**
 * What an agent says in the middle of its work is no reply yet, and none at all if it is stopped. After a reconnect, too,
 * its words come before the news of who was stopped.
 */
export function tellAwaitedReplies(): void {
  for (const [thread, appOnly] of Object.entries(awaited)) {
    if (deps.isWorking(thread) !== false) continue
    delete awaited[thread]
    if (isUnseen(thread) && !wasStopped(thread)) tell(thread, appOnly)
  }
}

function tell(thread: ThreadId, appOnly: boolean): void {
  if (!chatOpen() || thread === activeBrain || Date.now() - (toastedAt[thread] ?? 0) <= TOAST_GAP_MS) return
  toastedAt[thread] = Date.now()
  toast(t(appOnly ? 'list.new_notice' : 'list.new_reply', { name: threadTitle(thread) }), TOAST_MS)
}
