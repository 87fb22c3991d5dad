/** The cloud assistant on a provider key of the person's own. */

import { initByoPick, noteByoUsage, renderByo } from '@/app/byo-pick'
import { onLangChange } from '@/app/on-lang'
import { root, usageByBrain } from '../state'

export {
  byoErrorFrame,
  followByoDashboard as followDashboard,
  noteByoUsage,
  openUsageSource,
  renderByo as followThread,
} from '@/app/byo-pick'

export function wire(): void {
  initByoPick({ getDash: () => root.dash })
  onLangChange(renderByo)
  // A frame that came before the block, unlike a dashboard's record, tells which model has really answered.
  const usage = usageByBrain.assistant
  if (usage?.type) noteByoUsage({ brain: 'assistant', model: usage.model })
}
