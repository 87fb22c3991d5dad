/** The members of a person's own server, and the engine of each. */

import * as settings from '@/app/member-settings'
import { onLangChange } from '@/app/on-lang'
import { activeBrain } from '@/app/thread'
import { contactsEl, renderContacts } from '@/ui/contacts'
import { byId } from '@/ui/dom'
import { inNativeShell } from '@/util/native-shell'
import { switchBrain } from '../open-thread'
import { root } from '../state'

export { frames, renderEngine } from '@/app/member-settings'

export function wire(): void {
  settings.initMemberSettings({ getDash: () => root.dash })
  if (!inNativeShell()) byId('logwrap').before(contactsEl)
  onLangChange(followDashboard)
}

export function followDashboard(): void {
  settings.renderMemberForm()
  renderContacts(root.dash.contacts ?? [], activeBrain, switchBrain)
}

export function followThread(): void {
  settings.followThread()
  followDashboard()
}
