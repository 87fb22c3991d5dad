/**
 * Asks again for a file of the page that did not come: the line was cut, or the host was in the middle of a change. When
 * it was the app's own script, the page starts again, for browsers without HTML's pull request 10327 remember that a
 * module failed.
 */

import { session } from '@/net/storage'
import { asRecord } from '@/util/read'
import { sleep } from '@/util/wait'

const PAUSE_MS = 1000
const PAUSE_MAX_MS = 60_000
const ANSWER_MS = 30_000
/** A script on a dead line may neither come nor fail. */
const PATIENCE_MS = 45_000
/** Nobody loses the page between two keys. */
const TYPING_MS = 2000
const SAY_SO_MS = 10_000
const STARTS_KEY = 'ew_lost_starts'
const APP_SCRIPT = /<script type="module"[^>]* src="([^"]+)"/

/** No pack is here yet. */
const STILL_LOADING: Record<string, string> = {
  ar: 'ما زال التحميل جاريًا…',
  en: 'Still loading…',
  es: 'Sigue cargando…',
  ko: '아직 불러오는 중…',
  ru: 'Всё ещё загружается…',
  zh: '仍在加载…',
}

/** What a browser's extension adds comes from elsewhere, and such a style sheet does not let itself be read. */
const OWN_FILE = 'script[src^="/"], link[rel="stylesheet"][href^="/"]'

type OwnFile = HTMLScriptElement | HTMLLinkElement

/** Doubles with every try, also across the starts that were in vain. */
let pauseMs = Math.min(PAUSE_MS * 2 ** Number(session.get(STARTS_KEY)), PAUSE_MAX_MS)
let appCame = false
let startingAgain = false
let typedAt = 0

export function watchFiles(): void {
  addEventListener('error', ({ target }) => isOwn(target) && onFile(target, false), true)
  addEventListener('error', ({ error, filename }) => {
    // A notice in a script's place counts as come, though nothing of it has run. What runs can throw such errors, too.
    if (document.readyState === 'complete') return
    const file = [...document.scripts].find(({ src }) => src === filename)
    if (error instanceof SyntaxError && isOwn(file) && file.type !== 'module') void askAgain(file)
  })
  // A window hears nothing of the files that have come.
  document.addEventListener('load', ({ target }) => isOwn(target) && onFile(target, !isEmptySheet(target)), true)
  addEventListener('input', () => (typedAt = Date.now()), true)
}

/** For the app's page. Its own line under the name takes the words' place. */
export function watchStart(): void {
  // Only once: where an engine counts wrongly what has come, a release that throws would start again for ever.
  const { type } = asRecord(performance.getEntriesByType('navigation')[0])
  if (type !== 'reload') addEventListener('error', onError)
  setTimeout(() => {
    const line = document.getElementById('cosmos-home-state')
    if (isHere() || !line) return
    line.textContent = STILL_LOADING[document.documentElement.lang] ?? ''
    line.classList.add('on')
  }, SAY_SO_MS)
  setTimeout(() => isHere() || void startAgain(), PATIENCE_MS)
}

function onFile(file: OwnFile, came: boolean): void {
  const isApp = file instanceof HTMLScriptElement && file.type === 'module'
  if (isApp && came) {
    appCame = true
    session.remove(STARTS_KEY)
  } else if (isApp) void startAgain()
  else if (!came) void askAgain(file)
}

/** Of an answer without a length, a browser takes the half that came before the line was cut for the whole. */
async function onError({ filename }: ErrorEvent): Promise<void> {
  const [came] = performance.getEntriesByName(filename)
  if (isHere() || !(came instanceof PerformanceResourceTiming && came.initiatorType === 'script')) return
  // It is not told of every answer.
  if (came.decodedBodySize === 0) return
  while (new Blob([await textAt(filename)]).size <= came.decodedBodySize) {
    if (pauseMs === PAUSE_MAX_MS) return
    await pause()
  }
  appCame = false
  void startAgain()
}

/** An app that runs is left alone, whatever the browser has told of its script. */
function isHere(): boolean {
  return appCame || window.ewAppVer !== undefined
}

function isOwn(file?: EventTarget | null): file is OwnFile {
  return file instanceof Element && file.matches(OWN_FILE)
}

/** So the browser takes a notice in its place. */
function isEmptySheet(file: OwnFile): boolean {
  return file instanceof HTMLLinkElement && !file.sheet?.cssRules.length
}

async function startAgain(): Promise<void> {
  if (startingAgain) return
  startingAgain = true
  do await pause()
  while (!isHere() && !(await canStart()))
  while (Date.now() - typedAt < TYPING_MS) await sleep(TYPING_MS)
  if (isHere()) return
  session.set(STARTS_KEY, String(Number(session.get(STARTS_KEY)) + 1))
  location.reload()
}

/** One that something here blocks is not asked for without end. */
async function askAgain(lost: OwnFile): Promise<void> {
  const address = lost instanceof HTMLLinkElement ? lost.href : lost.src
  do {
    if (pauseMs === PAUSE_MAX_MS) return
    await pause()
  } while (!isCode(await textAt(address)))
  // A clone would count as run.
  const next = document.createElement(lost.localName)
  for (const { name, value } of lost.attributes) next.setAttribute(name, value)
  lost.replaceWith(next)
}

/**
 * The host may have gone on to another release, whose page names another script. Of several servers that take turns, the
 * next may have it.
 */
async function canStart(): Promise<boolean> {
  const [, script] = APP_SCRIPT.exec(await textAt(location.pathname)) ?? []
  return script !== undefined && (isCode(await textAt(script)) || isCode(await textAt(script)))
}

/** Some hosts answer with a page what they do not have. */
function isCode(text: string): boolean {
  return /^\s*[^\s<]/.test(text)
}

/** Renews the browser's copy, which may be a refusal or a notice that the host told it to keep. */
async function textAt(address: string): Promise<string> {
  try {
    const file = await fetch(address, { cache: 'reload', signal: AbortSignal.timeout(ANSWER_MS) })
    return file.ok ? await file.text() : ''
  } catch {
    return ''
  }
}

/** Ends early when the network is back. Many pages lose the same host at once, and must not all come back at once. */
async function pause(): Promise<void> {
  const back = new Promise((over) => addEventListener('online', over, { once: true }))
  await Promise.race([back, sleep(pauseMs * (0.5 + Math.random()))])
  pauseMs = Math.min(2 * pauseMs, PAUSE_MAX_MS)
}
