/**
 * The tabs of one device. Each holds a lock in its own name, which the browser lets go of when the tab ends, however
 * it ends. A page that is not served securely has no locks, and takes itself for the only tab.
 */

import { attempt } from '@/util/attempt'
import { randomHex } from '@/util/marks'

const PREFIX = 'uvra-tab:'

export const TAB_ID = randomHex()

/** What follows the end of a tab, by its id. */
const awaited = new Map<string, Set<(tabId: string) => void>>()

export function joinTabs(tabId = TAB_ID): void {
  // A page that holds a lock cannot be kept for the Back key.
  const untilHidden = () => new Promise((letGo) => addEventListener('pagehide', letGo, { once: true }))
  const hold = () => void withLock(tabId, untilHidden)
  hold()
  addEventListener('pageshow', ({ persisted }) => persisted && hold())
}

export async function otherTabLives(): Promise<boolean> {
  return (await otherTabs()).length > 0
}

/** Their ids. */
export async function otherTabs(): Promise<string[]> {
  const { held = [] } = (await navigator.locks?.query().catch(() => undefined)) ?? {}
  // While it sees to what follows the end of a tab, this page holds that one's lock as well.
  const here = held.find(({ name }) => name === PREFIX + TAB_ID)?.clientId
  const others = held.filter(({ name = '', clientId }) => name.startsWith(PREFIX) && clientId !== here)
  return others.map(({ name = '' }) => name.slice(PREFIX.length))
}

/** Runs `step` once that tab has ended, and in one of the remaining tabs at a time. Asked again, it still runs once. */
export function afterTab(tabId: string, step: (tabId: string) => void): void {
  const steps = awaited.get(tabId)
  if (steps) {
    steps.add(step)
    return
  }
  const all = new Set([step])
  awaited.set(tabId, all)
  void withLock(tabId, () => {
    awaited.delete(tabId)
    for (const each of all) attempt('tabs', () => each(tabId))
  })
}

async function withLock(tabId: string, use: () => unknown): Promise<void> {
  await navigator.locks?.request(PREFIX + tabId, use).catch((error: unknown) => console.warn('[tabs]', error))
}
