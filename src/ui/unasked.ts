/** For what comes up without being asked for: a tap or a key that meets it at once was meant for something else. */

const UNREAD_MS = 600
const DOUBLE_TAP_MS = 300
const ANSWERS = ['Enter', ' ', 'Escape']

/** Ends the wait of what was drawn there before. */
const waits = new WeakMap<HTMLElement, AbortController>()

/**
 * Until `el` has been in sight for long enough to be read, it hears nothing, and its keys look so. What a tap has
 * opened need only be deaf to `taps`: the second of two quick ones. The keyboard has to go there first.
 */
export function hearOnceRead(el: HTMLElement, deafTo: 'all' | 'taps' = 'all'): void {
  const keys = [...el.querySelectorAll('button')]
  const waitMs = deafTo === 'taps' ? DOUBLE_TAP_MS : UNREAD_MS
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
  const hearsKeys = () => isRead || deafTo === 'taps'
  el.addEventListener('keydown', (event) => ANSWERS.includes(event.key) && judge(event, hearsKeys()), first)
  // A click without a pointer has no earlier beginning.
  el.addEventListener('click', (event) => judge(event, event.detail ? isRead && !beganUnread : hearsKeys()), first)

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
    }, waitMs)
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
