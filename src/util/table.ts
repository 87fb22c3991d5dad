/** Records without a prototype, for keys that come from outside: "constructor" finds nothing in them. */

export type Table<Value> = Record<string, Value>

export function table<Value>(entries?: Readonly<Record<string, Value>>): Table<Value> {
  return Object.assign(Object.create(null), entries)
}

/** Empties tables in place, so that everyone who holds one sees it. */
export function clearTable(...tables: Table<unknown>[]): void {
  for (const one of tables) for (const key of Object.keys(one)) delete one[key]
}
