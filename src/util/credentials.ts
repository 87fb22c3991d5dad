/** What counts as an e-mail address and as a password. The service applies the same sign-up rules. */

export const PASSWORD_MIN = 8
export const CODE_DIGITS = 6

const EMAIL_MAX = 254
const SIGNUP_EMAIL_RE =
  /^(?=[^@]{1,64}@)[\w%+'-]+(?:\.[\w%+'-]+)*@(?:[a-z\d](?:[a-z\d-]{0,61}[a-z\d])?\.)+[a-z]{2,63}$/i
const EMAIL_RE = /^[^\s@]+@[^\s@]+\.[^\s@]{2,}$/
/** Arabic, Persian and full-width digits, as the keyboards of these languages write them. */
const LOCAL_DIGITS = /[\u0660-\u0669\u06f0-\u06f9\uff10-\uff19]/g
const CHARACTER_KINDS = [/[a-z]/, /[A-Z]/, /\d/, /[^a-zA-Z\d]/]

export function signupEmailOk(email: string): boolean {
  return email.length <= EMAIL_MAX && SIGNUP_EMAIL_RE.test(email)
}

/** Loose on purpose: older accounts have addresses that the sign-up rule would refuse. */
export function loginEmailOk(email: string): boolean {
  return EMAIL_RE.test(email)
}

/** 0 empty, 1 weak, 2 okay, 3 strong. Advice only: nothing but the length ever blocks a password. */
export function pwLevel(password: string): 0 | 1 | 2 | 3 {
  if (!password) return 0
  if (password.length < PASSWORD_MIN) return 1
  const kinds = CHARACTER_KINDS.filter((kind) => kind.test(password)).length
  if (password.length >= 12 && kinds >= 3) return 3
  return password.length >= 10 || kinds >= 2 ? 2 : 1
}

/** The digits of a verification code, however it was typed. */
export function codeDigits(typed: string): string {
  // The zero of each stands at a multiple of 16.
  const plain = typed.replace(LOCAL_DIGITS, (digit) => String(digit.charCodeAt(0) % 16))
  return plain.replace(/\D/g, '').slice(0, CODE_DIGITS)
}
