/**
 * What an agent is writing, in segments, and when a segment stops being live: a real message has landed that says the
 * same, or none came in time. A "job" is the start time of the agent's current work, and 0 while it is idle.
 */

export interface Segment {
  text: string
  /** When it last grew, and when it was sealed (0: still open), on this device's clock. */
  at: number
  sealedAt: number
  /** When it began, on the cloud's. */
  t0: number
  gone: boolean
  /** We may have come in after its beginning. */
  headless: boolean
  job: number
}

export interface Book {
  segments: Segment[]
  /** When the agent came into view, on this device's clock. */
  since: number
  /** No segment has been seen to begin or end yet. */
  cold: boolean
}

/** An interim message usually lands within a second of its seal. */
const GRACE_MS = 5000
const KEEP = 6
const SEG_MAX = 4000
/** So long after that, words can still come that were sent to the view before it, and are then told again. */
const LATE_MS = 5000
/** Shorter texts are found inside anything. */
const MIN_INSIDE = 4
const HEAR_MIN = 4
/** From this length on, a message that ends in "…" may have been clipped by the connector. */
const CLIP_MIN = 1900

export function grow(book: Book, text: string, t0: number, job: number, now: number): void {
  let segment = book.segments.at(-1)
  if (!segment || segment.sealedAt) {
    segment = { text: '', at: now, sealedAt: 0, t0, gone: false, headless: book.cold, job }
    book.segments = [...book.segments, segment].slice(-KEEP)
  }
  // A stream that stalled and goes on shows again.
  Object.assign(segment, {
    text: (retells(text, segment, now - book.since < LATE_MS) ? text : segment.text + text).slice(0, SEG_MAX),
    at: now,
    gone: false,
    job: job || segment.job,
  })
  book.cold = false
}

export function seal(book: Book, job: number, now: number): void {
  const last = book.segments.at(-1)
  if (last && !last.sealedAt) Object.assign(last, { sealedAt: now, job: job || last.job })
  book.cold = false
}

/** Retires what is over, and gives the rest, each with the moment at which it would be over too. */
export function sweep({ segments }: Book, job: number, now: number): { segment: Segment; until: number }[] {
  return segments.flatMap((segment) => {
    // The running job's last words wait for its reply, however long that takes.
    const held = job !== 0 && segment.job === job && segment === segments.at(-1)
    const until = held ? Number.POSITIVE_INFINITY : (segment.sealedAt || segment.at) + GRACE_MS
    segment.gone ||= now >= until
    return segment.gone ? [] : [{ segment, until }]
  })
}

/** Retires the newest segment that passes. Only sealed ones: the connector seals before it sends the message. */
export function claim({ segments }: Book, test: (segment: Segment) => boolean): Segment | undefined {
  const found = segments.findLast((segment) => segment.sealedAt && !segment.gone && test(segment))
  if (found) found.gone = true
  return found
}

/** Whether `message` says what the segment says. */
export function covers(message: string, { text, headless }: Segment): boolean {
  const [whole, part] = [bare(message), bare(text)]
  if (!part) return false
  if (whole.startsWith(part)) return true
  if (headless && (part.length >= MIN_INSIDE ? whole.includes(part) : whole.endsWith(part))) return true
  return message.length >= CLIP_MIN && whole.length > 1 && whole.endsWith('…') && part.startsWith(whole.slice(0, -1))
}

export function areSame(text: string, other: string): boolean {
  return bare(text) === bare(other)
}

export function begins(text: string, beginning: string): boolean {
  return bare(text).startsWith(bare(beginning))
}

/** Whether the segment is being read aloud, beginning with `sentence`. */
export function opens(sentence: string, { text }: Segment): boolean {
  const heard = bare(sentence)
  return heard.length >= HEAR_MIN && begins(text, heard)
}

/** Whoever comes back is told the whole passage so far, and may have heard its latest words, or all of it, already. */
function retells(text: string, { text: had, headless }: Segment, maybeLate: boolean): boolean {
  const isLong = had.length >= MIN_INSIDE
  // The next word, even when it is the same again.
  if (/^\s/.test(text) || (!isLong && text.length <= had.length)) return false
  if (!headless) return maybeLate && text.startsWith(had)
  return isLong ? text.includes(had) : text.endsWith(had)
}

/** The cloud trims what it stores, and a spoken text has lost its Markdown. */
function bare(text: string): string {
  return text.replace(/[\s*_`#>~|]/g, '')
}
