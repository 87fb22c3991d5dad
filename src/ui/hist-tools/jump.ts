/** Goes to a quoted or found message, however far back it lies. */

import { t } from '@/i18n'
import { idOf, seqOf } from '@/viewcore/chat-list'
import { toast } from '../notify'
import { tools } from './deps'
import { currentFrom, knownLocally } from './paging'
import { bubbleOf, flash } from './tags'

/** Entries drawn above the target, for context. */
const LEAD = 10

/** True when the message is in view. */
export async function jumpTo(target: { seq: number; ts: number }): Promise<boolean> {
  if (!seqOf(target)) return false
  const stamp = idOf(target)
  const line = tools.line()
  const indexOfTarget = () => tools.list().findIndex((entry) => idOf(entry) === stamp)

  if (indexOfTarget() < 0) {
    const answer = await tools.sync.around(line, target.seq, target.ts, knownLocally())
    if (line !== tools.line() || (!answer.ok && answer.stale)) return false
    if (indexOfTarget() < 0) {
      toast(t(answer.ok ? 'hist.gone' : 'hist.jump_failed'))
      return false
    }
  }

  // Nothing that is drawn leaves the log.
  const from = Math.min(currentFrom(tools.list()), Math.max(0, indexOfTarget() - LEAD))
  tools.renderAt(from, () => bubbleOf(stamp)?.scrollIntoView({ block: 'center', behavior: 'instant' }))
  const bubble = bubbleOf(stamp)
  if (!bubble) return false
  flash(stamp)
  // The keyboard and a screen reader arrive there too.
  bubble.tabIndex = -1
  bubble.focus({ preventScroll: true })
  return true
}
