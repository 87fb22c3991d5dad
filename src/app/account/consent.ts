/** Whether the person agreed that their content goes to AI providers, and the action that waits for the answer. */

import { local } from '@/net/storage'
import { shouldShowConsent } from '@/util/misc'
import { deps, renderAccount } from './state'

/** The version of the text is in the key: a materially changed policy takes a new one, and everybody is asked again. */
const AI_CONSENT_KEY = 'ew_consent_v1'

/** An agreement that storage refused to keep holds for the life of the page. */
let agreedInMemory = false
let pendingAction: (() => void) | undefined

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
  pendingAction = again
  deps.enforceConsentGate()
  return true
}

export function takePendingConsentAction(): (() => void) | undefined {
  const action = pendingAction
  pendingAction = undefined
  return action
}
