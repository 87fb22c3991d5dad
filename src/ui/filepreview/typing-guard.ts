/**
 * No sandbox keeps a page from taking the focus. Docked beside the chat, it would then hear what is being typed to the
 * assistant. So while a field of the app is in use, the keyboard goes to the page only after the user has.
 */

/** Many a page asks once, as it loads. One that keeps at it would catch a letter each time. */
const TAKINGS_MAX = 3

export function guardTyping(pane: HTMLElement, signal: AbortSignal, stopPage: () => void): void {
  let field: HTMLElement | undefined
  let takings = 0

  /** Under this class the frame lets the pointer through to the pane, which would else not learn of its coming. */
  function guard(el: EventTarget | null): void {
    field = el instanceof HTMLElement && el.matches('input, textarea') ? el : undefined
    pane.classList.toggle('guarded', field !== undefined)
  }

  function giveBack(): void {
    if (signal.aborted || !field || !pane.querySelector('iframe')?.contains(document.activeElement)) return
    if (++takings >= TAKINGS_MAX) stopPage()
    field.focus()
  }

  guard(document.activeElement)
  for (const type of ['focusin', 'input']) document.addEventListener(type, ({ target }) => guard(target), { signal })
  for (const type of ['pointermove', 'pointerdown']) pane.addEventListener(type, () => guard(null), { signal })
  // The focus has not arrived yet while it is being lost.
  window.addEventListener('blur', () => setTimeout(giveBack), { signal })
}
