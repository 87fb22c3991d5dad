/** The marks by which the app and the standalone sign-in pages know what happened in this browser before them. */

import { asRecord, asText } from '@/util/read'
import { tokenIdentity } from '@/util/token-identity'
import { local, session } from './storage'

const SESSION_ALIVE_KEY = 'ew_sess_alive'
const LAST_SEEN_KEY = 'ew_sess_seen'
/** Nobody closes a browser, hands it on and opens it again in this time. */
const AWAY_MAX_MS = 30_000
const JUST_SIGNED_IN_KEY = 'ew_just_signed_in'
const GOOGLE_MARK_KEY = 'ew_google_started'
const CARRIED_TOKEN_KEY = 'ew_carried_token'
const GOOGLE_MARK_MS = 15 * 60_000

/** The mark survives a reload and goes with the tab: without it, a start is a cold one. */
export function markSessionAlive(): void {
  session.set(SESSION_ALIVE_KEY, '1')
  noteSeen()
  addEventListener('pagehide', noteSeen)
  document.addEventListener('visibilitychange', noteSeen)
}

export function isSessionAlive(): boolean {
  return session.get(SESSION_ALIVE_KEY) !== null && !wasReopened()
}

function noteSeen(): void {
  session.setJson(LAST_SEEN_KEY, { at: Date.now(), pages: history.length })
}

/** A browser that brings back its last tabs, or one that was closed, brings back what they stored for their session. */
function wasReopened(): boolean {
  // It had put the tab to sleep by itself.
  if (document.wasDiscarded) return false
  // A page that the system took away from a phone's living tab comes again by a reload.
  const load = asRecord(performance.getEntriesByType('navigation')[0])
  if (load.type !== 'back_forward' || window.navigation?.activation?.from) return false
  const { at, pages } = asRecord(session.getJson(LAST_SEEN_KEY))
  // Whoever comes back from another site has its page still ahead of them.
  return pages === history.length || Date.now() - Number(at) > AWAY_MAX_MS
}

/** A standalone page has stored a token, and the app's next start in this tab is to take it up. */
export function markSignedIn(): void {
  // Without remember-me that start would count as a cold one, and throw the token away.
  markSessionAlive()
  session.set(JUST_SIGNED_IN_KEY, '1')
  dropGoogleMark()
}

/** A mark answers yes once. */
export function takeSignedInMark(): boolean {
  const marked = session.get(JUST_SIGNED_IN_KEY) !== null
  session.remove(JUST_SIGNED_IN_KEY)
  return marked
}

/** Anybody can send a link with a token in it. Only this mark says that the person here asked for one. */
export function markGoogleStart(): void {
  local.set(GOOGLE_MARK_KEY, String(Date.now()))
  session.set(GOOGLE_MARK_KEY, '1')
  // Back brings this page as it was.
  addEventListener('pageshow', ({ persisted }) => persisted && dropGoogleMark())
}

/** Somebody has signed in by another road. A Google sign-in that was given up must not vouch for the next link. */
export function dropGoogleMark(): void {
  local.remove(GOOGLE_MARK_KEY)
  session.remove(GOOGLE_MARK_KEY)
}

/** The tab that went to Google has come back without a token. */
export function giveUpGoogle(): void {
  if (session.get(GOOGLE_MARK_KEY) !== null) dropGoogleMark()
}

/**
 * Whether a Google sign-in was started here a moment ago, and `token` may be taken for its own. A mark answers yes once.
 * One that another tab left replaces nobody: that tab may have been closed, and the link be a stranger's.
 */
export function takeGoogleMark(token: string): boolean {
  const ageMs = Date.now() - Number(local.get(GOOGLE_MARK_KEY))
  const ownTab = session.get(GOOGLE_MARK_KEY) !== null
  dropGoogleMark()
  return ageMs >= 0 && ageMs < GOOGLE_MARK_MS && (ownTab || !wouldReplace(token))
}

export function storedToken(): string {
  return asText(asRecord(local.getJson('ew_backend')).token)
}

/** Whether somebody is known to be signed in here whose token this is not. */
export function wouldReplace(token: string): boolean {
  const stored = storedToken()
  return stored !== '' && local.get('ew_acct') !== null && tokenIdentity(stored) !== tokenIdentity(token)
}

/** The token that a sign-in return carries in the address; "" when there is none or it cannot be decoded. */
export function tokenInFragment(): string {
  try {
    return decodeURIComponent(/[#&]auth_token=([^&]*)/.exec(location.hash)?.[1] ?? '')
  } catch {
    return ''
  }
}

/** Takes the fragment out of the address bar and out of the history. */
export function dropFragment(): void {
  if (!location.hash) return
  try {
    history.replaceState(history.state, '', location.pathname + location.search)
  } catch {
    location.hash = ''
  }
}

/**
 * A page's timing records keep the address that it was loaded with for as long as it lives, through any sign-out. So a
 * token that came in it is carried over to a page that is loaded without. True when that page is on its way.
 */
export function reloadWithout(token: string): boolean {
  const carried = session.set(CARRIED_TOKEN_KEY, token)
  if (carried) location.reload()
  return carried
}

export function takeCarriedToken(): string {
  const token = session.get(CARRIED_TOKEN_KEY) ?? ''
  session.remove(CARRIED_TOKEN_KEY)
  return token
}
