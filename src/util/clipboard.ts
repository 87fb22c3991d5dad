/** Puts text on the clipboard and says truthfully whether that worked. Call it from a tap: both ways need one. */

const INVISIBLE =
  'position:fixed;top:0;left:0;width:1px;height:1px;padding:0;border:0;opacity:0;font-size:16px;pointer-events:none'

export async function copyText(text = ''): Promise<boolean> {
  try {
    await navigator.clipboard.writeText(text)
    return true
  } catch {
    return copyBySelection(text)
  }
}

/** For web views that lack the clipboard interface, or refuse it. */
function copyBySelection(text: string): boolean {
  const focused = document.activeElement
  // Read-only, so that no keyboard opens.
  const field = Object.assign(document.createElement('textarea'), { value: text, readOnly: true })
  field.style.cssText = INVISIBLE
  document.body.append(field)
  try {
    field.focus()
    field.setSelectionRange(0, text.length)
    return document.execCommand('copy')
  } catch {
    return false
  } finally {
    field.remove()
    if (focused instanceof HTMLElement) focused.focus({ preventScroll: true })
  }
}
