/** Watches the page for errors, for a start that never happens, and for a rollback that was not yet reported. */

import { local } from '@/net/storage'
import { isAudioInterruption } from '@/util/audio-interruption'
import { shellRuntimeLoaded } from '@/util/native-shell'
import { asRecord, asText, messageOf } from '@/util/read'
import { crashReport } from './crash-report'
import { errors, showError } from './error-bar'

const BOOT_WAIT_MS = 20_000
const STALL_QUIET_MS = 120_000
const ROLLBACK_WAIT_MS = 4000
const FILE_NAME_MAX = 50

export function watchPage(): void {
  window.ewCrashReport = crashReport
  addEventListener('error', onError)
  addEventListener('unhandledrejection', onRejection)
  watchBoot()
  setTimeout(reportRollback, ROLLBACK_WAIT_MS)
}

function onError(event: ErrorEvent): void {
  const message = event.message || messageOf(event.error) || 'error'
  const file = (event.filename ?? '').replace(/[?#].*/, '').replace(/.*\//, '')
  const src = event.filename ? `${file.slice(0, FILE_NAME_MAX)}:${event.lineno}:${event.colno}` : ''
  showError(src ? `${message}\n@ ${src}` : message)
  crashReport('window_error', { message, src })
}

function onRejection({ reason }: PromiseRejectionEvent): void {
  const message = messageOf(reason)
  const text = asText(asRecord(reason).stack) || message
  if (isAudioInterruption(message) || isAudioInterruption(text)) return
  showError(`Promise未处理：${text}`)
  crashReport('unhandledrejection', { message })
}

/** A root script that cannot be fetched raises no error event; only its silence tells. */
function watchBoot(): void {
  const waitMs = Number.parseInt(local.get('ew_bootwd_ms') ?? '', 10) || BOOT_WAIT_MS
  setTimeout(() => {
    if (document.readyState === 'complete') reportStall()
    else setTimeout(reportStall, waitMs)
  }, waitMs)
}

function reportStall(): void {
  if (window.ewAppVer) return
  // A time in the future comes from a clock that was set back, and silences nothing.
  const sinceLastMs = Date.now() - Number(local.get('ew_crash_bootat'))
  if (sinceLastMs >= 0 && sinceLastMs < STALL_QUIET_MS) return
  local.set('ew_crash_bootat', String(Date.now()))

  const bit = (value: unknown) => (value ? 1 : 0)
  const flags = [
    `rs=${document.readyState}`,
    `cap=${bit(shellRuntimeLoaded())}`,
    `ota=${bit(window.otaCheck)}`,
    `swc=${bit(navigator.serviceWorker?.controller)}`,
    `errs=${errors.length}`,
  ]
  crashReport('boot_stall', { message: 'app shell not booted', flags: flags.join(' ') })
}

function reportRollback(): void {
  const { at, from, to, reason, prevApp } = asRecord(local.getJson('ew_rollback_event'))
  if (!at || String(at) === local.get('ew_rollback_reported_at')) return
  local.set('ew_rollback_reported_at', String(at))
  crashReport('web_rollback', {
    message: `rolled back ${from || '?'} -> ${to || '?'} (${reason || ''})`,
    flags: `prevApp=${prevApp || '?'}`,
  })
}
