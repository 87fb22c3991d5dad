/** How much of a text is drawn. The engine needs seconds to lay out some ten thousand links, cells or list items. */

const PIECES_MAX = 3000

let left = 0

/** From here on they are counted anew. */
export function countPieces(): void {
  left = PIECES_MAX
}

/** Whether there is room for `count` more. Once there was not, there is none for anything: the rest is plain text. */
export function takePieces(count = 1): boolean {
  left = count > left ? 0 : left - count
  return left > 0
}
