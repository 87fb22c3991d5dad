/** For page tests on a false clock, which no real sighting keeps to: whatever is on the page is in sight at once. */

import { vi } from 'vitest'

export function seeAtOnce(): void {
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      constructor(private tell: (sightings: object[]) => void) {}
      observe = () => this.tell([{ isIntersecting: true }])
      disconnect = () => {}
    },
  )
}
