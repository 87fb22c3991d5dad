/**
 * Notifications on the iPhone's lock screen. The token is fetched without a word, and the user is asked only once it
 * has come: nobody may allow notifications and then receive none. The cloud switches all of this on with `apns`.
 */

import { mayFail } from '@/util/attempt'
import { askShell } from '@/util/native-shell'
import { asRecord, asText } from '@/util/read'
import { FRAME } from '@/wire/frames'
import type { Dashboard } from '@/wire/types'
import { local } from './storage'
import { deviceId, wsSendConfirmed } from './ws'

export interface NativePushDeps {
  open(url: string): void
  /** Who is signed in; empty for nobody, and for somebody who is just signing out. */
  identity(): string
}

const PLUGIN = 'PushNotifications'
const ASKED_KEY = 'push.asked.native.v1'

let deps: NativePushDeps
let switchedOn = false
let token = ''
/** Tried once in a page's life: an older shell or a simulator will never give a token. */
let tokenAskedFor = false
/** The account and the token that the cloud has been told of. */
let registered = ''

export function initNativePush(given: NativePushDeps): void {
  deps = given
  void tell('addListener', 'registration', onToken)
  void tell('addListener', 'pushNotificationActionPerformed', (action: unknown) => {
    const target = notificationTarget(action)
    if (target) deps.open(target)
  })
}

export function nativePushOnDash({ apns }: Partial<Dashboard>): void {
  switchedOn = apns === true
  if (!switchedOn || !deps.identity()) return
  if (token) void sendToken()
  else if (!tokenAskedFor) void tell('register')
  tokenAskedFor = true
}

/** The frame leaves before the first wait, while the leaving person's line or call still stands. */
export async function nativePushLogout(): Promise<void> {
  registered = ''
  const told = token && wsSendConfirmed({ type: FRAME.APNS_UNREGISTER, token }, { quiet: true })
  await Promise.all([told, tell('removeAllDeliveredNotifications')])
}

function notificationTarget(action: unknown): string {
  const { url, b } = asRecord(asRecord(asRecord(action).notification).data)
  return asText(url) || (asText(b) && `/?b=${encodeURIComponent(asText(b))}`)
}

function onToken(event: unknown): void {
  token = asText(asRecord(event).value)
  if (!token || !switchedOn) return
  void sendToken()
  // Where the mark cannot be kept, the question would come back at every start.
  if (local.get(ASKED_KEY) === null && local.set(ASKED_KEY, String(Date.now()))) void tell('requestPermissions')
}

/** After a refusal the next dashboard tries again. */
async function sendToken(): Promise<void> {
  const registration = `${deps.identity()} ${token}`
  if (!deps.identity() || registration === registered) return
  registered = registration
  const sent = await wsSendConfirmed({ type: FRAME.APNS_REGISTER, token, device: deviceId() }, { quiet: true })
  if (!sent && registered === registration) registered = ''
}

function tell(operation: string, ...args: unknown[]): Promise<unknown> {
  return mayFail('native-push', () => askShell(PLUGIN, operation, ...args))
}
