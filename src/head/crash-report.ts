/** The one crash channel of the front end. It speaks HTTP, because the socket is often the thing that failed. */

import { deviceUuid } from '@/net/device-uuid'
import { serviceOrigin } from '@/net/service-origin'
import { local } from '@/net/storage'
import { inNativeShell, shellPlatform } from '@/util/native-shell'
import { asNumber, asRecord } from '@/util/read'
import { scrub } from './scrub'

const PER_PAGE_MAX = 8
const PER_HOUR_MAX = 40
const HOUR_MS = 3_600_000
const MESSAGE_MAX = 300
const SRC_MAX = 80
const USER_AGENT_MAX = 120
const REASON_MAX = 1900

const reported = new Set<string>()

/** Never throws, and never reports a failure of its own. */
export function crashReport(kind: string, extra: CrashDetails = {}): void {
  try {
    report(kind || 'error', extra)
  } catch {
    // There is nobody left to tell.
  }
}

function report(kind: string, extra: CrashDetails): void {
  const message = scrub(extra.message).slice(0, MESSAGE_MAX)
  const signature = `${kind}|${message}`
  if (reported.has(signature) || reported.size >= PER_PAGE_MAX) return
  reported.add(signature)

  const src = scrub(extra.src).slice(0, SRC_MAX)
  const ua = navigator.userAgent.slice(0, USER_AGENT_MAX)
  const version = versionLabel()
  window.__clientErrs ??= []
  window.__clientErrs.push({ ...extra, type: 'client_error', kind, message, src, ua, ver: version })
  if (!allow()) return

  const what = `${message || '-'}${src && ` @ ${src}`}`
  const reason = [kind, what, extra.flags, `ua=${ua}`].filter(Boolean).join(' | ').slice(0, REASON_MAX)
  send(JSON.stringify({ version, platform: platformLabel(), deviceId: deviceUuid() || 'anon', reason }))
}

/** A page that never booted borrows the last good version, marked as borrowed. */
function versionLabel(): string {
  const last = local.get('ew_last_appver')
  return window.ewAppVer || (last ? `${last}~last` : 'unknown')
}

function platformLabel(): string {
  if (!inNativeShell()) return 'mobile-web'
  return `mobile-${/^(ios|android)$/.test(shellPlatform()) ? shellPlatform() : 'native'}`
}

/** The hourly limit fails open: broken storage must not hide a crash. */
function allow(): boolean {
  if (local.get('ew_crash_off') === '1') return false
  const hour = Math.floor(Date.now() / HOUR_MS)
  const stored = asRecord(local.getJson('ew_crash_rl'))
  const sent = stored.h === hour ? (asNumber(stored.n) ?? 0) : 0
  if (sent >= PER_HOUR_MAX) return false
  local.setJson('ew_crash_rl', { h: hour, n: sent + 1 })
  return true
}

function send(body: string): void {
  // Inside a shell the page's own origin is the shell, not the service.
  const servedByService = /^https?:$/.test(location.protocol) && shellPlatform() !== 'android'
  const url = `${servedByService ? '' : serviceOrigin()}/api/crash`
  if (sendBeacon(url, body)) return
  fetch(url, { method: 'POST', headers: { 'Content-Type': 'application/json' }, body, keepalive: true }).catch(() => {})
}

function sendBeacon(url: string, body: string): boolean {
  try {
    return navigator.sendBeacon(url, new Blob([body], { type: 'application/json' }))
  } catch {
    return false
  }
}
