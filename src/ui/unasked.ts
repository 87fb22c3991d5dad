/** For what comes up without being asked for: a tap or a key that meets it at once was meant for something else. */

const UNREAD_MS = 600

/** Ends the wait of what was drawn there before. */
const waits = new WeakMap<HTMLElement, AbortController>()

/** Until `el` has been in sight for long enough to be read, it hears nothing, and its keys look so. */
export function hearOnceRead(el: HTMLElement): void {
  const keys = [...el.querySelectorAll('button')]
  let isRead = false
  let beganUnread = false
  let reading = 0
  const ears = new AbortController()
  waits.get(el)?.abort()
  waits.set(el, ears)
  dim('true')

  // Also for a page in the background, and for a thread that is opened later.
  const sight = new IntersectionObserver((sightings) => {
    if (!sightings.some(({ isIntersecting }) => isIntersecting)) return
    sight.disconnect()
    cover.observe(document.body, { subtree: true, attributeFilter: ['inert'] })
    read()
  })
  // What came under a dialog is seen once that has gone.
  const cover = new MutationObserver(read)
  sight.observe(el)
  ears.signal.addEventListener('abort', stopWaiting)

  const first = { capture: true, signal: ears.signal }
  el.addEventListener('pointerdown', () => (beganUnread = !isRead), first)
  // Other keys answer by a click.
  el.addEventListener('keydown', (event) => event.key === 'Escape' && judge(event, isRead), first)
  // A click without a pointer has no earlier beginning.
  el.addEventListener('click', (event) => judge(event, isRead && !(event.detail && beganUnread)), first)

  function read(): void {
    if (el.closest('[inert]')) {
      clearTimeout(reading)
      reading = 0
      return
    }
    reading ||= window.setTimeout(() => {
      stopWaiting()
      isRead = true
      dim(null)
    }, UNREAD_MS)
  }

  function stopWaiting(): void {
    clearTimeout(reading)
    sight.disconnect()
    cover.disconnect()
  }

  function dim(value: 'true' | null): void {
    for (const key of keys) key.ariaDisabled = value
  }

  function judge(event: Event, isMeant: boolean): void {
    if (isMeant) ears.abort()
    else {
      event.preventDefault()
      event.stopImmediatePropagation()
    }
  }
}
