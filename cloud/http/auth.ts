/** Accounts: signing up and in, proving the address, a forgotten password, leaving. */

import { randomUUID } from 'node:crypto'
import { PASSWORD_MIN, signupEmailOk } from '@/util/credentials'
import { asList, asText } from '@/util/read'
import { removeComputer } from '../computers'
import { endLife } from '../demo/life'
import type { Mail, Service } from '../service'
import { CLOSE_REFUSED } from '../socket'
import { hangUp, linesOf } from '../socket/line'
import { type Account, accountByEmail, createAccount, DEMO, demoAccount } from '../store'
import { type Bearer, bearerOf, isOfDeletedAccount, issueToken, revokeTokens } from '../tokens'
import { abandonTurns } from '../turns'
import { type Answer, type Call, type Endpoint, type Endpoints, fail, ok, signedIn } from './exchange'

const CODE_LIFE_MS = 15 * 60_000
const CODE_TRIES_MAX = 5
const RESEND_PAUSE_MS = 3000
const RESET_LINK_LIFE_MS = 60 * 60_000
/** The answer to a deletion should arrive before the sockets close. */
const FAREWELL_MS = 50

export const authEndpoints: Endpoints = {
  'POST /auth/anon': ({ service }) => ok({ token: issueToken(service, createAccount(service), 'anonymous') }),
  'POST /auth/signup': signUp,
  'POST /auth/login': logIn,
  'GET /auth/google': continueWithGoogle,
  'POST /auth/verify': anyBearer(verify),
  'POST /auth/resend-code': anyBearer(resendCode),
  'POST /auth/request-reset': requestReset,
  'POST /auth/reset': resetPassword,
  'POST /auth/me': anyBearer(whoAmI),
  'POST /auth/delete': (call) =>
    isOfDeletedAccount(call.service, call.token) ? ok({ alreadyDeleted: true }) : anyBearer(deleteAccount)(call),
  'POST /auth/revoke-computer': signedIn(revokeComputer),
}

function signUp(call: Call): Answer {
  const { service } = call
  const email = emailOf(call)
  const password = asText(call.body.password)
  if (!signupEmailOk(email)) return fail(400, 'bad_email')
  if (password.length < PASSWORD_MIN) return fail(400, 'weak_password')
  if (email === DEMO.email || accountByEmail(service, email)) return fail(409, 'email_taken')

  const account = createAccount(service, { email, password })
  if (service.policy.demandsVerification)
    return ok({ ...verifyFirst(service, account), verified: false, verifyOnly: true })
  return ok({ token: issueToken(service, account), email, verified: false, emailSent: sendCode(service, account) })
}

function logIn(call: Call): Answer {
  const { service, body } = call
  const email = emailOf(call)
  const account = email === DEMO.email ? demoAccount(service) : accountByEmail(service, email)
  if (!account || account.password !== body.password) return fail(401, 'bad_credentials')

  const { verified } = account
  if (verified || !service.policy.demandsVerification)
    return ok({ token: issueToken(service, account), email, verified })
  const demand = verifyFirst(service, account)
  const understood = asList(body.clientCaps).includes('verify_only')
  return understood ? ok({ verifyOnly: true, ...demand }) : fail(403, 'verify_required', demand)
}

/** There is no provider to ask: it is always the demo account that comes back. */
function continueWithGoogle({ service, origin, query }: Call): Answer {
  const path = query.get('redirect') ?? ''
  const target = /^\/(?!\/)/.test(path) && URL.canParse(path, origin) ? new URL(path, origin) : undefined
  if (target?.origin !== origin || target.pathname.startsWith('//')) return fail(400, 'bad_redirect')
  const token = issueToken(service, demoAccount(service))
  return { status: 302, location: `${target.pathname}${target.search}#auth_token=${token}` }
}

function verify({ account, verifyOnly }: Bearer, { service, body }: Call): Answer {
  // Its code is used up. Any digits would otherwise turn a forgotten verify-only token into a session.
  if (account.verified) return fail(400, 'bad_code')
  const refusal = checkCode(service, account, asText(body.code).trim())
  if (refusal) return refusal
  account.verified = true
  return ok({ verified: true, ...(verifyOnly && { token: issueToken(service, account) }) })
}

/** Nothing when the digits are right. */
function checkCode(service: Service, account: Account, digits: string): Answer | undefined {
  const { code } = account
  const startOver = (error: string) => fail(400, error, { emailSent: sendCode(service, account) })
  if (!code || service.clock.now() - code.sentAt > CODE_LIFE_MS) return startOver('code_expired')
  if (digits === code.digits) return
  return ++code.wrongTries < CODE_TRIES_MAX ? fail(400, 'bad_code') : startOver('code_too_many')
}

function resendCode({ account }: Bearer, { service }: Call): Answer {
  if (account.code && service.clock.now() - account.code.sentAt < RESEND_PAUSE_MS) return fail(429, 'rate_limited')
  return ok({ emailSent: sendCode(service, account) })
}

/** The answer does not tell whether the address is known. */
function requestReset(call: Call): Answer {
  const { service, origin } = call
  const account = accountByEmail(service, emailOf(call))
  if (account) {
    account.resetLink = { token: randomUUID(), sentAt: service.clock.now() }
    post(service, { to: account.email, link: `${origin}/reset.html?t=${account.resetLink.token}` })
  }
  return ok()
}

function resetPassword({ service, body }: Call): Answer {
  const password = asText(body.password)
  const account = [...service.accounts.values()].find(
    ({ resetLink: link }) =>
      link && link.token === body.token && service.clock.now() - link.sentAt < RESET_LINK_LIFE_MS,
  )
  if (!account) return fail(400, 'bad_token')
  if (password.length < PASSWORD_MIN) return fail(400, 'weak_password')

  // Whoever could open the link has proved the address, and whoever knew the old password is out.
  Object.assign(account, { password, verified: true, resetLink: undefined })
  revokeTokens(service, account)
  for (const line of linesOf(account)) hangUp(line, CLOSE_REFUSED, 'auth')
  return ok({ token: issueToken(service, account) })
}

function whoAmI({ account, verifyOnly }: Bearer, { service }: Call): Answer {
  const { uid, email, verified } = account
  const renews = service.policy.renewsTokens && email && !verifyOnly
  return ok({ uid, email, verified, anonymous: !email, ...(renews && { token: issueToken(service, account) }) })
}

function deleteAccount({ account }: Bearer, { service, body }: Call): Answer {
  if (body.confirm !== true) return fail(400, 'confirm_required')
  service.accounts.delete(account.uid)
  service.deletedUids.add(account.uid)
  endLife(account)
  abandonTurns(account)
  service.clock.after(FAREWELL_MS, () => {
    for (const line of linesOf(account)) hangUp(line, CLOSE_REFUSED, 'account_deleted')
  })
  return ok()
}

function revokeComputer(account: Account, { body }: Call): Answer {
  const computer = account.computers.find(({ computerId }) => computerId === body.computerId)
  if (!computer) return fail(404, 'not_found')
  removeComputer(account, computer)
  return ok({ kicked: 1 })
}

/** An endpoint that a verify-only token opens, too. */
function anyBearer(endpoint: (bearer: Bearer, call: Call) => Answer): Endpoint {
  return (call) => {
    const bearer = bearerOf(call.service, call.token)
    return bearer ? endpoint(bearer, call) : fail(401, 'unauthorized')
  }
}

function verifyFirst(service: Service, account: Account) {
  return { token: issueToken(service, account, 'verify'), email: account.email, emailSent: sendCode(service, account) }
}

function sendCode(service: Service, account: Account): boolean {
  account.code = { digits: service.makeCode(), sentAt: service.clock.now(), wrongTries: 0 }
  return post(service, { to: account.email, code: account.code.digits })
}

/** Whether the mail went out. */
function post({ policy, onMail }: Service, mail: Mail): boolean {
  if (!policy.mailWorks || !mail.to) return false
  onMail(mail)
  return true
}

function emailOf({ body }: Call): string {
  return asText(body.email).trim().toLowerCase()
}
