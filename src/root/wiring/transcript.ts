/** The message log and the delivery ledger. They come first: nearly every block draws into the log. */

import { markStopped, onQueueAction } from '@/app/text-send'
import { activeBrain } from '@/app/thread'
import { initAnnouncer, initBubble } from '@/ui/bubble'
import { endLateEdit } from '@/ui/composer'
import { byId, closestTo } from '@/ui/dom'
import { bubbleOf } from '@/ui/hist-tools'
import { initLinkOpen } from '@/ui/link-open'
import { createMsgFate, type MsgFate } from '@/ui/msg-fate'
import { onThreadCleared } from '@/util/thread-cleared'
import { onWipe } from '@/util/wipe'
import { playback, viewers } from '../blocks'

export let MF: MsgFate
/** Only the latest of those that come before the sound does. */
let voiceTaps = 0

export function wireTranscript(): void {
  const logEl = byId('log')
  initBubble(logEl)
  initAnnouncer(byId('announcer'))
  initLinkOpen(logEl)
  logEl.addEventListener('click', openFileInApp, true)
  logEl.addEventListener('click', tapVoiceAgain)
  logEl.addEventListener('click', takeBack)
  MF = createMsgFate({
    logEl,
    onScreen: (thread) => thread === activeBrain,
    onAction: onQueueAction,
    onStopped: markStopped,
    onEditOvertaken: endLateEdit,
  })
}

onWipe('turns and delivery ledger', () => MF.reset())
onThreadCleared((thread) => MF.reset(thread))

/** A voice message has no sound until the playback block is here and draws it anew. The tap waits for that. */
function tapVoiceAgain(click: Event): void {
  const stamp = closestTo(click, '.voice')?.closest<HTMLElement>('.bubble')?.dataset.hid
  if (!stamp || playback.now) return
  const tap = ++voiceTaps
  playback.use(
    () => bubbleOf(stamp)?.querySelector<HTMLElement>('.voice')?.click(),
    () => tap === voiceTaps,
  )
}

function takeBack(click: Event): void {
  const bubble = closestTo(click, '.takeback')?.closest<HTMLElement>('.bubble')
  if (bubble) viewers.use((block) => block.askToTakeBack(bubble))
}

/** The link is stopped first and judged afterwards: no failure, and no block that is late, lets a file leave the app. */
function openFileInApp(click: Event): void {
  const tapped = closestTo(click, 'a.filechip:not([role]), img.media, .filerun')
  if (!tapped) return
  click.preventDefault()
  viewers.use((block) => block.openTapped(tapped))
}
