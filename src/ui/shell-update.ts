/** A bundle updates itself; the shell around it does not. On Android, which has no store for us, a card offers the next. */

import { t } from '@/i18n'
import { requestJson } from '@/net/request'
import { serviceOrigin } from '@/net/service-origin'
import { local } from '@/net/storage'
import { mayFail } from '@/util/attempt'
import { askShell, shellPlatform } from '@/util/native-shell'
import { asRecord } from '@/util/read'
import {
  ANDROID_DIR,
  ANDROID_FEED,
  codeOf,
  nameOf,
  parseFeed,
  type ShellFeed,
  type ShellInfo,
  shellSuffix,
  shouldOffer,
} from '@/util/shell-version'
import { composerText } from './composer'
import { holdDialog } from './dialog'
import { h } from './dom'
import { hearOnceRead } from './unasked'
import './shell-update.css'

const LATER_KEY = 'ew_shell_upd_later'
const RECHECK_MS = 6 * 3_600_000
const RESUME_GAP_MS = 15 * 60_000
const BUSY_RETRY_MS = 5000
const FEED_MS = 15_000

/** Asked once: a shell cannot change under a running page. */
let info: ShellInfo = { kind: '', code: 0, name: '' }
let askedFeedAt = 0
let delayedCard: ReturnType<typeof setTimeout> | undefined
let hideCard: (() => void) | undefined

export async function initShellUpdate(): Promise<void> {
  info = await shellInfo()
  if (info.kind !== 'android') return
  const check = () => void checkShellUpdate()
  setInterval(check, RECHECK_MS)
  document.addEventListener('visibilitychange', () => {
    if (!document.hidden && !delayedCard && !hideCard && Date.now() - askedFeedAt >= RESUME_GAP_MS) check()
  })
  await checkShellUpdate()
}

/** Empty until the shell has answered, and on the web. */
export function shellVerSuffix(): string {
  return shellSuffix(info)
}

async function checkShellUpdate(): Promise<void> {
  askedFeedAt = Date.now()
  const feed = await readFeed()
  if (feed && shouldOffer(info.code, feed, local.get(LATER_KEY))) showCard(feed)
}

/** The shell hands a navigation to a foreign host to the system's browser, where the download must land. */
function openInstaller(url: string): void {
  const folder = serviceOrigin() + ANDROID_DIR
  const isOurs = url.startsWith('https://') && url.startsWith(folder) && /^[\w.-]+\.apk$/.test(url.slice(folder.length))
  if (isOurs) location.assign(url)
  else console.warn('[shell-update] refuse installer url', url.slice(0, 80))
}

async function shellInfo(): Promise<ShellInfo> {
  const kind = shellPlatform()
  if (kind !== 'android' && kind !== 'ios') return { kind: '', code: 0, name: '' }
  const [{ versionCode }, { versionName }] = await Promise.all([
    ask('LiveUpdate', 'getVersionCode'),
    ask('LiveUpdate', 'getVersionName'),
  ])
  return { kind, code: codeOf(versionCode), name: nameOf(versionName) }
}

async function ask(plugin: string, operation: string, ...args: unknown[]): Promise<Record<string, unknown>> {
  return asRecord(await mayFail('shell-update', () => askShell(plugin, operation, ...args)))
}

/** The shell's own client first: to the page the feed is foreign, and it grants no permission. */
async function readFeed(): Promise<ShellFeed | undefined> {
  const origin = serviceOrigin()
  const url = origin + ANDROID_FEED
  const isOk = (status: unknown) => Number(status) >= 200 && Number(status) < 300
  const native = await ask('CapacitorHttp', 'get', { url, headers: { 'Cache-Control': 'no-cache' } })
  if (isOk(native.status)) return parseFeed(native.data, origin)

  const reply = await requestJson(url, { method: 'GET', timeoutMs: FEED_MS, cache: 'no-store' }).catch(() => null)
  if (isOk(reply?.status)) return parseFeed(reply?.j, origin)
  console.warn('[shell-update] feed not read', native.status, reply?.status)
  return undefined
}

/** The gate does not count: the card reloads nothing, and must reach those who are stuck there. */
function busyNow(): boolean {
  const field = document.activeElement
  if ((field instanceof HTMLTextAreaElement || field instanceof HTMLInputElement) && field.value) return true
  // The native composer steps aside for the card, and takes its keyboard along. The page never has that focus.
  if (document.body.matches('.native-chat-interaction') && composerText()) return true
  return !document.querySelector('#authgate.show') && window.ewBusy?.() === true
}

function showCard(feed: ShellFeed): void {
  clearTimeout(delayedCard)
  delayedCard = busyNow() ? setTimeout(() => showCard(feed), BUSY_RETRY_MS) : undefined
  if (delayedCard) return

  const body =
    feed.name && info.name
      ? t('shell.update.body', { v: feed.name, cur: info.name })
      : t('shell.update.body_nocur', { v: feed.name || feed.code })
  const later = () => {
    if (!local.set(LATER_KEY, String(feed.code))) console.warn('[shell-update] save later failed')
    hideCard?.()
  }
  const update = () => {
    hideCard?.()
    openInstaller(feed.url)
  }
  const card = h(
    'div',
    { id: 'shellupd', class: 'shellupd', role: 'dialog', 'aria-modal': 'true', 'aria-labelledby': 'shellupd-t' },
    h(
      'div',
      null,
      h('h2', { id: 'shellupd-t', class: 'shellupd-t' }, t('shell.update.title')),
      h('p', { class: 'shellupd-b' }, body),
      h('button', { id: 'shellupd-later', class: 'cfmbtn', onclick: later }, t('shell.update.later')),
      h('button', { id: 'shellupd-go', class: 'cfmbtn cfmok', onclick: update }, t('shell.update.go')),
    ),
  )

  hideCard?.()
  document.body.append(card)
  const release = holdDialog(card)
  hearOnceRead(card)
  hideCard = () => {
    card.remove()
    release()
    hideCard = undefined
  }
}
