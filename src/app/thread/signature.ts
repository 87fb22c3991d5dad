/** The signature of one entry. A redraw asks for all on screen, and only those that changed are read through again. */

import type { HistEntry } from '@/util/hist-entry'
import { threadSig } from '@/util/thread-sig'

interface Signed {
  setting: string
  fields: [name: string, value: unknown][]
  sig: string
}

const signed = new WeakMap<HistEntry, Signed>()

/** `setting`: whatever else decides how the entry is drawn. */
export function entrySig(entry: HistEntry, setting: string): string {
  const known = signed.get(entry)
  if (known?.setting === setting && isAsItWas(entry, known)) return known.sig
  // Whether the cloud has our acknowledgement does not show, and it changes for every reply.
  const sig = threadSig(setting, '', [{ ...entry, delivered: 1 }])
  signed.set(entry, { setting, fields: Object.entries(entry), sig })
  return sig
}

/** A field that holds a record or a list may have changed inside, so it never counts as the same. */
function isAsItWas(entry: HistEntry, { fields }: Signed): boolean {
  return (
    Object.keys(entry).length === fields.length &&
    fields.every(([name, value]) => typeof value !== 'object' && Reflect.get(entry, name) === value)
  )
}
