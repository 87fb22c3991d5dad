/**
 * Inside the shells a native surface takes the place of the composer and of the sign-in form. It is a remote control:
 * the page tells it what to show, and every tap comes back and runs the page's own operation. Behind this door:
 *
 * - `surface`   whether it may take over, and keeping it in step
 * - `snapshot`  what it is told
 * - `actions`   what its taps do
 */

import { openAttachmentPicker } from '@/ui/attach-pickers'
import { mayFail } from '@/util/attempt'
import { isNotImplemented } from '@/util/bridge-error'
import { askShell } from '@/util/native-shell'
import { onChatAction } from './native-chat/actions'
import { type NativeChatDeps, PLUGIN, setDeps, shell } from './native-chat/state'
import { probe } from './native-chat/surface'
import './native-chat/surface.css'

export { sync } from './native-chat/surface'

export function install(deps: NativeChatDeps): void {
  setDeps(deps)
  // First, or the first tap on a surface that comes up with the receipt would be lost.
  void mayFail('native-chat', () => askShell(PLUGIN, 'addListener', 'chatAction', onChatAction))
  void probe()
}

/** Whether the sign-in form that the user sees takes over the address that the page fills in. */
export function formFills(): boolean {
  return !shell.live || shell.authFill
}

/** Nothing while the page's own chooser must serve. */
export function pickAttachments(labels: Record<string, string>): Promise<unknown> | undefined {
  return shell.live && shell.picks ? askShell(PLUGIN, 'pickAttachments', labels).catch(fallBack) : undefined
}

/** Only the try shows that a shell has no picker. The tap still counts for the page's own. */
function fallBack(error: unknown): void {
  if (!isNotImplemented(error)) throw error
  shell.picks = false
  openAttachmentPicker()
}
