/** The words for what the account calls refuse. */

import { type MessageKey, t } from '@/i18n'
import { asText } from '@/util/read'
import { table } from '@/util/table'

const ERROR_TEXTS = table<MessageKey>({
  bad_email: 'auth.err.bad_email',
  weak_password: 'auth.err.weak_password',
  email_taken: 'auth.err.email_taken',
  bad_credentials: 'auth.err.bad_credentials',
  bad_code: 'auth.err.bad_code',
  bad_token: 'auth.err.bad_token',
  rate: 'auth.err.rate',
  network: 'auth.err.network',
  code_expired: 'auth.err.code_expired',
  code_too_many: 'auth.err.code_too_many',
})

/** The service sends a new code by itself; these are for when it says that the mail did not go out. */
const UNSENT_MAIL_TEXTS = table<MessageKey>({
  code_expired: 'auth.err.code_expired_resend',
  code_too_many: 'auth.err.code_too_many_resend',
})

/** The text for one of the service's error codes, or for "rate" and "network". */
export function authErr(code: unknown, body?: { emailSent?: unknown }): string {
  const name = asText(code)
  const unsent = body?.emailSent === false ? UNSENT_MAIL_TEXTS[name] : undefined
  return t(unsent ?? ERROR_TEXTS[name] ?? 'auth.err.generic')
}
