/** Starts the page again. Without a line, and where no service worker answers, the browser would show its error page. */

import { sleep, within } from '@/util/wait'

const TRY_MS = 1000
/** A line that died may neither answer nor fail. */
const ANSWER_MS = 4000

let starting = false

/** Waits for the line if it must, and tells `onNoLine` so. Only once: a reload on top of a reload can crash the tab. */
export async function reloadPage(onNoLine?: () => void): Promise<void> {
  if (starting) return onNoLine?.()
  starting = true
  if (!(await pageAnswers())) {
    onNoLine?.()
    do await sleep(TRY_MS)
    while (!(await pageAnswers()))
  }
  location.reload()
}

async function pageAnswers(): Promise<boolean> {
  if (navigator.serviceWorker?.controller) return true
  const answer = fetch(location.pathname, { method: 'HEAD', cache: 'no-store' }).then(
    () => true,
    () => false,
  )
  return within(ANSWER_MS, answer, false)
}
