/** Decoded sound is large, and can be had again from its address. These keep what is held within a bound. */

const SAMPLE_BYTES = 4

export function audioBytes(buffer: { length: number; numberOfChannels: number } | null | undefined): number {
  return buffer ? buffer.length * buffer.numberOfChannels * SAMPLE_BYTES : 0
}

/** Drops the first `items` that may go until the rest fits into `cap`. Gives the bytes that are left. */
export function capBytes<Item>(
  items: readonly Item[],
  cap: number,
  bytesOf: (item: Item) => number,
  canDrop: (item: Item) => boolean,
  drop: (item: Item) => void,
): number {
  let total = items.reduce((sum, item) => sum + bytesOf(item), 0)
  for (const item of items) {
    if (total <= cap) break
    const bytes = bytesOf(item)
    if (bytes === 0 || !canDrop(item)) continue
    drop(item)
    total -= bytes
  }
  return total
}
