/** The data-consent screen, which a person answers before any content of theirs goes to an AI provider. */

import { clearAiConsent, grantAiConsent, hasAiConsent, takePendingConsentAction } from '@/app/account'
import { openPrivacyDoc } from '@/app/platform'
import { showWords } from '@/ui/composer'
import { initConsentWeb } from '@/ui/consent-web'
import { holdDialog } from '@/ui/dialog'
import { byId } from '@/ui/dom'
import { hearOnceRead } from '@/ui/unasked'
import { attempt } from '@/util/attempt'
import { onWipe } from '@/util/wipe'
import { releaseMic } from './audio'
import { footer } from './footer'

/** "Not now" was pressed on this page. A soft refusal: nothing is stored, and the next send asks again. */
let declined = false
let releaseDialog: (() => void) | undefined

export function wireConsent(): void {
  byId('consent_agree').onclick = acceptConsent
  byId('consent_decline').onclick = declineConsent
  byId('consent_close').onclick = hideConsent
  footer.consentHint.onclick = () => showConsent(false)
  initConsentWeb({
    hasConsent: hasAiConsent,
    clearConsent: endConsent,
    decline: declineConsent,
    openPrivacyDoc,
  })
}

/** With `review` it is opened to be read again, and offers withdrawal instead of agreement. */
export function showConsent(review: boolean): void {
  const screen = byId('consentgate')
  byId('consent_withdraw').hidden = !hasAiConsent()
  screen.classList.toggle('review', review)
  screen.classList.add('open')
  releaseDialog ??= holdDialog(screen, review ? hideConsent : declineConsent)
}

export function enforceConsentGate(): void {
  if (hasAiConsent()) hideConsent()
  else {
    showConsent(false)
    // It takes the place of the key that sends.
    hearOnceRead(byId('consentgate'))
  }
}

/** A call sends all that it hears, and in the iPhone shell nothing of that passes the page. */
function endConsent(): void {
  clearAiConsent()
  void releaseMic(false)
}

/** Consent belongs to the person: the next one on this device gives it again. */
function resetConsent(): void {
  takePendingConsentAction()
  declined = false
  clearAiConsent()
  hideConsent()
}
onWipe('consent', resetConsent)

function acceptConsent(): void {
  const heldBack = takePendingConsentAction()
  declined = false
  grantAiConsent()
  hideConsent()
  if (heldBack) attempt('consent', heldBack)
  else showWords()
}

function declineConsent(): void {
  takePendingConsentAction()
  showWords()
  declined = true
  hideConsent()
}

function hideConsent(): void {
  byId('consentgate').classList.remove('open')
  footer.consentHint.hidden = hasAiConsent() || !declined
  releaseDialog?.()
  releaseDialog = undefined
}
