/** In a wide browser window a running page docks beside the chat, which stays in use. */

import { inNativeShell } from '@/util/native-shell'
import { asList, asRecord } from '@/util/read'
import { chatHidden } from './tabnav'

export const WIDE = '(min-width: 900px)'

/** True when the page is docked. */
export function syncSplit(host: HTMLElement): boolean {
  const on = host.matches('.on.run') && splitWanted()
  document.body.classList.toggle('runsplit', on)
  return host.classList.toggle('split', on)
}

/** A page that has just arrived opens by itself only where it covers nothing, and where its scripts cannot stop ours. */
export function shouldAutoOpen(runnable: boolean): boolean {
  return runnable && splitWanted() && framesRunApart() && !chatHidden()
}

/** Only Chromium on a computer gives a sandboxed frame a process of its own. Elsewhere its endless loop would be the app's. */
function framesRunApart(): boolean {
  const { brands, platform } = asRecord(Reflect.get(navigator, 'userAgentData'))
  return asList(brands).some((brand) => asRecord(brand).brand === 'Chromium') && platform !== 'Android'
}

function splitWanted(): boolean {
  return !inNativeShell() && matchMedia(WIDE).matches
}
