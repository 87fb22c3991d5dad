/** Rows of the settings come and go with what is known, and move nothing in sight: a finger may be on its way there. */

import { overlayOpen } from '../dialog'
import { currentTab } from '../tabnav'

/** Null keeps a row's room while nobody can tell yet whether there is something to show. */
type Shown = boolean | null

const wishes = new Map<HTMLElement, Shown>()

/** Whoever opens the page, or something over it, finds every row in its place. */
export function initRows(): void {
  const settle = () => {
    for (const [row, shown] of wishes) give(row, shown)
  }
  new MutationObserver(settle).observe(document.body, { attributeFilter: ['data-tab', 'data-overlay'] })
}

/** In sight, a row that goes leaves its room behind, and one for which there is no room comes at the next opening. */
export function showWhen(shown: Shown, ...rows: HTMLElement[]): void {
  for (const row of rows) {
    wishes.set(row, shown)
    if (row.hidden === (shown === false) && keepsRoom(row) === (shown === null)) continue
    const wasHidden = row.hidden
    const places = keysInSight(row).map((key) => ({ key, top: topOf(key) }))
    give(row, shown)
    if (places.every(({ key, top }) => topOf(key) === top)) continue
    give(row, wasHidden ? false : shown || null)
  }
}

function give(row: HTMLElement, shown: Shown): void {
  row.hidden = shown === false
  row.classList.toggle('setpg-room', shown === null)
}

function keepsRoom(row: HTMLElement): boolean {
  return row.classList.contains('setpg-room')
}

function keysInSight(except: HTMLElement): Element[] {
  if (currentTab() !== 'me' || overlayOpen()) return []
  return [...document.querySelectorAll('#setpg :is(button, a, select)')].filter((key) => {
    const { top, bottom } = key.getBoundingClientRect()
    return bottom > 0 && top < innerHeight && !except.contains(key)
  })
}

function topOf(key: Element): number {
  return key.getBoundingClientRect().top
}
