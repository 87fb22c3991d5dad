/** A key that waits for an answer is out of use, and has no focus. Whoever pressed it finds it again with the answer. */

let place: EventTarget | null = null

export function keepKeyboardPlace(): void {
  document.addEventListener('focusin', ({ target }) => {
    place = target
  })
  new MutationObserver(comeBack).observe(document, { subtree: true, attributeFilter: ['disabled'] })
}

function comeBack(changes: MutationRecord[]): void {
  const isLost = document.activeElement === document.body
  const key = changes.map(({ target }) => target).find((target) => target === place)
  if (isLost && key instanceof HTMLElement && !key.matches(':disabled')) key.focus({ preventScroll: true })
}
