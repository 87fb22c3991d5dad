/** The cloud assistant on a provider key of the person's own. */

import { followByoDashboard, initByoPick, renderByo } from '@/app/byo-pick'
import { onLangChange } from '@/app/on-lang'
import { syncMeTab } from '@/ui/metab'
import { root } from '../state'

export { byoErrorFrame, followByoDashboard, noteByoUsage, openUsageSource, renderByo } from '@/app/byo-pick'

export function wire(): void {
  initByoPick({ getDash: () => root.dash, onChoice: syncMeTab })
  onLangChange(renderByo)
  followByoDashboard()
}
