/** Everything that passed between the app and the service in one test, in order. */

import { within } from '@/util/wait'
import type { DownName, UpName } from '@/wire/types'
import type { Fields } from './service'

export type JournalEntry =
  /** A frame that arrived at its other end. */
  | { kind: 'up' | 'down'; uid: string; device: string; frame: Fields }
  | { kind: 'connect'; uid: string; device: string; query: Record<string, string> }
  | { kind: 'request'; device: string; method: string; path: string; query: Record<string, string> }
  /** Fields of an uplink frame that the contract does not name. */
  | { kind: 'extra'; type: string; fields: string[] }
  /** Sound outside a voice message, or one message inside another. */
  | { kind: 'mixed'; how: string }
  | { kind: 'crash'; report: Fields }

export interface Journal {
  entries: JournalEntry[]
  note(entry: JournalEntry): void
  of<Kind extends JournalEntry['kind']>(kind: Kind): (JournalEntry & { kind: Kind })[]
  /** The frames of this name so far, whichever way they went. */
  frames(type: UpName | DownName | 'bytes'): Fields[]
  /** The next frame of this name that no earlier call has returned, whether it has passed already or is yet to. */
  until(type: UpName | DownName | 'bytes', matches?: (frame: Fields) => boolean): Promise<Fields>
}

/** As long as a journey waits for anything else. */
const UNTIL_MS = 60_000

export function createJournal(): Journal {
  const entries: JournalEntry[] = []
  const returned = new WeakSet<Fields>()
  const watchers = new Set<() => void>()

  function frames(type: string): Fields[] {
    return entries.flatMap((entry) => ('frame' in entry && entry.frame.type === type ? [entry.frame] : []))
  }

  async function until(type: string, matches = (_: Fields) => true): Promise<Fields> {
    let look = () => {}
    const passing = new Promise<Fields>((found) => {
      look = () => {
        const frame = frames(type).find((one) => !returned.has(one) && matches(one))
        if (!frame) return
        returned.add(frame)
        watchers.delete(look)
        found(frame)
      }
    })
    watchers.add(look)
    look()
    const frame = await within(UNTIL_MS, passing, undefined)
    watchers.delete(look)
    if (!frame) throw new Error(`No "${type}" frame passed within ${UNTIL_MS} ms.`)
    return frame
  }

  return {
    entries,
    frames,
    until,
    of: (kind) => entries.filter((entry): entry is JournalEntry & { kind: typeof kind } => entry.kind === kind),
    note(entry) {
      entries.push(entry)
      for (const look of watchers) look()
    },
  }
}
