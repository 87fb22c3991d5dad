/**
 * The router. The app has three places (list, chat, "Me") and no navigation history: where the user is stands in
 * attributes of the body, which only this module writes and which style sheets and other blocks follow.
 * It listens for the native surface from the moment it is loaded, since that may report before any `init…`.
 */

import { attempt } from '@/util/attempt'
import { inNativeShell } from '@/util/native-shell'
import { asRecord, asText } from '@/util/read'
import { onWipe } from '@/util/wipe'
import { leaveDialogs } from './dialog'
import { closestTo, setAttr } from './dom'

export type Tab = 'chat' | 'me'

export interface TabNavDeps {
  /** Gets the raw thread id of a notification link. */
  onThread(thread: string): void
}

/** What the native chat surface replaces. */
const NATIVE_REPLACES = '#contacts, footer, #tabnav, #onboard'

let deps: TabNavDeps | undefined

addEventListener('uvra-native-interaction-ready', pruneNativeLegacyMobileSurfaces)

export function initTabNav(record: TabNavDeps): void {
  deps = record
  document.addEventListener('click', followTap)
  goToList()
  openFromNotification(location.href)
  navigator.serviceWorker?.addEventListener('message', ({ data }) => {
    const { type, url } = asRecord(data)
    if (type === 'ew_open') openFromNotification(asText(url))
  })
}

export function currentTab(): Tab {
  return document.body.dataset.tab === 'me' ? 'me' : 'chat'
}

/** The chat is the screen that is shown, or the one that "Me" leads back to. */
export function chatOpen(): boolean {
  return document.body.dataset.screen === 'chat'
}

/** The list stands before the chat. Before the router has run neither does. */
export function chatHidden(): boolean {
  return document.body.dataset.screen === 'list'
}

/** The chat tab comes back on the screen it was left on. */
export function setTab(tab: string | undefined): void {
  setAttr(document.body, 'data-tab', tab === 'me' ? 'me' : 'chat')
  for (const button of document.querySelectorAll<HTMLElement>('.tabnav-btn')) {
    const current = button.dataset.tab === currentTab()
    button.classList.toggle('on', current)
    button.setAttribute('aria-selected', String(current))
  }
}

/** Home, where every back path ends. The active thread stays the active one. */
export function goToList(): void {
  showScreen('list')
}

/** Shows the active thread; whoever means another one switches to it first. */
export function goToChat(): void {
  showScreen('chat')
}

/** The thread that a notification link names, or "". */
export function brainFromNotifyUrl(raw: string): string {
  try {
    return new URL(raw, 'https://uvra.invalid').searchParams.get('b') ?? ''
  } catch {
    return ''
  }
}

/** Opens the conversation that the link names; false when it names none. */
export function openFromNotification(raw: string): boolean {
  const thread = brainFromNotifyUrl(raw)
  if (!thread) return false
  // Under an open picture or sheet the tap would seem to do nothing.
  attempt('tabnav', leaveDialogs)
  attempt('tabnav', () => deps?.onThread(thread))
  goToChat()
  return true
}

/** The link has been followed. A reload leads to where the tab is by then, and another person nowhere. */
export function forgetLinkedThread(): void {
  const address = new URL(location.href)
  if (!address.searchParams.has('b')) return
  address.searchParams.delete('b')
  history.replaceState(history.state, '', address)
}
onWipe('open thread', forgetLinkedThread)

/** Inside a shell, once: takes out the parts of the page that the native surface draws itself. */
export function pruneNativeLegacyMobileSurfaces(): boolean {
  if (!inNativeShell() || document.body.dataset.nativeCosmosPruned) return false
  goToList()
  for (const replaced of document.querySelectorAll(NATIVE_REPLACES)) replaced.remove()
  document.body.dataset.nativeCosmosPruned = '1'
  return true
}

function showScreen(screen: 'list' | 'chat'): void {
  setAttr(document.body, 'data-screen', screen)
  setAttr(document.body, 'data-home-idle', screen === 'list' ? '1' : '')
  setTab('chat')
}

function followTap(event: MouseEvent): void {
  if (closestTo(event, '#backtolist, #metab-back-chat')) goToList()
  const toTab = closestTo(event, '.tabnav-btn, [data-tab-target]')
  if (toTab) setTab(toTab.dataset.tabTarget ?? toTab.dataset.tab)
}
