/** Maps that keep only the entries used last. */

/** Makes `key` the most recent, and forgets the least recent beyond `max`. */
export function touch<Key, Value>(map: Map<Key, Value>, key: Key, value: Value, max: number): Value {
  map.delete(key)
  map.set(key, value)
  for (const oldest of map.keys()) {
    if (map.size <= max) break
    map.delete(oldest)
  }
  return value
}
