/** A connector may declare surfaces for which it has no true source. They are hidden, so that nothing is made up. */

import { asList, asText } from './read'

export const UNAVAILABLE_KEYS = [
  'usage',
  'quota',
  'contextUsage',
  'loginBadge',
  'resume',
  'newSession',
  'effortInjectable',
  'slashCommands',
  'compact',
] as const

export type Surface = (typeof UNAVAILABLE_KEYS)[number]

export function normUnavailable(declared: unknown): ReadonlySet<string> {
  return new Set(asList(declared).map(asText).filter(Boolean))
}

/** Where nothing was declared, everything is available. */
export function isUnavailable(declared: ReadonlySet<string> | undefined, surface: Surface): boolean {
  return declared?.has(surface) === true
}
