/** The account requests of the standalone pages, their failures in words, and the token that they leave for the app. */

import { type JsonReply, requestJson } from '@/net/request'
import { markSignedIn, storedToken, wouldReplace } from '@/net/sign-in-marks'
import { local } from '@/net/storage'
import { withCloudToken } from '@/util/cloud-token'
import { asRecord, asText, isRecord } from '@/util/read'
import { table } from '@/util/table'
import { tokenIdentity } from '@/util/token-identity'
import { type TextKey, tt } from './texts'

export type Answer = JsonReply

const BACKEND_KEY = 'ew_backend'
const TIMEOUT_MS = 12_000

/** The last token, where storage is full or forbidden: the page then hands it to the app in the address. */
export let unstoredToken = ''

const ERROR_TEXTS = table<TextKey>({
  bad_email: 'badEmail',
  weak_password: 'weakPw',
  email_taken: 'emailTaken',
  bad_credentials: 'badCred',
  bad_code: 'badCode',
  bad_token: 'badToken',
  code_expired: 'codeExpired',
  code_too_many: 'codeTooMany',
})

/** These two promise a new code, which must not be said when its mail did not go out. */
const ERROR_TEXTS_UNSENT = table<TextKey>({ code_expired: 'codeExpiredResend', code_too_many: 'codeTooManyResend' })

/** Null when no answer came. */
export function post(path: string, body: object, token = ''): Promise<Answer | null> {
  return requestJson(path, { method: 'POST', timeoutMs: TIMEOUT_MS, token, body }).catch(() => null)
}

export function succeeded(answer: Answer | null): boolean {
  return answer?.status === 200 && answer.j.ok === true
}

export function errText(answer: Answer | null): string {
  if (!answer) return tt('netErr')
  if (answer.status === 429) return tt('rate')
  const code = asText(answer.j.error) || asText(answer.j.reason)
  const key = (answer.j.emailSent === false && ERROR_TEXTS_UNSENT[code]) || ERROR_TEXTS[code]
  if (key) return tt(key)
  return code ? `${tt('genErr')} (${code})` : tt('genErr')
}

/** The app takes it up at its next start, and wipes there what belonged to somebody else. */
export function storeToken(token: string): void {
  if (!token) return
  const stored = local.getJson(BACKEND_KEY)
  const isKept = local.setJson(BACKEND_KEY, withCloudToken(isRecord(stored) ? stored : { mode: 'cloud' }, token))
  unstoredToken = isKept ? '' : token
  markSignedIn()
}

/**
 * Whether somebody is here whose place `token` would take. The app knows whom it signed in, and somebody's own server has
 * no accounts. Of one who has only just signed up on these pages the service must tell.
 */
export async function isAnotherHere(token: string): Promise<boolean> {
  if (asRecord(local.getJson(BACKEND_KEY)).mode === 'local' || wouldReplace(token)) return true
  const here = storedToken()
  if (!here || tokenIdentity(here) === tokenIdentity(token)) return false
  return (await addressOf(here)) !== '' || storedToken() !== here
}

/**
 * A code that was used on another device is refused here. Nothing for a verify-only token, which is never stored: it
 * stays one, so its holder has to sign in again.
 */
export async function isVerified(token: string): Promise<boolean | undefined> {
  if (storedTokenOf(tokenIdentity(token))() !== token) return
  const answer = await post('/auth/me', {}, token)
  return succeeded(answer) && answer?.j.verified === true
}

/** Whose token it is: "" for nobody's, nothing when the service did not say. */
export async function addressOf(token: string): Promise<string | undefined> {
  const answer = await post('/auth/me', {}, token)
  return answer?.status === 200 || answer?.status === 401 ? asText(answer.j.email) : undefined
}

/**
 * How a screen that may be left open gets at a full token without holding it: from storage, and only while that is
 * still the same person's. A sign-out in another tab thus reaches it.
 */
export function storedTokenOf(uid: string): () => string {
  return () => {
    const token = unstoredToken || storedToken()
    return tokenIdentity(token) === uid ? token : ''
  }
}
