/** Redraw only when something visible changed, so that a tap on a row is never lost to a rebuild. */

export interface Signature {
  /** True when `visible` (anything JSON can hold) differs from last time. */
  changed(visible: unknown): boolean
  /** Makes the next `changed` true. */
  forget(): void
}

export function createSignature(): Signature {
  let last: string | null = null
  return {
    changed(visible) {
      const next = typeof visible === 'string' ? visible : JSON.stringify(visible)
      if (next === last) return false
      last = next
      return true
    },
    forget() {
      last = null
    },
  }
}
