/** What opens the log's pictures, documents and pages, and the ways back: home, and down to the newest message. */

import { logEl } from '@/ui/bubble'
import { initFilePreview } from '@/ui/filepreview'
import { initJumpBottom } from '@/ui/jump-bottom'
import { withRoom } from '@/ui/lazy'
import { initSwipeBack } from '@/ui/swipe-back'
import { goToList } from '@/ui/tabnav'
import { fileTypeIcon } from '@/util/file-icon'
import { fileOpenKind, runnableHtml } from '@/util/file-open-kind'
import { inNativeShell } from '@/util/native-shell'

export { openTapped } from '@/ui/filepreview'

export function wire(): void {
  initFilePreview(logEl)
  initJumpBottom(logEl)
  initSwipeBack({ onBack: goToList })
  if (inNativeShell()) withRoom(import('@/ui/media-menu'), (room) => room.initMediaMenu(logEl))
  Object.assign(window, { __fileTypeIcon: fileTypeIcon, __fileOpenKind: fileOpenKind, __runnableHtml: runnableHtml })
}
