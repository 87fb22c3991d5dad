/** What opens the log's pictures, documents and pages. */

import { logEl } from '@/ui/bubble'
import { initFilePreview } from '@/ui/filepreview'
import { withRoom } from '@/ui/lazy'
import { fileTypeIcon } from '@/util/file-icon'
import { fileOpenKind, runnableHtml } from '@/util/file-open-kind'
import { inNativeShell } from '@/util/native-shell'

export { openTapped } from '@/ui/filepreview'

export function wire(): void {
  initFilePreview(logEl)
  if (inNativeShell()) withRoom(import('@/ui/media-menu'), (room) => room.initMediaMenu(logEl))
  Object.assign(window, { __fileTypeIcon: fileTypeIcon, __fileOpenKind: fileOpenKind, __runnableHtml: runnableHtml })
}
