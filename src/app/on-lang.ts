/** The ordered list of redraws for texts that blocks write themselves, run after a change of language. */

import { attempt } from '@/util/attempt'

const hooks: (() => void)[] = []

export function onLangChange(hook: () => void): void {
  hooks.push(hook)
}

export function runLangChange(): void {
  for (const hook of hooks) attempt('lang', hook)
}
