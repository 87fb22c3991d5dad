/** Whether the person agreed that their content goes to AI providers, and the action that waits for the answer. */

import { activeBrain, isOpenThread } from '@/net/active-brain'
import { local } from '@/net/storage'
import { shouldShowConsent } from '@/util/misc'
import type { ThreadId } from '@/wire/types'
import { deps, renderAccount } from './state'

/** The version of the text is in the key: a materially changed policy takes a new one, and everybody is asked again. */
export const AI_CONSENT_KEY = 'ew_consent_v1'

/** An agreement that storage refused to keep holds for the life of the page. */
let agreedInMemory = false
let pending: { thread: ThreadId; again?: () => void } | undefined

export function hasAiConsent(): boolean {
  return agreedInMemory || local.get(AI_CONSENT_KEY) === '1'
}

export function grantAiConsent(): void {
  agreedInMemory = !local.set(AI_CONSENT_KEY, '1')
  renderAccount()
}

export function clearAiConsent(): void {
  agreedInMemory = false
  local.remove(AI_CONSENT_KEY)
  renderAccount()
}

/** True: drop the action, the consent screen is asking. `again` runs once if the person agrees. */
export function blockIfNoConsent(again?: () => void): boolean {
  if (!shouldShowConsent({ consented: hasAiConsent() })) return false
  pending = { thread: activeBrain, again }
  deps.enforceConsentGate()
  return true
}

/** Nothing when another thread has been opened meanwhile: what was held back was meant for its own. */
export function takePendingConsentAction(): (() => void) | undefined {
  const held = pending
  pending = undefined
  return held && isOpenThread(held.thread) ? held.again : undefined
}
