/**
 * Brings the log into line with a list of entries. The nodes of an unchanged entry stay where they are, so a redraw
 * costs what changed, and a bubble under a finger or a playing video is left alone. What stands in the log without
 * being an entry is a resident: it names its place once, and stays attached through every redraw.
 */

import { isOpenThread } from '@/net/active-brain'
import { attempt } from '@/util/attempt'
import type { HistEntry } from '@/util/hist-entry'
import type { ThreadId } from '@/wire/types'
import { landAbove, logEl, pinInNextFrame } from './bubble'
import { type Place, slotOf, staysBelow } from './log-patch/places'

export type { Place }

export interface LogItem {
  entry: HistEntry
  /** Differs whenever the entry has to be drawn anew. */
  sig: string
  /** Its number and time, which can change under nodes that stay. */
  stamp: string
}

interface Painter {
  /** One entry's nodes. It may take over those it `had`, or a resident; an entry that fails is left out. */
  draw(entry: HistEntry, had: Element[]): Element[]
  restamp(entry: HistEntry, nodes: Element[]): void
}

interface Drawn extends LogItem {
  nodes: Element[]
}

/** The paging rows are placed by their own step, wherever they belong. */
const ROW = '.histrow'

/** In the order of the log. */
let drawn = new Map<HistEntry, Drawn>()
/** Of two in one place, the one that came first stands above. */
const residents = new Map<Element, { place: Place; thread?: ThreadId }>()
const listeners = new Set<() => void>()

/** "here": after the entry that is the last now. With a `thread` it shows only while that one is open. */
export function reside(el: Element, where: Place | 'here', thread?: ThreadId): void {
  const here = !thread || isOpenThread(thread) ? { after: drawnEntries().at(-1) ?? null } : 'last'
  const place = where === 'here' ? here : where
  residents.set(el, { place, thread })
  el.toggleAttribute('data-below', staysBelow(place, drawnEntries()))

  const order = inOrder().filter((node) => node === el || node.parentNode === logEl)
  const next = order[order.indexOf(el) + 1] ?? null
  const inPlace = el.parentNode === logEl && pastRows(el.nextElementSibling) === next
  if (!order.includes(el)) detach(el)
  else if (!inPlace) {
    logEl.insertBefore(el, next)
    pinInNextFrame(false)
  }
}

export function leave(el: Element): void {
  const hadFocus = el.contains(document.activeElement)
  if (!residents.delete(el)) return
  detach(el)
  if (hadFocus) logEl.focus({ preventScroll: true })
}

/** Entries were drawn, went or changed, or another thread opened. Returns the operation that stops listening. */
export function onLogChange(listener: () => void): () => void {
  listeners.add(listener)
  return () => void listeners.delete(listener)
}

/** Every node that is neither an entry's nor a resident goes. */
export function patchLog(head: Element[], items: LogItem[], { draw, restamp }: Painter): void {
  const hadFocus = logEl.contains(document.activeElement)
  const settled = new Set(logEl.children)

  /** Above the next entry that stands already, so that nothing new has to be moved. */
  const standing = items.map(({ entry }) => drawn.get(entry)?.nodes[0])

  function paint(item: LogItem, at: number): Drawn {
    const { entry, sig, stamp } = item
    const before = drawn.get(entry) ?? replacedBy(item)
    if (before?.entry !== entry || before.sig !== sig) {
      const next = standing.find((node, place) => node && place > at)
      return drawAnew(item, () => landAbove(next, () => draw(entry, before?.nodes ?? [])))
    }
    if (before.stamp !== stamp) restamp(entry, before.nodes)
    return { ...item, nodes: before.nodes }
  }

  drawn = new Map(items.map((item, at) => [item.entry, paint(item, at)]))
  arrange([...head, ...inOrder()], settled)
  for (const [el, { place }] of residents) el.toggleAttribute('data-below', staysBelow(place, drawnEntries()))
  // The keyboard stays in the log when the message it was on is deleted or drawn anew.
  if (hadFocus && !logEl.contains(document.activeElement)) logEl.focus({ preventScroll: true })
  tellListeners()
}

/** Adds one entry below the others without looking at them. */
export function appendToLog(item: LogItem, draw: () => Element[]): Element[] {
  const settled = new Set(residents.keys())
  const added = drawAnew(item, draw)
  const { nodes } = added
  drawn.set(item.entry, added)
  // A resident that became the entry's bubble stays where it stands, and the entry's other nodes gather round it.
  const at = nodes.findIndex((node) => settled.has(node))
  const kept = nodes[at]
  kept?.before(...nodes.slice(0, at))
  kept?.after(...nodes.slice(at + 1))
  tellListeners()
  return nodes
}

/** The next patch draws these anew. True when there are any. */
export function markStale(test: (entry: HistEntry) => boolean): boolean {
  const stale = [...drawn.values()].filter(({ entry }) => test(entry))
  for (const item of stale) item.sig = ''
  return stale.length > 0
}

/** Forgets the entries. The residents stay for the next patch to place. */
export function emptyLog(): void {
  drawn.clear()
  for (const node of [...logEl.children]) if (!residents.has(node)) node.remove()
}

export function isDrawn(entry: HistEntry): boolean {
  return drawn.has(entry)
}

export function drawnEntries(): HistEntry[] {
  return [...drawn.keys()]
}

/** The oldest entry that stands in the log. */
export function firstDrawn(): HistEntry | undefined {
  for (const [entry, { nodes }] of drawn) if (nodes[0]?.isConnected) return entry
  return undefined
}

/** Where the first drawn entry that passes `test` begins. */
export function startOfEntry(test: (entry: HistEntry) => boolean): Element | undefined {
  for (const [entry, { nodes }] of drawn) if (nodes[0]?.isConnected && test(entry)) return nodes[0]
  return undefined
}

function drawAnew(item: LogItem, draw: () => Element[]): Drawn {
  const nodes = attempt('thread', draw) ?? []
  for (const node of nodes) if (residents.delete(node)) node.removeAttribute('data-below')
  return { ...item, nodes }
}

/** A merge may put the cloud's fuller copy of a spoken reply in the place of ours. */
function replacedBy({ entry }: LogItem): Drawn | undefined {
  if (entry.kind !== 'voice' || !entry.seq) return undefined
  return [...drawn.values()].find(({ entry: old }) => old.kind === 'voice' && old.seq === entry.seq)
}

/** The nodes of all entries, and the open thread's residents between them. */
function inOrder(): Element[] {
  const entries = drawnEntries()
  const here = [...residents].filter(([, { thread }]) => !thread || isOpenThread(thread))
  return [
    ...here.map(([el, { place }]) => ({ slot: slotOf(place, entries), nodes: [el] })),
    ...[...drawn.values()].map(({ nodes }, slot) => ({ slot, nodes })),
  ]
    .sort((a, b) => a.slot - b.slot)
    .flatMap(({ nodes }) => nodes)
}

/** Moving a node costs it the focus, so of those that were `settled` before, only one whose place changed is moved. */
function arrange(nodes: Element[], settled: Set<Element>): void {
  const wanted = new Set(nodes)
  for (const node of [...logEl.children]) if (!wanted.has(node) && !node.matches(ROW)) node.remove()

  let place = logEl.firstElementChild
  for (const node of nodes) {
    const mayPass = (other: Element) => settled.has(node) && (residents.has(other) || !settled.has(other))
    while (place && place !== node && (place.matches(ROW) || mayPass(place))) place = place.nextElementSibling
    if (node === place) place = node.nextElementSibling
    else logEl.insertBefore(node, place)
  }
}

function detach(el: Element): void {
  if (el.parentNode !== logEl) return
  el.remove()
  pinInNextFrame(false)
}

function pastRows(node: Element | null): Element | null {
  return node?.matches(ROW) ? pastRows(node.nextElementSibling) : node
}

function tellListeners(): void {
  for (const listener of listeners) attempt('log-change', listener)
}
