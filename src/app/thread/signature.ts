/** The signature of one entry. A redraw asks for all on screen, and only those that changed are read through again. */

import type { HistEntry } from '@/util/hist-entry'
import { threadSig } from '@/util/thread-sig'
import { isMediaKind } from '@/viewcore/chat-list'

interface Signed {
  setting: string
  fields: [name: string, value: unknown][]
  sig: string
}

/** What the cloud's copy adds to a live entry. Of a plain or spoken message it changes the stamp, and nothing else. */
const NUMBERING = { seq: 0, ts: 0, rid: '', pend: 0, acked: 0, cmid: '' }
const PLAIN_FIELDS = new Set([
  ...Object.keys(NUMBERING),
  ...'r kind text url name mime quote brain agentKind delivered'.split(' '),
])

const signed = new WeakMap<HistEntry, Signed>()

/** `setting`: whatever else decides how the entry is drawn. */
export function entrySig(entry: HistEntry, setting: string): string {
  const known = signed.get(entry)
  if (known?.setting === setting && isAsItWas(entry, known)) return known.sig
  // Whether the cloud has our acknowledgement does not show, and it changes for every reply.
  const sig = threadSig(setting, '', [{ ...entry, delivered: 1, ...(keepsItsBubble(entry) && NUMBERING) }])
  signed.set(entry, { setting, fields: Object.entries(entry), sig })
  return sig
}

/** A voice that may be playing; or words, a picture or a file with their time below, no marks and nothing above. */
function keepsItsBubble(entry: HistEntry): boolean {
  if (!entry.ts) return false
  if (entry.kind === 'voice') return !entry.wait && !entry.fail
  return (
    (entry.kind === 'text' || isMediaKind(entry.kind)) && Object.keys(entry).every((name) => PLAIN_FIELDS.has(name))
  )
}

/** A field that holds a record or a list may have changed inside, so it never counts as the same. */
function isAsItWas(entry: HistEntry, { fields }: Signed): boolean {
  return (
    Object.keys(entry).length === fields.length &&
    fields.every(([name, value]) => typeof value !== 'object' && Reflect.get(entry, name) === value)
  )
}
