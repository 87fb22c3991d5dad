/** The ledger's entries, and how each keeps hold of its bubble through the redraws of the log. */

import { type FateState, isWaiting } from '@/util/fate-step'
import { textAsServerKeeps } from '@/util/kept-text'
import type { ThreadId } from '@/wire/types'
import { pinInNextFrame } from '../bubble'
import { ownText, paintFate, type QueueAction } from './marks'

export interface FateEntry {
  cmid: string
  brain: ThreadId
  /** By its text the bubble is found again. */
  text: string
  el?: HTMLElement
  state: FateState
  why: string
  /** An action on this line awaits the cloud's answer. */
  busy: boolean
  /** The edited text that is on its way. */
  pendingText: string
  /** The connection that told of its state is gone. */
  unheard?: boolean
  /** The order in which the line's own turn began; 0 when it is not running. */
  started: number
  /** The line whose turn took this one in. */
  lead?: FateEntry
}

export interface Lines {
  /** Oldest first. */
  all(): FateEntry[]
  get(cmid: string): FateEntry | undefined
  getOrAdd(cmid: string): FateEntry
  remove(entry: FateEntry): void
  bind(entry: FateEntry, bubble: HTMLElement): void
  /** Applies `change` and draws the entry, under its bubble if that can be found. */
  update(entry: FateEntry, change?: Partial<FateEntry>): void
}

interface LinesDeps {
  logEl: HTMLElement
  onScreen(thread: ThreadId): boolean
  onPress(entry: FateEntry, action: QueueAction): void
  onEditOvertaken(thread: ThreadId): void
}

const ENTRIES_MAX = 40
/** The states that are worth a search for the bubble. */
const LIVE: readonly FateState[] = ['queued', 'editing', 'handed', 'read', 'uncertain', 'merged']

export function isBeingEdited(entry: FateEntry): boolean {
  return entry.state === 'editing' && !entry.busy
}

/** Its state once it is edited no longer. What nobody can know is not shown. */
export function afterEdit({ unheard }: FateEntry): FateState {
  return unheard ? '' : 'queued'
}

export function createLines({ logEl, onScreen, onPress, onEditOvertaken }: LinesDeps): Lines {
  const entries = new Map<string, FateEntry>()

  function getOrAdd(cmid: string): FateEntry {
    const known = entries.get(cmid)
    if (known) return known
    if (entries.size >= ENTRIES_MAX) dropOldest()
    const entry: FateEntry = { cmid, brain: '', text: '', state: '', why: '', busy: false, pendingText: '', started: 0 }
    entries.set(cmid, entry)
    return entry
  }

  /** No receipt will reach it any more, so it must not go on saying that it waits. */
  function dropOldest(): void {
    const oldest = [...entries.values()].find((entry) => !isBeingEdited(entry))
    if (!oldest) return
    if (isWaiting(oldest.state)) update(oldest, { state: '' })
    entries.delete(oldest.cmid)
  }

  function bind(entry: FateEntry, bubble: HTMLElement): void {
    entry.el = bubble
    bubble.dataset.mf = entry.cmid
  }

  function update(entry: FateEntry, change?: Partial<FateEntry>): void {
    const wasEdited = isBeingEdited(entry)
    Object.assign(entry, change)
    // Whoever gives an edit up leaves the line queued, or without a state when nobody can know.
    if (wasEdited && !['editing', 'queued', ''].includes(entry.state)) onEditOvertaken(entry.brain)
    if (!entry.el?.isConnected) {
      entry.el = undefined
      const found = LIVE.includes(entry.state) && findBubble(entry)
      if (found) bind(entry, found)
    }
    if (!entry.el) return
    paintFate(entry.el, entry, (action) => onPress(entry, action))
    // A mark makes its bubble taller, and its keys must not end up below the edge.
    pinInNextFrame(false)
  }

  /** No mark is better than a mark under another line. */
  function findBubble({ cmid, brain, text }: FateEntry): HTMLElement | undefined {
    if (!text || !onScreen(brain)) return undefined
    const bubbles = [...logEl.querySelectorAll<HTMLElement>('.bubble.me')]
    return (
      bubbles.find((bubble) => bubble.dataset.mf === cmid) ??
      bubbles.findLast((bubble) => !bubble.dataset.mf && textAsServerKeeps(ownText(bubble)) === textAsServerKeeps(text))
    )
  }

  return {
    all: () => [...entries.values()],
    get: (cmid) => entries.get(cmid),
    getOrAdd,
    remove: ({ cmid }) => entries.delete(cmid),
    bind,
    update,
  }
}
