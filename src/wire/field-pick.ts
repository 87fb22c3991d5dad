/**
 * Copying a frame through its field list. A list is the frozen, ordered set of the keys that may travel; a trailing
 * "?" marks a key that is written only when it has a value. The mark informs; nothing here enforces it.
 */

/** The plain names of a list's entries. */
export type FieldName<Entry extends string> = Entry extends `${infer Name}?` ? Name : Entry

export function isOptional(entry: string): boolean {
  return entry.endsWith('?')
}

export function stripOptional(entry: string): string {
  return isOptional(entry) ? entry.slice(0, -1) : entry
}

/** A new record of the listed fields that `source` has, in the list's order. Values are carried whole, unchecked. */
export function pickFields<Source extends object, Entry extends string>(
  source: Source,
  allowed: readonly Entry[],
): Pick<Source, keyof Source & FieldName<Entry>>
export function pickFields(source: unknown, allowed: readonly string[]): Record<string, unknown>
export function pickFields(source: unknown, allowed: readonly string[]): Record<string, unknown> {
  const picked: Record<string, unknown> = {}
  if (typeof source !== 'object' || source === null) return picked
  for (const name of allowed.map(stripOptional)) {
    const value: unknown = Reflect.get(source, name)
    if (value !== undefined) picked[name] = value
  }
  return picked
}
