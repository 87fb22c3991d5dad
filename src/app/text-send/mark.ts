/** The mark under a line or a file that has not arrived: it waits to be sent, or it failed. Never both. */

import { t } from '@/i18n'
import { announce } from '@/ui/bubble'
import type { HistEntry } from '@/util/hist-entry'
import { noteLineStopped, renderThread, saveHist } from '../thread'

const WORDS = { wait: 'outbox.waiting', fail: 'voice.send_failed_retry' } as const

const unsaid = new Set<string>()
let redrawQueued = false

/** Without a mark: it is on its way. */
export function setMark(entry: HistEntry, mark?: keyof typeof WORDS): void {
  if (mark ? entry[mark] : !entry.wait && !entry.fail) return
  delete entry.wait
  delete entry.fail
  if (mark) {
    entry[mark] = 1
    unsaid.add(t(WORDS[mark]))
  }
  saveHist()
  redrawSoon()
}

/** It waited for its turn when the work was stopped. That stays below it. */
export function markStopped(cmid: string, stopped: boolean): void {
  if (!noteLineStopped(cmid, stopped)) return
  if (stopped) unsaid.add(t('queue.stopped'))
  redrawSoon()
}

/** Many lines at once are redrawn, and told to whoever listens, as one. */
function redrawSoon(): void {
  if (redrawQueued) return
  redrawQueued = true
  queueMicrotask(() => {
    redrawQueued = false
    renderThread()
    announce(...unsaid)
    unsaid.clear()
  })
}
