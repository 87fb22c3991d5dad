/** From "every block is wired" to "history on screen, line opening, gate decided". The order is behaviour. */

import {
  captureHashToken,
  enforceDataOwner,
  enforceRememberOnBoot,
  restoreAcctHint,
  settleLoginGate,
} from '@/app/account'
import { applyLang, pickInitialLang } from '@/app/lang'
import { applyBackendMode } from '@/app/onboard'
import { markOrphanedLines, sendText } from '@/app/text-send'
import { restoreHist, uplinkBrain } from '@/app/thread'
import { APPVER } from '@/app-version'
import { getBackend, saveBackend } from '@/net/backend'
import { reportClientError } from '@/net/client-error'
import { outboxShow } from '@/net/outbox'
import { local } from '@/net/storage'
import { TAB_ID } from '@/net/tabs'
import { composerText, takeFromLastPage } from '@/ui/composer'
import { takeQuotesFromLastPage } from '@/ui/hist-tools'
import { stopOnceRead } from '@/ui/reply-stop'
import { onGuardedFailure } from '@/util/attempt'
import { hasShellPlugin, inNativeShell } from '@/util/native-shell'
import { messageOf } from '@/util/read'
import { within } from '@/util/wait'
import { openConnection } from './connection'
import { recallRoster } from './dashboard/last-roster'
import { fetchLateBlocks, leaveFirstScreenAlone } from './late'
import { openDeferredThread } from './open-thread'
import { MF } from './wiring/transcript'

/** Without a line the late blocks come after this long. */
const LINE_WAIT_MS = 2000

/** A page that is not painted, such as one in the background, starts all the same. */
const FRAME_WAIT_MS = 1000

/** The start is one long stretch. Where the text field works without it, the page is painted and answers first. */
export function onceShown(start: () => void): void {
  const frame = new Promise<void>((painted) => requestAnimationFrame(() => setTimeout(painted)))
  if (window.takeFirstWords && !document.hidden) void within(FRAME_WAIT_MS, frame, undefined).then(start)
  else start()
}

/** A page that stops on the way keeps this mark in its corner. */
export function markStarting(): void {
  showVersion('…')
  onGuardedFailure((tag, error) => reportClientError('guarded', { message: `[${tag}] ${messageOf(error)}` }))
}

export async function boot(): Promise<void> {
  const first = window.takeFirstWords?.(TAB_ID)
  // From here on the watchdog in the page's head counts us as started.
  window.ewAppVer = APPVER
  local.set('ew_last_appver', APPVER)

  applyLang(pickInitialLang())

  // Who is here is settled before anything of theirs is drawn.
  await enforceRememberOnBoot()
  await captureHashToken()
  enforceDataOwner()
  recallRoster()
  restoreAcctHint()

  outboxShow()
  markOrphanedLines()
  restoreHist()
  void takeFromLastPage(MF.resumeEdit)
  takeQuotesFromLastPage()
  openDeferredThread()

  if (!getBackend()) saveBackend({ mode: 'cloud' })
  applyBackendMode()
  void openConnection()
  settleLoginGate()
  // Unless more was written since, or the chat for which it was meant did not open: then it waits in the field.
  if (first?.sent && first.sent === composerText() && first.thread === uplinkBrain()) void sendText().then(stopOnceRead)

  // No native composer will come for which the page's head could be holding ours back.
  if (!hasShellPlugin('NativeChatInteraction')) delete document.documentElement.dataset.nativeShell
  showVersion('✓')
  // A shell has the files at hand, and its first screen is not whole without the bridges.
  if (inNativeShell()) fetchLateBlocks()
  else leaveFirstScreenAlone()
  // Normally the first history does it, or the first frame for a block.
  setTimeout(fetchLateBlocks, LINE_WAIT_MS)
}

function showVersion(mark: string): void {
  document.getElementById('ver')?.replaceChildren(`UVRA ${APPVER} ${mark}`)
}
