/**
 * Local data has an owner. The stored token can change behind the app's back (the standalone pages, another tab,
 * a cold start without remember-me), and none of that may hand one person's chats to the next.
 */

import { BACKEND_KEY, backendToken } from '@/net/backend'
import { guardLocalWrites, local } from '@/net/storage'
import { goToList } from '@/ui/tabnav'
import { asRecord, asText } from '@/util/read'
import { tokenIdentity } from '@/util/token-identity'
import { onWipe } from '@/util/wipe'
import { AI_CONSENT_KEY } from './consent'
import { ACCT_HINT_KEY, deps, isLocalMode, renderAccount } from './state'

const OWNER_KEY = 'ew_owner'
const NOBODY = '-'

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
    goToList()
  }
  // A known owner is replaced only by signing in: a start at the gate must not write over another tab's sign-in.
  // The user's own endpoint has no sign-in, and would be wiped at every start.
  if (uid && (!owner || isLocalMode())) local.set(OWNER_KEY, uid)
}

/** What is stored from now on belongs to the account that this page is signed in as. */
export function claimLocalData(): void {
  const uid = tokenIdentity(backendToken())
  if (!uid || uid !== storedUid()) return
  local.set(OWNER_KEY, uid)
  pageUid = uid
}

/** Not removed: what another tab is still writing at this moment must not pass for the next person's. */
function releaseLocalData(): void {
  local.set(OWNER_KEY, NOBODY)
  pageUid = ''
}
onWipe('owner of the local data', releaseLocalData)

/** In another tab this page's person signed out or was replaced; or nobody is signed in here, and somebody is there. */
export function sessionMovedOn(): boolean {
  const stored = storedUid()
  if (stored === tokenIdentity(backendToken())) return false
  if (pageUid) return stored !== pageUid
  return stored === local.get(OWNER_KEY) && local.get(ACCT_HINT_KEY) !== null
}

export function watchOtherTabs(): void {
  // The event below comes a moment late, and to a sleeping page much later or never: until then it writes nothing.
  guardLocalWrites(() => !sessionMovedOn() && !isBeingWiped())
  const check = () => (sessionMovedOn() || isBeingWiped()) && deps.yieldToOtherTab()
  addEventListener('storage', ({ key }) => {
    if ([BACKEND_KEY, ACCT_HINT_KEY, null].includes(key)) check()
    if (key === AI_CONSENT_KEY) renderAccount()
  })
  addEventListener('pageshow', check)
  document.addEventListener('resume', check)
  document.addEventListener('visibilitychange', check)
}

/** Another tab is at it, the owner goes first and the token last; or it was, and the same person has signed in again. */
function isBeingWiped(): boolean {
  return pageUid !== '' && local.get(OWNER_KEY) === NOBODY
}

function storedUid(): string {
  return tokenIdentity(asText(asRecord(local.getJson(BACKEND_KEY)).token))
}
