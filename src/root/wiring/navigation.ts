/** The router, and the title band that follows it. */

import { byId } from '@/ui/dom'
import { initHomeHead } from '@/ui/homehead'
import { initTabNav } from '@/ui/tabnav'
import { openNotifiedThread } from '../open-thread'

export function wireNavigation(): void {
  initTabNav({ onThread: openNotifiedThread })
  initHomeHead(byId('cosmos-home-title'), byId('cosmos-home-state'), byId('status'))
}
