/** Starts the page again. With neither a line nor a copy on the device, the browser would show its error page. */

import { inNativeShell } from '@/util/native-shell'
import { within } from '@/util/wait'

/** A line that died may neither answer nor fail. */
const ANSWER_MS = 4000

let starting = false

/** False when the page would not come. This one then stays for good: later, somebody may be typing in it. */
export async function reloadPage(): Promise<boolean> {
  if (!(await pageAnswers())) return false
  // A reload on top of a reload can crash the tab.
  if (!starting) location.reload()
  starting = true
  return true
}

async function pageAnswers(): Promise<boolean> {
  if (inNativeShell() || navigator.serviceWorker?.controller) return true
  const answer = fetch(location.pathname, { method: 'HEAD', cache: 'no-store' }).then(
    () => true,
    () => false,
  )
  return within(ANSWER_MS, answer, false)
}
