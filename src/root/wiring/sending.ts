/** Saying something and getting an answer: the reply frames, the typed send, the new-topic key and the stop key. */

import { blockIfNotLoggedIn, wsSendForCurrentIdentity } from '@/app/account'
import { initReplyFrames } from '@/app/reply-frames'
import { initTextSend } from '@/app/text-send'
import { uplinkBrain } from '@/app/thread'
import { filesIn, isEditing, isInSight } from '@/ui/composer'
import { byId } from '@/ui/dom'
import { initReplyStop } from '@/ui/reply-stop'
import { chatHidden } from '@/ui/tabnav'
import { agentIdOf } from '@/util/brain-id'
import { onWipe } from '@/util/wipe'
import type { ThreadId } from '@/wire/types'
import { stopPlayback } from '../audio'
import { attach, playback, work } from '../blocks'
import { ensureSession } from '../connection'
import { applyServerResetEpoch } from '../dashboard'
import { footer } from '../footer'
import { getAgentName } from '../roster'
import { agentStatusMap, replyBooks } from '../state'
import { MF } from './transcript'

/** What was sent or picked for a thread holds, whatever is opened before the code is here. */
const wherever = () => true
/** Its files wait for the code of the tray. */
let awaitingTray: ThreadId | undefined

onWipe('attachments', () => {
  awaitingTray = undefined
})

export function wireSending(): void {
  const { ta, plusBtn } = footer
  const hasStaged = () => attach.now?.hasStaged() ?? awaitingTray === uplinkBrain()
  const sendBtn = byId('send')
  const { replyingByBrain } = replyBooks
  const agentIsBusy = (thread: ThreadId) => agentStatusMap[agentIdOf(thread)]?.busy === true

  initReplyFrames({
    liveSayReply: (...reply) => work.now?.liveSayReply(...reply),
    noteTaskLog: (frame) => work.now?.onTaskLog(frame),
    forgetReusedTurn: (turn) => playback.now?.forgetReusedTurn(turn),
    MF,
    replyBooks,
    getAgentName,
    agentIsBusy,
  })
  initTextSend({
    ta,
    sendBtn,
    MF,
    replyBooks,
    ensureSession,
    applyServerResetEpoch,
    slashMenuOpen: () => attach.now?.slashMenuOpen() ?? false,
    hasStaged,
    flushStaged,
  })
  for (const type of ['paste', 'dragenter', 'dragover', 'drop'] as const) window.addEventListener(type, holdFiles)
  plusBtn.addEventListener('click', () => attach.use((block) => block.plusMenu?.toggle()))
  byId('newsession').onclick = () => attach.use((block) => block.clearCurrentConversation())
  initReplyStop({
    ta,
    sendBtn,
    send: wsSendForCurrentIdentity,
    brain: uplinkBrain,
    // The list has no stop key: nobody could tell whom it stops.
    replying: (thread) => !chatHidden() && (thread in replyingByBrain || agentIsBusy(thread)),
    turns: (thread) => Object.keys(replyingByBrain[thread] ?? {}),
    editing: isEditing,
    staged: hasStaged,
    stopSound: stopPlayback,
    loginBlocked: blockIfNotLoggedIn,
  })
}

function flushStaged(words: string, thread: ThreadId, cmid: string): Promise<boolean> {
  // They go with these words, and not with the next.
  awaitingTray = undefined
  return new Promise((answer) => {
    attach.use((block) => answer(block.flushStaged(words, thread, cmid)), wherever)
    attach.load().catch(() => answer(false))
  })
}

/** Files wait for the tray. Left to the browser, a pasted one is lost, and a dropped one takes the place of the app. */
function holdFiles(event: ClipboardEvent | DragEvent): void {
  const transfer = event instanceof DragEvent ? event.dataTransfer : event.clipboardData
  if (attach.now || !transfer?.types.includes('Files')) return
  // Copied cells are a picture, too.
  if (event.type === 'paste' && transfer.getData('text/plain')) return
  event.preventDefault()
  const files = filesIn(transfer)
  if (files.length === 0 || !isInSight(footer.composeEl)) return
  const thread = uplinkBrain()
  awaitingTray = thread
  attach.use((block) => block.stageFor(thread, files), wherever)
  attach.load().catch(() => {
    awaitingTray = undefined
  })
}
