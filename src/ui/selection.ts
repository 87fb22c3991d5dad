/** Text that the reader has selected is being read or copied: what holds it must keep still. */

export function selectionIn(el: Element): Range | undefined {
  const selection = getSelection()
  return selection && !selection.isCollapsed && el.contains(selection.anchorNode) ? selection.getRangeAt(0) : undefined
}
