/**
 * Runs a page that an assistant made. Its source is fetched by the app and fed to a frame without an origin: it can
 * run scripts, but reach nothing of the app. The title bar lies outside the frame, where the page cannot paint.
 */

import { t } from '@/i18n'
import { fetchMediaDoc } from '@/net/media-src'
import { copyText } from '@/util/clipboard'
import { inNativeShell } from '@/util/native-shell'
import { runDocOf } from '@/util/run-page'
import { h } from './dom'
import { type FileItem, openWithSystem } from './file-item'
import { closeKey, fetchLines, showOnly, worded } from './file-pane'
import { readText } from './file-text'
import { FURNISH_SANDBOX } from './htmlrun/inside'

/**
 * Never "allow-same-origin", where the token lives, nor "allow-top-navigation", nor "allow-downloads", nor "allow-modals",
 * which also prints: a dialog of the browser bears the app's name, and takes what is being typed beside the page.
 */
const RUN_SANDBOX = 'allow-scripts allow-popups allow-popups-to-escape-sandbox allow-forms'
const COPIED_MS = 1500
const DOWNLOAD_KEPT_MS = 30_000
/** An empty frame is white, and would flash in the dark. A page that is still waiting for its parts shows what it has. */
const UNPAINTED_MS = 1000
/** Room for a handful of versions of a large page. */
const CACHE_MAX_CHARS = 4_000_000

/** Address → source, the one that ran last at the end, so that a change of version needs no fetch. */
const runCache = new Map<string, string>()
const downloads = new Set<string>()

export function createRunPane(onClose: () => void) {
  const key = (name: 'full' | 'copy' | 'save', label: Parameters<typeof worded>[1]) =>
    worded('button', label, { class: `htmlrun-btn htmlrun-${name}` })
  const fullKey = key('full', 'htmlrun.full')
  const copyKey = key('copy', 'htmlrun.copy')
  const saveKey = key('save', 'htmlrun.download')
  const name = h('bdi', { class: 'htmlrun-name' })
  const title = h('span', { class: 'htmlrun-title' }, worded('span', 'htmlrun.madeby', { class: 'htmlrun-tag' }), name)
  const versionBar = h('div', { class: 'runver', hidden: true })
  const lines = fetchLines('htmlrun-st')
  const systemKey = worded('button', 'cosmos.doc.open_with_system', { class: 'cfmbtn cosmosdoc-open' })
  const root = h(
    'div',
    { id: 'htmlrun', class: 'htmlrun' },
    h('div', { class: 'htmlrun-head' }, title, fullKey, copyKey, saveKey, closeKey('cosmosdoc-x htmlrun-x', onClose)),
    versionBar,
    h('div', { class: 'cosmosdoc-states', role: 'status' }, ...Object.values(lines), systemKey),
  )
  let shown: FileItem | undefined
  let source = ''

  copyKey.addEventListener('click', () => void copySource())
  // Written as UTF-8, whatever the page says of itself.
  const mark = () => (/charset=["']?(?!["']|utf)/i.test(source) ? '\uFEFF' : '')
  saveKey.addEventListener('click', () =>
    save(new Blob([mark(), source], { type: 'text/html' }), shown?.name || 'page.html'),
  )
  systemKey.addEventListener('click', () => shown && openWithSystem(shown))
  return { root, fullKey, versionBar, open }

  /** The page runs until `signal` ends it. It is taken out of the document then: hidden, its timers would go on. */
  async function open(item: FileItem, signal: AbortSignal): Promise<void> {
    const frame = h('iframe', { class: 'htmlrun-frame', sandbox: RUN_SANDBOX, referrerpolicy: 'no-referrer' })
    frame.title = t('htmlrun.frame_title')
    signal.addEventListener('abort', () => {
      frame.remove()
      hold(undefined, '')
    })
    hold(item, '')
    showOnly(root, lines.loading)

    const cached = runCache.get(item.url)
    const fetched = cached === undefined ? await fetchMediaDoc(item.url) : undefined
    const html = fetched instanceof Blob ? await readText(fetched).catch(() => undefined) : cached
    if (signal.aborted) return
    if (html === undefined) {
      const refused = fetched === 'auth'
      if (fetched instanceof Blob) console.warn('[htmlrun]', 'read failed')
      showOnly(root, refused ? lines.auth : lines.err, !refused && item.url !== '' && systemKey)
      note({ mode: 'blocked', reason: fetched instanceof Blob ? 'read' : fetched })
      return
    }
    remember(item.url, html)
    hold(item, html)
    frame.srcdoc = runDocOf(html, FURNISH_SANDBOX)
    const appear = () => frame.classList.add('painted')
    frame.addEventListener('load', appear)
    setTimeout(appear, UNPAINTED_MS)
    root.append(frame)
    showOnly(root, frame)
    note({ mode: 'run', chars: html.length, cached: cached !== undefined })
  }

  function hold(item: FileItem | undefined, html: string): void {
    shown = item
    source = html
    name.textContent = item?.name ?? ''
    copyKey.disabled = saveKey.disabled = !html
    if (item) return
    showOnly(root)
    note({ mode: 'idle' })
  }

  async function copySource(): Promise<void> {
    if (!(await copyText(source))) return console.warn('[htmlrun]', 'copy failed')
    showCopied(true)
    setTimeout(() => showCopied(false), COPIED_MS)
  }

  function showCopied(copied: boolean): void {
    copyKey.classList.toggle('copied', copied)
    copyKey.textContent = t(copied ? 'htmlrun.copied' : 'htmlrun.copy')
  }
}

export function forgetSources(): void {
  runCache.clear()
  downloads.forEach(releaseDownload)
}

function remember(url: string, html: string): void {
  runCache.delete(url)
  runCache.set(url, html)
  let chars = 0
  for (const [address, kept] of [...runCache].reverse()) {
    chars += address.length + kept.length
    if (chars > CACHE_MAX_CHARS) runCache.delete(address)
  }
}

async function save(bytes: Blob, name: string): Promise<void> {
  const shell = inNativeShell() ? await import('./cosmos-save').catch(() => undefined) : undefined
  if (shell && (await shell.canShareMedia())) return shell.shareFromMsg({ src: bytes, name, mime: bytes.type })
  // Under its own type, an engine that ignores `download` would show it as a page of the app's origin.
  const href = URL.createObjectURL(new Blob([bytes], { type: 'application/octet-stream' }))
  downloads.add(href)
  h('a', { href, download: name, rel: 'noopener' }).click()
  setTimeout(() => releaseDownload(href), DOWNLOAD_KEPT_MS)
}

function releaseDownload(href: string): void {
  URL.revokeObjectURL(href)
  downloads.delete(href)
}

/** For the developer's console. */
function note(__uvraHtmlRunDebug: { mode: string; [more: string]: unknown }): void {
  Object.assign(window, { __uvraHtmlRunDebug })
}
