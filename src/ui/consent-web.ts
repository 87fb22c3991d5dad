/** The consent screen, and what it needs to stand on its own, also inside the shells: withdrawal, the policy in the app. */

import { type MessageKey, t } from '@/i18n'
import { attempt } from '@/util/attempt'
import { byId, h } from './dom'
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

export function consentCard(): HTMLElement {
  const text = (tag: 'h2' | 'p', key: MessageKey) => h(tag, { 'data-i18n': key }, t(key))
  const answer = (name: string, key: MessageKey, look = 'cfmbtn') =>
    h('button', { type: 'button', id: `consent_${name}`, class: look, 'data-i18n': key }, t(key))
  const link = { id: 'consent_policy', href: '/privacy.html', 'data-i18n': 'consent.policy_link' }
  return h(
    'div',
    { class: 'consentcard' },
    h('h1', { id: 'consent_t', 'data-i18n': 'consent.title' }, t('consent.title')),
    text('h2', 'consent.what_label'),
    text('p', 'consent.what'),
    text('h2', 'consent.who_label'),
    text('p', 'consent.who'),
    h('a', link, t('consent.policy_link')),
    h(
      'div',
      { class: 'consentacts' },
      answer('agree', 'consent.agree', 'cfmbtn cfmok'),
      answer('decline', 'consent.decline'),
      answer('withdraw', 'consent.withdraw'),
      answer('close', 'consent.close'),
    ),
  )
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
