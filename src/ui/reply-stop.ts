/**
 * While a reply runs and there is nothing to send, the send key stops the reply. What is shown stays; what is still
 * on its way for the stopped turns is dropped, by turn number and never by time.
 */

import { t } from '@/i18n'
import { rootTurn } from '@/util/turn-id'
import { onWipe } from '@/util/wipe'
import { FRAME } from '@/wire/frames'
import type { DownName, ThreadId, TurnId, Up } from '@/wire/types'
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

interface StoppedTurn {
  thread: ThreadId
  root: string
}

const STOPPED_MAX = 16
const ERROR_MS = 4000

/** `reply_end` is not among them: it must still end the turn. */
const STOPPED_TURN_FRAMES: ReadonlySet<DownName> = new Set([
  FRAME.CCTEXT,
  FRAME.VOICE,
  FRAME.VOICE_CHUNK,
  FRAME.VOICE_PCM_BEGIN,
  FRAME.VOICE_PCM,
  FRAME.VOICE_PCM_END,
  FRAME.VOICE_END,
])

/** After these the key may have to change. */
const MODE_FRAMES: ReadonlySet<DownName> = new Set([
  FRAME.REPLY_START,
  FRAME.REPLY_END,
  FRAME.BRAIN_SWITCHED,
  FRAME.AGENT_STATUS,
  FRAME.AGENT_DONE,
])

let deps: ReplyStopDeps | undefined
let stopped: StoppedTurn[] = []

export function initReplyStop(given: ReplyStopDeps): void {
  deps = given
  stopped = []
  given.ta.addEventListener('input', syncSendMode)
  // On the way down, so that the key's own listener never takes a stop for a send.
  given.sendBtn.addEventListener(
    'click',
    (click) => {
      if (!replyStopActive()) return
      click.stopImmediatePropagation()
      // The key turns under the finger: the second half of a double tap on send must not stop what the first began.
      if (click.detail < 2) stopReplyNow()
    },
    { capture: true },
  )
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

/** The next person's turns are counted anew, and none of them was stopped. */
function resetReplyStop(): void {
  stopped = []
  syncSendMode()
}
onWipe('turns and delivery ledger', resetReplyStop)

/** Asked before every frame's handler: false for the words and sounds of a stopped turn. */
export function admitReplyFrame(
  frame: { type: DownName; brain?: unknown; turn?: unknown },
  onScreen: ThreadId,
): boolean {
  if (MODE_FRAMES.has(frame.type)) queueMicrotask(syncSendMode)
  if (stopped.length === 0) return true
  const turn = String(frame.turn ?? '')
  const thread = String(frame.brain || onScreen)
  // Turn numbers start again when the cloud restarts: this is a new turn under an old number.
  if (frame.type === FRAME.REPLY_START) stopped = stopped.filter((it) => it.root !== turn || it.thread !== thread)
  return !(STOPPED_TURN_FRAMES.has(frame.type) && isStopped(thread, turn))
}

export function isStopped(thread: ThreadId, turn: TurnId): boolean {
  return stopped.some((it) => it.root === rootTurn(turn) && it.thread === thread)
}

/** Worked out anew each time, never read from the drawing. */
export function replyStopActive(): boolean {
  if (!deps?.replying(deps.brain())) return false
  return !deps.ta.value.trim() && !deps.staged() && !deps.editing()
}

/** The silence here holds even if the cloud never hears of it. */
export function stopReplyNow(): void {
  if (!deps || !replyStopActive() || deps.loginBlocked()) return
  const thread = deps.brain()
  for (const turn of deps.turns(thread)) {
    if (!isStopped(thread, turn)) stopped.push({ thread, root: rootTurn(turn) })
  }
  stopped = stopped.slice(-STOPPED_MAX)
  deps.stopSound('reply_stop', true)
  void deps.send({ type: FRAME.BARGE_IN, brain: thread }).then((sent) => {
    if (sent) void tellIfLost()
    else setError(t('err.not_connected_send'), ERROR_MS)
  })
}
