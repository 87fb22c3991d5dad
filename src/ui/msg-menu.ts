/** A message's actions: a long press, a right click or the keyboard opens them in a row beside its bubble. */

import { type MessageKey, t } from '@/i18n'
import { isOpenThread } from '@/net/active-brain'
import { copyText } from '@/util/clipboard'
import type { HistEntry } from '@/util/hist-entry'
import { onThreadCleared } from '@/util/thread-cleared'
import { onWipe } from '@/util/wipe'
import type { IconName } from './icon-names'
import { withRoom } from './lazy'
import { onLogChange } from './log-patch'
import { watchPresses } from './msg-menu/press'
import { toast } from './notify'
import type { Sheet } from './sheet'

export interface MsgMenuContext {
  /** It may be redrawn away while an action waits. */
  bubble: HTMLElement
  /** The picture under the press. */
  image?: HTMLImageElement
  /** The text as it was written; "" for a press on a picture. */
  text: string
  /** The log draws the text as Markdown. */
  md: boolean
  side: 'me' | 'cc'
  entry?: HistEntry
}

export interface MsgMenuItem {
  id: string
  label: MessageKey
  icon: IconName
  when(context: MsgMenuContext): boolean
  /** Runs after the menu has closed. */
  run(context: MsgMenuContext): void
}

export interface OpenMenu {
  el: HTMLElement
  bubble: HTMLElement
  /** Whether its bubble has left the place where the menu was opened. */
  adrift(): boolean
  close(): void
}

let items: MsgMenuItem[] = [
  { id: 'copy', label: 'chat.copy', icon: 'copy', when: hasText, run: ({ text }) => void copyWithToast(text) },
  { id: 'select', label: 'msgmenu.select', icon: 'text-select', when: hasText, run: selectText },
]
let entryOf: (bubble: HTMLElement) => HistEntry | undefined = () => undefined
let itemsAreHere = () => Promise.resolve<unknown>(undefined)
let menuIsLate = true
let menu: OpenMenu | undefined
let selectSheet: Sheet | undefined

/** A press may come before the blocks that add their items. The menu then waits for `loadItems`. */
export function initMsgMenu(log: HTMLElement, loadItems = itemsAreHere): void {
  itemsAreHere = loadItems
  const openMenu = () => (menu?.el.isConnected ? menu : undefined)
  watchPresses(log, { openMenu, isLate: () => menuIsLate, open: openMsgMenu })
  // A message that is deleted elsewhere takes its menu along.
  onLogChange(() => openMenu()?.bubble.isConnected === false && menu?.close())
}

/** `y` is the height of the finger. */
export function openMsgMenu(bubble: HTMLElement, pressed: Element, y: number): void {
  withRoom(Promise.all([import('./msg-menu/row'), itemsAreHere()]), ([{ openRow }]) => {
    menuIsLate = false
    closeMsgMenu()
    if (bubble.isConnected) menu = openRow({ bubble, pressed, y, entry: entryOf(bubble) }, items)
  })
}

/** Adds an item at the end, or in front of the one named by `before`. An item of the same id is replaced. */
export function registerMsgMenuItem(item: MsgMenuItem, { before }: { before?: string } = {}): void {
  items = items.filter(({ id }) => id !== item.id)
  const at = items.findIndex(({ id }) => id === before)
  items.splice(at < 0 ? items.length : at, 0, item)
}

export function setMsgEntryOf(lookUp: typeof entryOf): void {
  entryOf = lookUp
}

/** Closes the menu and its text sheet. */
export function closeMsgMenu(): void {
  menu?.close()
  selectSheet?.close()
  menu = selectSheet = undefined
}
onWipe('history sync, quote, search and menu', closeMsgMenu)
onThreadCleared((thread) => isOpenThread(thread) && closeMsgMenu())

export async function copyWithToast(text: string): Promise<void> {
  toast(t((await copyText(text)) ? 'chat.copied' : 'msgmenu.copy_fail'))
}

function hasText({ text }: MsgMenuContext): boolean {
  return text !== ''
}

function selectText(context: MsgMenuContext): void {
  withRoom(import('./msg-menu/row'), ({ openSelectSheet }) => {
    selectSheet = openSelectSheet(context)
  })
}
