/**
 * The boundary between two people who use one device: nothing of the one may be shown to the other, sent in their
 * name or stored for them. What is wiped has joined a step of `util/wipe`, or is a key of `net/storage-keys`.
 */

import {
  beginTransition,
  blankToken,
  dropToken,
  enforceLoginGate,
  leaving,
  loginStands,
  sessionMovedOn,
} from '@/app/account'
import { unsubscribePushForIdentityBoundary } from '@/app/web-push'
import { t } from '@/i18n'
import { reloadPage } from '@/net/reload'
import { guardLocalWrites, local } from '@/net/storage'
import { PERSON_KEYS } from '@/net/storage-keys'
import { disconnect } from '@/net/ws'
import { isAuthGateOpen } from '@/ui/auth-gate'
import { setError } from '@/ui/notify'
import { attempt, attemptAsync } from '@/util/attempt'
import { bumpIdentityGeneration } from '@/util/identity'
import { sleep } from '@/util/wait'
import { runWipeStep, WIPE_STEPS, type WipeStep } from '@/util/wipe'
import { stopAudioForIdentityBoundary } from './audio'
import { root } from './state'

/** The one trace of a wipe: counts and step numbers, nothing of the person. */
interface WipeRecord {
  at: number
  steps: number
  done: number
  failed: number[]
}

declare global {
  interface Window {
    __identityReset?: WipeRecord
  }
}

const AUDIO_STUCK_MS = 9000
const RELOAD_PAUSE_MS = 1000

let reauthCleanup: Promise<boolean> | null = null
let yielding: Promise<boolean> | undefined

/** The wipe. It runs without a pause and leaves token, socket, gate and remembered accounts to its callers. */
export function resetLocalHistoryForIdentitySwitch(): void {
  bumpIdentityGeneration()
  const failed = WIPE_STEPS.flatMap((step, at) => (runStep(step) ? [] : at + 1))
  const steps = WIPE_STEPS.length
  window.__identityReset = { at: Date.now(), steps, done: steps - failed.length, failed }
}

/** The service refused the token. Everything is sealed at once; the result says whether the audio then stopped. */
export function clearReauthIdentityBoundary(): Promise<boolean> {
  if (reauthCleanup !== null) return reauthCleanup
  if (sessionMovedOn()) return yieldToOtherTab()
  if (!loginStands()) return stayAtTheGate()

  attempt('reauth', () => dropToken(leaving()))
  const pushGone = unsubscribePushForIdentityBoundary()
  const audioStopped = sealAndWipe()
  closeTheDoor()

  reauthCleanup = Promise.all([audioStopped, pushGone]).then(([stopped]) => {
    reauthCleanup = null
    if (!stopped) setError(t('err.not_connected_send'), AUDIO_STUCK_MS)
    return stopped
  })
  return reauthCleanup
}

/**
 * Only an anonymous token was refused. The line fetches another by itself, and whoever is signing in is left alone:
 * should data of an earlier person still lie here, their sign-in wipes it.
 */
async function stayAtTheGate(): Promise<boolean> {
  if (!isAuthGateOpen()) enforceLoginGate()
  return true
}

/**
 * The device's session was ended or replaced from another tab, and what is stored is no longer this page's to touch.
 * It forgets its person and starts again as whoever is signed in now.
 * One sign-in is heard as several changes, hence the one promise. Without a line the gate stands until it is back.
 */
export function yieldToOtherTab(): Promise<boolean> {
  guardLocalWrites(() => false)
  yielding ??= sealAndWipe().finally(() => void startAgain())
  return yielding
}

async function startAgain(): Promise<void> {
  if (await reloadPage()) return
  closeTheDoor()
  do await sleep(RELOAD_PAUSE_MS)
  while (!(await reloadPage()))
}

function closeTheDoor(): void {
  blankToken()
  enforceLoginGate()
}

/** Waits for nothing: no frame of the leaving person can arrive between the refusal and the end of the wipe. */
async function sealAndWipe(): Promise<boolean> {
  beginTransition()
  const audioStopped = attemptAsync('reauth', stopAudioForIdentityBoundary)
  root.active = false
  disconnect()
  resetLocalHistoryForIdentitySwitch()
  return (await audioStopped) === true
}

function runStep(step: WipeStep): boolean {
  const done = runWipeStep(step)
  for (const [key, its] of PERSON_KEYS) if (its === step) local.remove(key)
  return done
}
