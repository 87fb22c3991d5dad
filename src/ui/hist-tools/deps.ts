/** What the history tools are given. They hold no history of their own. */

import type { HistEntry } from '@/util/hist-entry'
import type { HistSync } from '@/viewcore/hist-sync'

export interface HistToolsDeps {
  composer: HTMLElement
  /** The quote bar stands in front of it. */
  composeRow: HTMLElement
  headRight: HTMLElement
  nameButton: HTMLElement
  searchButton: HTMLElement
  sync: HistSync
  /** The key of the open thread. */
  line(): string
  /** Every drawable entry of the open thread, in order. */
  list(): HistEntry[]
  renderKeep(from: number): void
  renderAt(from: number, place: () => void): void
  /** Takes out of the local history what the sync knows to be deleted. */
  dropDeleted(): void
  hasStaged(): boolean
  /** The title of whoever said it; "" for the user. */
  whoOf(entry: Pick<HistEntry, 'r' | 'brain'>): string
}

export let tools: HistToolsDeps

export function setTools(deps: HistToolsDeps): void {
  tools = deps
}
