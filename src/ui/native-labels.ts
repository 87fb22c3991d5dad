/** The texts of the screens that the phone shell draws itself. It keeps no catalogue, and finds them by our keys. */

import type { MessageKey } from '@/i18n'

export type NativeLabels = Partial<Record<(typeof NATIVE_LABEL_KEYS)[number], string>>

/** Shells in people's hands look for exactly these names: never rename one. */
export const NATIVE_LABEL_KEYS = [
  // The sign-in curtain
  'native.auth.title',
  'native.auth.body',
  'native.auth.reset_send',
  'native.auth.mode_login',
  'native.auth.mode_signup',
  'native.auth.mode_reset',
  'auth.btn.login',
  'auth.btn.signup',
  'auth.email',
  'auth.password',
  'common.back',
  // Its consent and privacy faces
  'native.consent.title',
  'native.consent.body',
  'consent.agree',
  'consent.decline',
  'native.privacy.title',
  'native.privacy.body',
  'consent.policy_link',
  // The "Me" page
  'tabnav.me',
  'metab.back_chat',
  'auth.gate_aria',
  'native.acct.privacy',
  'native.acct.consent',
  'auth.logout',
  'auth.delete_account',
  'metab.logged_out',
  // The confirmations of deleting the account and of signing out
  'auth.delete_account.title',
  'auth.delete_account.body',
  'auth.delete_account.confirm',
  'native.logout.title',
  'native.logout.body',
  'native.confirm.keep',
  // The keys of the composer
  'talk.starting',
  'talk.end',
  'talk.start',
  'attach.aria',
  'send.aria',
  'skills.more',
  'acw.hp.stop',
] as const satisfies readonly MessageKey[]

/** A text that is missing is left out, so that the shell shows its own and never a raw key. */
export function nativeLabels(t: (key: MessageKey) => string): NativeLabels {
  const labels: NativeLabels = {}
  for (const key of NATIVE_LABEL_KEYS) {
    const text = t(key)
    if (text && text !== key) labels[key] = text
  }
  return labels
}
