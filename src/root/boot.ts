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
import { restoreHist } from '@/app/thread'
import { markOrphanedLines } from '@/app/voice-send'
import { APPVER } from '@/app-version'
import { getBackend, saveBackend } from '@/net/backend'
import { reportClientError } from '@/net/client-error'
import { local } from '@/net/storage'
import { onGuardedFailure } from '@/util/attempt'
import { hasShellPlugin, inNativeShell } from '@/util/native-shell'
import { messageOf } from '@/util/read'
import { openConnection } from './connection'
import { recallRoster } from './dashboard/last-roster'
import { fetchLateBlocks } from './late'
import { openDeferredThread } from './open-thread'

/** A page that stops on the way keeps this mark in its corner. */
export function markStarting(): void {
  showVersion('…')
  onGuardedFailure((tag, error) => reportClientError('guarded', { message: `[${tag}] ${messageOf(error)}` }))
}

export async function boot(): Promise<void> {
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

  markOrphanedLines()
  restoreHist()
  openDeferredThread()

  if (!getBackend()) saveBackend({ mode: 'cloud' })
  applyBackendMode()
  void openConnection()
  settleLoginGate()

  // No native composer will come for which the page's head could be holding ours back.
  if (!hasShellPlugin('NativeChatInteraction')) delete document.documentElement.dataset.nativeShell
  showVersion('✓')
  // A shell has the files at hand, and its first screen is not whole without the bridges.
  if (inNativeShell()) fetchLateBlocks()
  // Once the first screen is painted. A hidden page paints nothing: there the first frame for a block fetches it.
  requestAnimationFrame(() => setTimeout(fetchLateBlocks))
}

function showVersion(mark: string): void {
  document.getElementById('ver')?.replaceChildren(`UVRA ${APPVER} ${mark}`)
}
