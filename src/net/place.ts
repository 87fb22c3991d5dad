/**
 * Where this tab is. A reload leads back there, and until the app is here its text field says whom it writes to. A new
 * tab begins in the agent's chat that was picked last.
 */

import { asList, asText } from '@/util/read'
import type { ThreadId } from '@/wire/types'
import { local, session } from './storage'

export interface Place {
  thread: ThreadId
  /** Its chat, not the list. */
  open: boolean
  /** Says whom the text field writes to. */
  hint: string
}

const PLACE_KEY = 'ew_place'
const LAST_PICK_KEY = 'ew_thread'

export function lastPick(): ThreadId {
  return local.get(LAST_PICK_KEY) || 'assistant'
}

export function keepLastPick(thread: ThreadId): void {
  local.set(LAST_PICK_KEY, thread)
}

/** False when this tab could not keep it. */
export function keepPlace(person: string, { thread, open, hint }: Place): boolean {
  const place = JSON.stringify([person, thread, open, hint])
  if (session.get(PLACE_KEY) === place) return true
  if (thread === lastPick()) local.set(PLACE_KEY, place)
  return session.set(PLACE_KEY, place)
}

/** `person` is "" on somebody's own server, which knows no accounts. */
export function placeOf(person: string): Place | undefined {
  const [ours, last] = [session, local].map((store) => {
    const [owner, thread, open, hint] = asList(store.getJson(PLACE_KEY))
    if (owner !== person) return undefined
    return { thread: asText(thread), open: open === true, hint: asText(hint) }
  })
  if (ours || last?.thread !== lastPick()) return ours
  return { ...last, open: last.thread !== 'assistant' }
}

export function forgetPlace(): void {
  session.remove(PLACE_KEY)
}
