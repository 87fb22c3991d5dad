/** The members of a person's own server, and the engine of each. */

import { initMemberSettings, renderMemberForm } from '@/app/member-settings'
import { onLangChange } from '@/app/on-lang'
import { root } from '../state'

export { followThread, frames, renderEngine, renderMemberForm } from '@/app/member-settings'

export function wire(): void {
  initMemberSettings({ getDash: () => root.dash })
  onLangChange(renderMemberForm)
}
