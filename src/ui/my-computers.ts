/** The one repaint of everything that shows the roster: the home list, and the computers sheet or engines page while open. */

import { activeBrain } from '@/net/active-brain'
import { attempt } from '@/util/attempt'
import { onWipe } from '@/util/wipe'
import type { ThreadId } from '@/wire/types'
import { createChatList } from './chatlist'
import type { ListFacts } from './chatlist/model'
import type { EnginesPageDeps } from './engines-page'
import type { OnRename } from './inline-rename'
import { withRoom } from './lazy'
import type { ComputersSheetDeps } from './my-computers/sheet'

export interface MyComputersDeps extends ComputersSheetDeps, EnginesPageDeps, Pick<ListFacts, 'liveOf' | 'bgOf'> {
  listEl: HTMLElement
  pickThread(thread: ThreadId): void
  onRename: OnRename
}

let deps: MyComputersDeps
let renderChatList: (() => void) | undefined
let sheetRoom: typeof import('./my-computers/sheet') | undefined
let enginesRoom: typeof import('./engines-page') | undefined

export function initMyComputers(record: MyComputersDeps): void {
  deps = record
  renderChatList = createChatList({ el: deps.listEl, getFacts, onPick, onRename: deps.onRename })
  renderMyComputersEntry()
}

/** Cheap when nothing changed, so whoever may have changed something just calls it. */
export function renderMyComputersEntry(): void {
  attempt('my-computers', () => renderChatList?.())
  sheetRoom?.renderMyComputersList()
  enginesRoom?.renderEnginesPage()
}

export function openMyComputers(): void {
  withRoom(import('./my-computers/sheet'), (room) => {
    sheetRoom = room
    room.openComputersSheet(deps)
  })
}

/** No control leads here at present. */
export function openEnginesPage(): void {
  withRoom(import('./engines-page'), (room) => {
    enginesRoom = room
    room.openEnginesPage(deps)
  })
}

export function closeMyComputers(): void {
  sheetRoom?.closeComputersSheet()
}

function getFacts(): ListFacts {
  const { getComputers, getLine, liveOf, bgOf } = deps
  return { computers: getComputers(), activeBrain, line: getLine(), liveOf, bgOf }
}

function onPick(thread: ThreadId): void {
  deps.pickThread(thread)
  renderMyComputersEntry()
}

onWipe('roster', renderMyComputersEntry)
