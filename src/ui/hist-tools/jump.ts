/** Goes to a quoted or found message, however far back it lies. */

import { t } from '@/i18n'
import { watchIdentity } from '@/util/identity'
import { idOf, seqOf } from '@/viewcore/chat-list'
import { logEl } from '../bubble'
import { startOfEntry } from '../log-patch'
import { sayLoading, toast } from '../notify'
import { tools } from './deps'
import { currentFrom } from './paging'
import { bubbleOf, flash } from './tags'

/** Entries drawn above the target, for context. */
const LEAD = 10

/** A slow jump must not carry the reader away from a later one. */
let jumps = 0

/** True when the message has a bubble and that is in view. */
export async function jumpTo(target: { seq: number; ts: number }): Promise<boolean> {
  if (!seqOf(target)) return false
  const jump = ++jumps
  const stamp = idOf(target)
  const line = tools.line()
  const samePerson = watchIdentity()
  const indexOfTarget = () => tools.list().findIndex((entry) => idOf(entry) === stamp)

  if (indexOfTarget() < 0) {
    const loaded = sayLoading()
    const answer = await tools.sync.around(line, target.seq, target.ts)
    loaded()
    if (jump !== jumps || line !== tools.line() || !samePerson()) return false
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

function bringIntoView(stamp: string): void {
  // A notice or a divider can be found too, and has no bubble.
  const el = bubbleOf(stamp) ?? startOfEntry((entry) => idOf(entry) === stamp)
  // The middle of a message that fills the log shows neither its beginning nor its ring.
  el?.scrollIntoView({ block: el.clientHeight > logEl.clientHeight ? 'start' : 'center', behavior: 'instant' })
}
