/** While a reply runs and there is nothing to send, the send key stops the reply. What is shown stays. */

import { t } from '@/i18n'
import { noteStoppedTurns } from '@/util/stopped-turns'
import { onWipe } from '@/util/wipe'
import { FRAME } from '@/wire/frames'
import type { ThreadId, TurnId, Up } from '@/wire/types'
import { setTip } from './dom'
import { setError } from './notify'
import { tellIfLost } from './tell-if-lost'

export interface ReplyStopDeps {
  sendBtn: HTMLElement
  ta: HTMLTextAreaElement
  send(frame: Up<'barge_in'>): Promise<boolean>
  /** The thread on screen. */
  brain(): ThreadId
  replying(thread: ThreadId): boolean
  /** None for an agent that is only known to be busy. */
  turns(thread: ThreadId): TurnId[]
  editing(): boolean
  staged(): boolean
  stopSound(reason: string, bargeSent: boolean): void
  loginBlocked(): boolean
}

const ERROR_MS = 4000
const UNREAD_MS = 600

let deps: ReplyStopDeps | undefined
let isUnread = false

export function initReplyStop(given: ReplyStopDeps): void {
  deps = given
  given.ta.addEventListener('input', syncSendMode)
  // On the way down, so that the key's own listener never takes a stop for a send.
  given.sendBtn.addEventListener(
    'click',
    (click) => {
      if (!replyStopActive()) return
      click.stopImmediatePropagation()
      if (!isUnread) stopReplyNow()
    },
    { capture: true },
  )
}

/** The app has just sent by itself what stood in the field: a tap that meets "Stop" at once was meant to send it. */
export function stopOnceRead(): void {
  isUnread = true
  setTimeout(() => (isUnread = false), UNREAD_MS)
}

export function syncSendMode(): void {
  const key = deps?.sendBtn
  const stop = replyStopActive()
  const mode = stop ? 'stop' : 'send'
  if (!key || key.dataset.mode === mode) return
  const words = stop ? 'acw.hp.stop' : 'send.aria'
  Object.assign(key.dataset, { mode, i18nAria: words, i18nTitle: words })
  setTip(key, t(words))
  key.closest('.compose')?.classList.toggle('replystop', stop)
}

onWipe('turns and delivery ledger', syncSendMode)

/** Worked out anew each time, never read from the drawing. */
export function replyStopActive(): boolean {
  if (!deps?.replying(deps.brain())) return false
  return !deps.ta.value.trim() && !deps.staged() && !deps.editing()
}

/** The silence here holds even if the cloud never hears of it. */
export function stopReplyNow(): void {
  if (!deps || !replyStopActive() || deps.loginBlocked()) return
  const thread = deps.brain()
  noteStoppedTurns(thread, deps.turns(thread))
  deps.stopSound('reply_stop', true)
  void deps.send({ type: FRAME.BARGE_IN, brain: thread }).then((sent) => {
    if (sent) void tellIfLost()
    else setError(t('err.not_connected_send'), ERROR_MS)
  })
}
