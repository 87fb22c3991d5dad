/** Goes to a quoted or found message, however far back it lies. */

import { t } from '@/i18n'
import { watchIdentity } from '@/util/identity'
import { after } from '@/util/wait'
import { idOf, seqOf } from '@/viewcore/chat-list'
import { logEl } from '../bubble'
import { startOfEntry } from '../log-patch'
import { hideToast, toast } from '../notify'
import { tools } from './deps'
import { currentFrom, knownLocally } from './paging'
import { bubbleOf, flash } from './tags'

/** Entries drawn above the target, for context. */
const LEAD = 10
/** An answer that comes sooner needs no word that it is on its way. */
const SIGN_MS = 300

/** A slow jump must not carry the reader away from a later one. */
let jumps = 0
let takeSignAway = () => {}

/** True when the message has a bubble and that is in view. */
export async function jumpTo(target: { seq: number; ts: number }): Promise<boolean> {
  if (!seqOf(target)) return false
  const jump = ++jumps
  takeSignAway()
  const stamp = idOf(target)
  const line = tools.line()
  const samePerson = watchIdentity()
  const indexOfTarget = () => tools.list().findIndex((entry) => idOf(entry) === stamp)

  if (indexOfTarget() < 0) {
    signThatItComes()
    const answer = await tools.sync.around(line, target.seq, target.ts, knownLocally())
    if (jump !== jumps) return false
    takeSignAway()
    if (line !== tools.line() || !samePerson()) return false
    // A reconnect overtook the answer, and the reader is still waiting for one.
    if (!answer.ok && answer.stale) return jumpTo(target)
    if (indexOfTarget() < 0) {
      toast(t(answer.ok ? 'hist.gone' : 'hist.jump_failed'))
      return false
    }
  }

  // Nothing that is drawn leaves the log.
  const from = Math.min(currentFrom(tools.list()), Math.max(0, indexOfTarget() - LEAD))
  tools.renderAt(from, () => bringIntoView(stamp))
  const bubble = bubbleOf(stamp)
  if (!bubble) return false
  flash(stamp)
  // The keyboard and a screen reader arrive there too.
  bubble.tabIndex = -1
  bubble.focus({ preventScroll: true })
  return true
}

/** The page of history can take seconds on a slow line. */
function signThatItComes(): void {
  let endSign = after(SIGN_MS, () => {
    toast(t('hist.gap_loading'), 0)
    endSign = hideToast
  })
  takeSignAway = () => {
    endSign()
    endSign = () => {}
  }
}

function bringIntoView(stamp: string): void {
  // A notice or a divider can be found too, and has no bubble.
  const el = bubbleOf(stamp) ?? startOfEntry((entry) => idOf(entry) === stamp)
  // The middle of a message that fills the log shows neither its beginning nor its ring.
  el?.scrollIntoView({ block: el.clientHeight > logEl.clientHeight ? 'start' : 'center', behavior: 'instant' })
}
