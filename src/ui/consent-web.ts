/** What the consent screen needs to stand on its own, also inside the shells: withdrawal, and the policy in the app. */

import { t } from '@/i18n'
import { attempt } from '@/util/attempt'
import { byId } from './dom'
import { toast } from './notify'
import { goToList } from './tabnav'

interface ConsentWebDeps {
  hasConsent(): boolean
  clearConsent(): void
  /** The screen's own "Not now": it closes the screen, forgets the waiting send and shows the hint. */
  decline(): void
  openPrivacyDoc(): void
}

const NOTICE_MS = 4800

let deps: ConsentWebDeps

export function initConsentWeb(given: ConsentWebDeps): void {
  deps = given
  byId('consent_policy').onclick = openPolicyInApp
  byId('consent_withdraw').onclick = () => void withdrawConsent()
}

/** True when there was a consent to withdraw. */
export function withdrawConsent(): boolean {
  const hadConsent = deps.hasConsent()
  if (hadConsent) deps.clearConsent()
  attempt('consent', deps.decline)
  // Inside the shells a toast shows only once the native layers of the chat have stepped aside.
  attempt('consent', goToList)
  toast(t(hadConsent ? 'native.consent.revoked' : 'native.consent.declined'), NOTICE_MS)
  return hadConsent
}

/** The click of a link to the policy. Should the overlay fail, the link still goes there. */
function openPolicyInApp(click: Event): void {
  attempt('privacy', () => {
    deps.openPrivacyDoc()
    click.preventDefault()
  })
}

/** No update reloads the page under someone who is reading. */
export function consentGateBusy(): boolean {
  return document.querySelector('#consentgate.open') !== null
}
