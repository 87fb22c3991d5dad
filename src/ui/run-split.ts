/** In a wide browser window a running page docks beside the chat, which stays in use. */

import { inNativeShell } from '@/util/native-shell'
import { chatHidden } from './tabnav'

export const WIDE = '(min-width: 900px)'

/** True when the page is docked. */
export function syncSplit(host: HTMLElement): boolean {
  const on = host.matches('.on.run') && splitWanted()
  document.body.classList.toggle('runsplit', on)
  return host.classList.toggle('split', on)
}

/** A page that has just arrived opens by itself only where it covers nothing. */
export function shouldAutoOpen(runnable: boolean): boolean {
  return runnable && splitWanted() && !chatHidden()
}

function splitWanted(): boolean {
  return !inNativeShell() && matchMedia(WIDE).matches
}
