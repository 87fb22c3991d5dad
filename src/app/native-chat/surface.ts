/** Asks once whether the shell's surface is new enough to take over, and from then on keeps it in step. */

import { byId } from '@/ui/dom'
import { renderStaged } from '@/ui/staged'
import { chatOpen, currentTab, goToChat } from '@/ui/tabnav'
import { mayFail } from '@/util/attempt'
import { askShell } from '@/util/native-shell'
import { asRecord, asText } from '@/util/read'
import { onAccountChange } from '../account'
import { CALLPTT } from '../call'
import { closeNativeComposerMenus } from '../native-composer-menus'
import { onLangChange } from '../on-lang'
import { privacyDocEl } from '../platform'
import { blankSnapshot, currentView, snapshotOf, type View } from './snapshot'
import { deps, PLUGIN, shell } from './state'

const NATIVE_CHAT_SURFACE_MIN_SHELL = 3
const SELF_CHECK_MS = 800
/** A timer that is this late was lost while the page was frozen. */
const TIMER_LOST_MS = 1500

/** The view that the shell was last told of; empty when that failed. */
let lastWant = ''
let due: { timer: number; since: number } | undefined

export async function probe(): Promise<void> {
  const receipt = asRecord(await mayFail('native-chat', () => askShell(PLUGIN, 'configure', blankSnapshot())))
  shell.version = Number(/^v(\d+)$/.exec(asText(receipt.surface))?.[1] ?? 0)
  shell.authFill = receipt.authFill === true
  if (shell.version >= NATIVE_CHAT_SURFACE_MIN_SHELL) takeOver()
  else delete document.documentElement.dataset.nativeShell
}

/** However many ask in one turn of the event loop, the shell is told once, after it. */
export function sync(): void {
  if (!shell.live || (due && Date.now() - due.since <= TIMER_LOST_MS)) return
  clearTimeout(due?.timer)
  due = { timer: window.setTimeout(tellShell), since: Date.now() }
}

/** At once, and with the keyboard: a menu has put words into the field. */
export function focusComposer(): void {
  void configure({ ...snapshotOf({ visible: true, surface: 'chat' }), composerFocus: true })
}

function takeOver(): void {
  shell.live = window.__uvraNativeSurfaceLive = true
  document.documentElement.dataset.nativeShell = '1'
  watchThePage()
  // The router goes home on this event. Whoever a notification has led into a chat by now stays there.
  const inChat = chatOpen() && currentTab() === 'chat'
  dispatchEvent(new Event('uvra-native-interaction-ready'))
  if (inChat) goToChat()
  renderStaged()
  sync()
}

function watchThePage(): void {
  const observer = new MutationObserver(sync)
  observer.observe(document.body, { attributeFilter: ['data-tab', 'data-screen', 'data-overlay'], childList: true })
  observer.observe(byId('authgate'), { attributeFilter: ['class'], childList: true, subtree: true })
  observer.observe(byId('logwrap'), { childList: true })
  for (const el of [byId('consentgate'), deps.composeEl]) observer.observe(el, { attributeFilter: ['class'] })
  // Only the page's own writing raises this: what is typed natively comes as an action.
  deps.ta.addEventListener('input', sync)
  document.addEventListener('visibilitychange', sync)
  onAccountChange(sync)
  onLangChange(sync)
  setInterval(() => !document.hidden && codeOf(wantedView()) !== lastWant && sync(), SELF_CHECK_MS)
}

function tellShell(): void {
  due = undefined
  const view = wantedView()
  lastWant = codeOf(view)
  const composing = view?.visible === true && view.surface === 'chat'
  makeRoom(composing)
  if (!composing) closeNativeComposerMenus()
  // The page's fields must not fight the curtain's for the keyboard.
  const focused = document.activeElement
  if (view?.visible && view.surface === 'auth' && focused instanceof HTMLElement) focused.blur()
  void configure(view ? snapshotOf(view) : blankSnapshot())
}

async function configure(snapshot: object): Promise<void> {
  try {
    await askShell(PLUGIN, 'configure', snapshot)
  } catch {
    // The next self-check tries again.
    lastWant = ''
    makeRoom(false)
  }
}

/** None while one of our documents is open: it lies even over the gate. */
function wantedView(): View | undefined {
  return privacyDocEl ? undefined : currentView()
}

function codeOf(view: View | undefined): string {
  return view ? `${view.visible} ${view.surface}` : 'doc'
}

function makeRoom(forComposer: boolean): void {
  document.body.classList.toggle('native-chat-interaction', forComposer)
  document.body.classList.toggle('native-callbar', forComposer && CALLPTT.inCall())
  document.body.classList.toggle('native-quote', byId('logwrap').querySelector(':scope > .hqbar') !== null)
}
