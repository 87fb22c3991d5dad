/**
 * Local data has an owner. The stored token can change behind the app's back (the standalone pages, another tab,
 * a cold start without remember-me), and none of that may hand one person's chats to the next.
 */

import { backendToken } from '@/net/backend'
import { guardLocalWrites, local } from '@/net/storage'
import { asRecord, asText } from '@/util/read'
import { tokenIdentity } from '@/util/token-identity'
import { ACCT_HINT_KEY, deps, isLocalMode, isLoggedIn } from './state'

const OWNER_KEY = 'ew_owner'
const BACKEND_KEY = 'ew_backend'

/** Whom this page is signed in as, provided that the device stored the same. */
let pageUid = ''

/** At start, before anything is drawn: wipes what belongs to someone else, or to someone whose session has ended. */
export function enforceDataOwner(): void {
  const owner = local.get(OWNER_KEY)
  const uid = tokenIdentity(backendToken())
  const sessionEnded = !backendToken() && !isLocalMode()
  if (owner && (sessionEnded || (uid && uid !== owner))) {
    void deps.unsubscribePushForIdentityBoundary()
    deps.resetLocalHistoryForIdentitySwitch()
  }
  if (uid) local.set(OWNER_KEY, uid)
}

/** What is stored from now on belongs to the account that this page is signed in as. */
export function claimLocalData(): void {
  const uid = tokenIdentity(backendToken())
  if (!uid || uid !== storedUid()) return
  pageUid = uid
  local.set(OWNER_KEY, uid)
}

export function releaseLocalData(): void {
  pageUid = ''
  local.remove(OWNER_KEY)
}

/** True when another tab has stored another person's token since this page signed in. */
export function anotherPersonIsStored(): boolean {
  const stored = pageUid && storedUid()
  return stored !== '' && stored !== pageUid
}

export function watchOtherTabs(): void {
  // The event below comes a moment late, and to a frozen page much later: until then this page writes nothing.
  guardLocalWrites(() => !anotherPersonIsStored())
  const check = () => sessionMovedOn() && deps.yieldToOtherTab()
  addEventListener('storage', ({ key }) => [BACKEND_KEY, ACCT_HINT_KEY, null].includes(key) && check())
  addEventListener('pageshow', ({ persisted }) => persisted && check())
  document.addEventListener('resume', check)
}

/** Elsewhere this page's person signed out or was replaced; or nobody is signed in here, and somebody is there. */
function sessionMovedOn(): boolean {
  const stored = storedUid()
  if (pageUid) return stored !== pageUid
  const signedInThere = stored !== '' && local.get(ACCT_HINT_KEY) !== null
  return !isLoggedIn() && signedInThere && stored !== tokenIdentity(backendToken())
}

function storedUid(): string {
  return tokenIdentity(asText(asRecord(local.getJson(BACKEND_KEY)).token))
}
