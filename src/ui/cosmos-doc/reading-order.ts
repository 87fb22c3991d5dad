/**
 * Many programs write each letter of Arabic and Hebrew by itself, from left to right as it stands on the paper. Copied
 * or read out, such a line would run backwards.
 */

export interface Piece {
  str: string
  dir: string
  /** The fifth number is where it stands, from the left. */
  transform: number[]
  hasEOL: boolean
}

type Side = 'rtl' | 'ltr'

/** Signs that only look like letters: an Arabic one in the shape for its place, a Chinese one as a dictionary's heading. */
const SHAPES = /[\u2f00-\u2fdf\ufb50-\ufdff\ufe70-\ufefc]+/g

export function inReadingOrder<P extends Piece>(pieces: P[]): P[] {
  const lines: P[][] = [[]]
  for (const piece of pieces) {
    lines.at(-1)?.push({ ...piece, str: piece.str.replace(SHAPES, (shapes) => shapes.normalize('NFKC')) })
    if (piece.hasEOL) lines.push([])
  }
  return lines.flatMap((line) => (runsBackwards(line) ? turned(line) : line))
}

function runsBackwards(line: Piece[]): boolean {
  const [one, other] = line.filter((piece) => sideOf(piece) === 'rtl')
  return !!one && !!other && Number(one.transform[4]) < Number(other.transform[4])
}

/** What belongs to the other script keeps its own direction, and so do numbers. */
function turned<P extends Piece>(line: P[]): P[] {
  const sides = line.map(sideOf)
  const lengthOf = (side: Side) => line.reduce((sum, { str }, at) => sum + (sides[at] === side ? str.length : 0), 0)
  const main = lengthOf('rtl') < lengthOf('ltr') ? 'ltr' : 'rtl'
  const runs: { side: Side; pieces: P[] }[] = []
  line.forEach((piece, at) => {
    const last = runs.at(-1)
    const next = sides.slice(at).find(Boolean)
    const side = sides[at] ?? (last?.side === next ? next : undefined) ?? main
    if (last?.side === side) last.pieces.push(piece)
    else runs.push({ side, pieces: [piece] })
  })
  for (const { side, pieces } of runs) if (side === 'rtl') pieces.reverse()
  if (main === 'rtl') runs.reverse()
  const hasEOL = line.at(-1)?.hasEOL === true
  const inOrder = runs.flatMap(({ pieces }) => pieces)
  return inOrder.map((piece, at) => ({ ...piece, hasEOL: hasEOL && at === line.length - 1 }))
}

/** Blanks and signs have none. */
function sideOf({ str, dir }: Piece): Side | undefined {
  if (/\p{N}/u.test(str)) return 'ltr'
  if (dir === 'rtl') return 'rtl'
  return /\p{L}/u.test(str) ? 'ltr' : undefined
}
