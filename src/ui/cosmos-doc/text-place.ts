/** A phone that is turned breaks a long text anew. What was its first line in view stays that. */

/** From the corner of the text into its first line. At a line's very beginning the one before it ends, too. */
const INSIDE_PX = { x: 50, y: 20 }

export function keepPlace(text: HTMLElement): void {
  let first: Range | null = null
  let width = 0

  function note(): void {
    // What the engine moves in a text that was just broken anew is not the reader's doing.
    if (text.clientWidth !== width) return
    const { left, top } = text.getBoundingClientRect()
    first = document.caretRangeFromPoint?.(left + INSIDE_PX.x, top + INSIDE_PX.y) ?? null
    // Of an empty range, and of the end of a line, not every engine knows the place.
    if (first?.startContainer instanceof Text)
      first.setEnd(first.startContainer, Math.min(first.startOffset + 2, first.startContainer.length))
  }

  function onResize(): void {
    const [line] = text.clientWidth !== width && first?.startContainer instanceof Text ? first.getClientRects() : []
    width = text.clientWidth
    if (line) text.scrollTop += line.top - text.getBoundingClientRect().top - INSIDE_PX.y / 2
  }

  text.addEventListener('scroll', note, { passive: true })
  new ResizeObserver(onResize).observe(text)
}
