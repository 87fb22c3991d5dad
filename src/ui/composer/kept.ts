/**
 * Words that are not sent yet, as a page leaves them to the next: for its own tab, and on a shelf that all tabs share,
 * because an app that the system has ended starts in a new one.
 */

import { local, session } from '@/net/storage'
import { asList, asRecord, asText, parseJson } from '@/util/read'
import type { ThreadId } from '@/wire/types'

export interface KeptWords {
  person: string
  drafts: Record<ThreadId, unknown>
  edits: unknown[]
}

interface LastWords extends KeptWords {
  /** Their place on the shelf. "" for a new tab, and where that had no room. */
  tab: string
}

const WORDS_KEY = 'ew_draft'

export function keepWords(tab: string, kept: KeptWords, isEmpty: boolean): void {
  const isShelved = shelve(tab, isEmpty ? undefined : kept)
  session.setJson(WORDS_KEY, [kept.person, kept.drafts, kept.edits, isShelved ? tab : ''])
}

export function forgetWords(tab: string): void {
  session.remove(WORDS_KEY)
  shelve(tab)
}

/** What this tab's last page has left. */
export function lastWords(): LastWords {
  return readKept(session.getJson(WORDS_KEY))
}

/**
 * A new tab inherits from all that have ended. A duplicated one leaves the words to the first, and one that was brought
 * back to whichever has inherited them.
 */
export function takeKept(own: LastWords, living: string[]): KeptWords[] {
  const found: KeptWords[] = own.tab ? [] : [own]
  changeShelf((shelf) => {
    for (const [tab, kept] of Object.entries(shelf)) {
      // The name of a page whose app has not come begins with that of the page before it.
      if (living.some((name) => name.startsWith(tab)) || !tab.startsWith(own.tab)) continue
      found.push(readKept(kept))
      delete shelf[tab]
    }
  })
  return found
}

/** Without `kept` the tab has nothing there any more. False when it could not be changed. */
export function shelve(tab: string, kept?: KeptWords): boolean {
  return changeShelf((shelf) => {
    if (kept) shelf[tab] = [kept.person, kept.drafts, kept.edits]
    else delete shelf[tab]
  })
}

function changeShelf(change: (shelf: Record<string, unknown>) => void): boolean {
  const before = local.get(WORDS_KEY)
  const shelf = asRecord(parseJson(before))
  change(shelf)
  if (Object.keys(shelf).length > 0) return JSON.stringify(shelf) === before || local.setJson(WORDS_KEY, shelf)
  if (before) local.remove(WORDS_KEY)
  return true
}

function readKept(kept: unknown): LastWords {
  const [person, drafts, edits, tab] = asList(kept)
  return { person: asText(person), drafts: asRecord(drafts), edits: asList(edits), tab: asText(tab) }
}
