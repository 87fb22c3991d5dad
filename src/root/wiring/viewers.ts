/** What a message of the log opens: its actions, pictures, documents and pages. And the ways back: home, and to the newest. */

import { logEl } from '@/ui/bubble'
import { copyAsWords } from '@/ui/copy-selection'
import { initFilePreview } from '@/ui/filepreview'
import { initHistActions } from '@/ui/hist-tools/actions'
import { initJumpBottom } from '@/ui/jump-bottom'
import { watchMsgKeys } from '@/ui/msg-menu/keys'
import { initSwipeBack } from '@/ui/swipe-back'
import { goToList } from '@/ui/tabnav'
import { mayFail } from '@/util/attempt'
import { fileTypeIcon } from '@/util/file-icon'
import { fileOpenKind, runnableHtml } from '@/util/file-open-kind'
import { inNativeShell } from '@/util/native-shell'

export { openTapped } from '@/ui/filepreview'
export { askToTakeBack } from '@/ui/hist-tools/actions'
export { closeMsgMenu as followThread } from '@/ui/msg-menu'

export function wire(): void {
  initHistActions()
  watchMsgKeys(logEl)
  copyAsWords(logEl)
  initFilePreview(logEl)
  initJumpBottom(logEl)
  initSwipeBack({ onBack: goToList })
  if (inNativeShell()) void mayFail('media menu', async () => (await import('@/ui/media-menu')).initMediaMenu(logEl))
  Object.assign(window, { __fileTypeIcon: fileTypeIcon, __fileOpenKind: fileOpenKind, __runnableHtml: runnableHtml })
}
