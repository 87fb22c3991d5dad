/**
 * Brings the log into line with a list of entries. The nodes of an unchanged entry stay where they are, so a redraw
 * costs what changed, and a bubble under a finger or a playing video is left alone.
 */

import { attempt } from '@/util/attempt'
import type { HistEntry } from '@/util/hist-entry'
import { logEl } from './bubble'

export interface LogItem {
  entry: HistEntry
  /** Differs whenever the entry has to be drawn anew. */
  sig: string
  /** Its number and time, which can change under nodes that stay. */
  stamp: string
}

interface Painter {
  /** Appends one entry's nodes to the log; one that fails is left out. */
  draw(entry: HistEntry): void
  restamp(entry: HistEntry, nodes: Element[]): void
}

interface Drawn extends LogItem {
  nodes: Element[]
}

/** The paging rows are placed by their own step, wherever they belong. */
const ROW = '.histrow'
/** Has no entry yet and ends up below all that have. */
const LIVE = '.tk-live'

/** In the order of the log. */
let drawn = new Map<HistEntry, Drawn>()

/** Every node without an entry goes. */
export function patchLog(head: Element[], items: LogItem[], { draw, restamp }: Painter): void {
  const hadFocus = logEl.contains(document.activeElement)
  const unchanged = ({ entry, sig }: LogItem) => (drawn.get(entry)?.sig === sig ? drawn.get(entry) : undefined)
  const staying = new Set([...head, ...items.flatMap((item) => unchanged(item)?.nodes ?? [])])
  for (const node of [...logEl.children]) if (!staying.has(node) && !node.matches(`${ROW}, ${LIVE}`)) node.remove()

  function paint(item: LogItem): Drawn {
    const kept = unchanged(item)
    if (kept && kept.stamp !== item.stamp) restamp(item.entry, kept.nodes)
    return { ...item, nodes: kept?.nodes ?? drawAtEnd(item.entry, draw) }
  }

  drawn = new Map(items.map((item) => [item.entry, paint(item)]))
  arrange([...head, ...[...drawn.values()].flatMap(({ nodes }) => nodes)])
  // The keyboard stays in the log when the message it was on is deleted or drawn anew.
  if (hadFocus && !logEl.contains(document.activeElement)) logEl.focus({ preventScroll: true })
}

/** Nodes that were put at the end of the log by hand count as the entry's own from now on. */
export function adoptNodes(item: LogItem, nodes: Element[]): void {
  drawn.set(item.entry, { ...item, nodes })
}

export function emptyLog(): void {
  drawn.clear()
  logEl.replaceChildren()
}

export function isDrawn(entry: HistEntry): boolean {
  return drawn.has(entry)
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

function drawAtEnd(entry: HistEntry, draw: Painter['draw']): Element[] {
  const last = logEl.lastElementChild
  attempt('thread', () => draw(entry))
  const nodes: Element[] = []
  for (let node = logEl.lastElementChild; node && node !== last; node = node.previousElementSibling) nodes.unshift(node)
  return nodes
}

function arrange(nodes: Element[]): void {
  let place = logEl.firstElementChild
  for (const node of nodes) {
    while (place?.matches(ROW)) place = place.nextElementSibling
    if (node === place) place = node.nextElementSibling
    else logEl.insertBefore(node, place)
  }
}
