/** The router, and the focus and the title band that follow it. */

import { keepAboveFooter } from '@/ui/chatlist'
import { byId } from '@/ui/dom'
import { initHomeHead } from '@/ui/homehead'
import { initScreenFocus } from '@/ui/screen-focus'
import { initTabNav } from '@/ui/tabnav'
import { footer } from '../footer'
import { openNotifiedThread } from '../open-thread'

export function wireNavigation(): void {
  initTabNav({ onThread: openNotifiedThread })
  initScreenFocus()
  keepAboveFooter(byId('chatlist'), footer.composeEl.closest('footer'))
  initHomeHead(byId('cosmos-home-title'), byId('cosmos-home-state'), byId('status'))
}
