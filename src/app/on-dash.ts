/** The ordered list of those who want every `dashboard` frame. */

import type { Dashboard } from '@/wire/types'

const hooks: ((dash: Dashboard) => void)[] = []

/** The order of registration is behaviour: a consumer may read what an earlier one wrote. */
export function onDash(hook: (dash: Dashboard) => void): void {
  hooks.push(hook)
}

/** Nothing is caught here; each consumer guards its own risky steps. */
export function runDash(dash: Dashboard): void {
  for (const hook of hooks) hook(dash)
}
