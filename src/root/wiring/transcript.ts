/** The message log and the delivery ledger. They come first: nearly every block draws into the log. */

import { onQueueAction } from '@/app/text-send'
import { activeBrain } from '@/app/thread'
import { initAnnouncer, initBubble } from '@/ui/bubble'
import { returnDraftToComposer } from '@/ui/composer'
import { byId, closestTo } from '@/ui/dom'
import { initLinkOpen } from '@/ui/link-open'
import { createMsgFate, type MsgFate } from '@/ui/msg-fate'
import { sameThread } from '@/util/brain-id'
import { onThreadCleared } from '@/util/thread-cleared'
import { onWipe } from '@/util/wipe'
import { viewers } from '../blocks'

export let MF: MsgFate

export function wireTranscript(): void {
  const logEl = byId('log')
  initBubble(logEl)
  initAnnouncer(byId('announcer'))
  initLinkOpen(logEl)
  logEl.addEventListener('click', openFileInApp, true)
  MF = createMsgFate({
    logEl,
    onScreen: (thread) => sameThread(thread, activeBrain),
    onAction: onQueueAction,
    onEditOvertaken: returnDraftToComposer,
  })
}

onWipe('turns and delivery ledger', () => MF.reset())
onThreadCleared((thread) => MF.reset(thread))

/** The link is stopped first and judged afterwards: no failure, and no block that is late, lets a file leave the app. */
function openFileInApp(click: Event): void {
  const tapped = closestTo(click, 'a.filechip, img.media, .filerun')
  if (!tapped) return
  click.preventDefault()
  viewers.use((block) => block.openTapped(tapped))
}
