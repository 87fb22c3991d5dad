/** What the page must do without. What only fails while the page goes on does not end its script. */

import type { Define } from '../inside'

export function giveMissing(define: Define): void {
  const refuse = () => Promise.reject(new DOMException('Not available here', 'NotSupportedError'))
  const nothing = (value?: unknown) => () => Promise.resolve(value)
  define(window, 'caches', {
    value: { open: refuse, match: nothing(), has: nothing(false), keys: nothing([]), delete: nothing(false) },
  })
  define(navigator, 'serviceWorker', {
    value: Object.assign(new EventTarget(), {
      controller: null,
      ready: new Promise(() => {}),
      register: refuse,
      getRegistration: nothing(),
      getRegistrations: nothing([]),
    }),
  })
  /** A frame within is a stranger here, which can only be given a whole new page. Editors write theirs into it. */
  const written = new WeakSet<HTMLIFrameElement>()
  define(HTMLIFrameElement.prototype, 'contentDocument', {
    get(this: HTMLIFrameElement) {
      const close = () => written.delete(this)
      const write = (...parts: unknown[]) => {
        this.srcdoc = (written.has(this) ? this.srcdoc : '') + parts.join('')
        written.add(this)
      }
      return { open: close, write, writeln: write, close }
    },
  })
  /** Pages read the reason from the event's target, and go on without a database. */
  const openNothing = () => {
    const error = new DOMException('Not available here', 'InvalidStateError')
    const request = Object.assign(new EventTarget(), { onerror: (_: Event) => {}, error })
    request.addEventListener('error', (failure) => request.onerror?.(failure))
    setTimeout(() => request.dispatchEvent(new Event('error')))
    return request
  }
  define(window, 'indexedDB', { value: { open: openNothing, deleteDatabase: openNothing, databases: nothing([]) } })
}
