/**
 * The boundary between two people who use one device: nothing of the one may be shown to the other, sent in their
 * name or stored for them. A block that keeps a person's state exports a reset, and this table calls it.
 */

import {
  beginTransition,
  blankToken,
  disarmLogout,
  dropToken,
  enforceLoginGate,
  leaving,
  releaseLocalData,
  sessionMovedOn,
  setAccount,
} from '@/app/account'
import { forgetSentRenames } from '@/app/agents'
import { brainSettingsCache } from '@/app/brain-settings'
import { setStatus } from '@/app/head-status'
import { resetLangForIdentity } from '@/app/lang'
import { closeOnboarding, updateRelayUi } from '@/app/onboard'
import { closePrivacyDoc } from '@/app/platform'
import { cancelPendingSessionResets, resetForIdentity } from '@/app/text-send'
import {
  HKEY,
  HS,
  RESET_EPOCH_KEY,
  renderThread,
  setActiveBrain,
  setHist,
  setResetEpochByBrain,
  setThreadSig,
} from '@/app/thread'
import { resetPushForIdentity, unsubscribePushForIdentityBoundary } from '@/app/web-push'
import { t } from '@/i18n'
import { dropStoredKey } from '@/net/backend'
import { clearMediaSrcCache } from '@/net/media-src'
import { forgetRenderedUrls } from '@/net/rendered-urls'
import { resetPendingReplyAcks } from '@/net/reply-ack'
import { guardLocalWrites, local } from '@/net/storage'
import { disconnect, resetTransportIdentity } from '@/net/ws'
import { resetAuthGate } from '@/ui/auth-gate'
import { silenceAnnouncer } from '@/ui/bubble'
import { resetComposer } from '@/ui/composer'
import { resetHistTools } from '@/ui/hist-tools'
import { renderMyComputersEntry } from '@/ui/my-computers'
import { resetNotifyForIdentity, setError } from '@/ui/notify'
import { resetReplyStop } from '@/ui/reply-stop'
import { closeAllSheets } from '@/ui/sheet'
import { resetThinkFolds } from '@/ui/think-fold'
import { resetThinkLine } from '@/ui/thinkline'
import { resetUnseen } from '@/ui/unseen'
import { attempt, attemptAsync } from '@/util/attempt'
import { bumpIdentityGeneration } from '@/util/identity'
import { clearAllPending } from '@/util/pending'
import { clearTable } from '@/util/table'
import { stopAudioForIdentityBoundary, stopPlayback } from './audio'
import { resetConsent } from './consent'
import { renderLocalAgent } from './dashboard/pairing'
import { updateBrainName } from './header'
import { clearStaged } from './stand-ins'
import * as state from './state'
import { MF } from './wiring/transcript'

/** What it clears, and the resets that do it. A step without any waits for its block. */
type Step = readonly [name: string, ...resets: (() => unknown)[]]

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

/** In the order in which they run. The resets of one step share their fate; no step relies on an earlier one's. */
const STEPS: readonly Step[] = [
  /*  1 */ ['owner of the local data', releaseLocalData],
  /*  2 */ ['transport', resetTransportIdentity],
  /*  3 */ ['watchdogs and notices', clearAllPending, resetNotifyForIdentity, silenceAnnouncer],
  /*  4 */ ['attachments', clearStaged],
  /*  5 */ ['unsent text', resetComposer],
  /*  6 */ ['sign-in gate and account', resetAuthGate, () => setAccount(null)],
  /*  7 */ ['typed sends and outbox', resetForIdentity],
  /*  8 */ ['armed sign-out', disarmLogout],
  /*  9 */ ['local history', forgetHistory],
  /* 10 */ ['history sync, quote, search and menu', () => HS.logout(), resetHistTools],
  /* 11 */ ['open thread', () => setActiveBrain('assistant')],
  /* 12 */ ['consent', resetConsent],
  /* 13 */ ['voice uplink'],
  /* 14 */ ['dashboard', state.resetPersonState],
  /* 15 */ ['quota, depth, own key and push', resetPushForIdentity, dropStoredKey],
  /* 16 */ ['what the log has drawn', () => setThreadSig(null), resetThinkFolds, resetThinkLine],
  /* 17 */ ['caches by thread and agent', emptyCaches, forgetSentRenames],
  /* 18 */ ['pending thread resets', cancelPendingSessionResets],
  /* 19 */ ['turns and delivery ledger', forgetTurns],
  /* 20 */ ['stop keys of dispatched tasks'],
  /* 21 */ ['background tasks'],
  /* 22 */ ['activity rings'],
  /* 23 */ ['live narration'],
  /* 24 */ ['re-login strip'],
  /* 25 */ ['notification feed'],
  /* 26 */ ['approval requests'],
  /* 27 */ ['unseen replies', resetUnseen],
  /* 28 */ ['agent mail'],
  /* 29 */ ['work-order mirror'],
  /* 30 */ ['media cache', clearMediaSrcCache, forgetRenderedUrls],
  /* 31 */ ['reply acknowledgements', resetPendingReplyAcks],
  /* 32 */ ['voice marks'],
  /* 33 */ ['chosen voice'],
  /* 34 */ ['notice choices by agent'],
  /* 35 */ ['feedback'],
  /* 36 */ ['projects'],
  /* 37 */ ['model picker'],
  /* 38 */ ['playback', () => stopPlayback('identity_reset', true)],
  /* 39 */ ['sheets', closeAllSheets, closeOnboarding],
  /* 40 */ ['viewers', closePrivacyDoc],
  /* 41 */ ['engine settings'],
  /* 42 */ ['member form'],
  /* 43 */ ['own-key fields and language list', resetLangForIdentity],
  /* 44 */ ['contacts strip'],
  /* 45 */ ['roster', () => renderLocalAgent(undefined), renderMyComputersEntry],
  // After 9 and 16, or it would find nothing changed.
  /* 46 */ ['transcript', renderThread],
  /* 47 */ ['header', () => setStatus(''), updateBrainName, updateRelayUi],
  /* 48 */ ['member form, should a redraw have shown it'],
]

let reauthCleanup: Promise<boolean> | null = null
let yielding: Promise<boolean> | undefined

/** The wipe. It runs without a pause and leaves token, socket, gate and remembered accounts to its callers. */
export function resetLocalHistoryForIdentitySwitch(): void {
  bumpIdentityGeneration()
  const failed = STEPS.flatMap((step, at) => (runStep(step) ? [] : at + 1))
  window.__identityReset = { at: Date.now(), steps: STEPS.length, done: STEPS.length - failed.length, failed }
}

/** The service refused the token. Everything is sealed at once; the result says whether the audio then stopped. */
export function clearReauthIdentityBoundary(): Promise<boolean> {
  if (reauthCleanup !== null) return reauthCleanup
  if (sessionMovedOn()) return yieldToOtherTab()

  attempt('reauth', () => dropToken(leaving()))
  const pushGone = unsubscribePushForIdentityBoundary()
  const audioStopped = sealAndWipe()
  blankToken()
  enforceLoginGate()

  reauthCleanup = Promise.all([audioStopped, pushGone]).then(([stopped]) => {
    reauthCleanup = null
    if (!stopped) setError(t('err.not_connected_send'), AUDIO_STUCK_MS)
    return stopped
  })
  return reauthCleanup
}

/**
 * The device's session was ended or replaced from another tab, and what is stored is no longer this page's to touch.
 * It forgets its person and starts again as whoever is signed in now.
 * Only once: one sign-in is heard as several changes, and a reload on top of a reload can crash the tab.
 */
export function yieldToOtherTab(): Promise<boolean> {
  guardLocalWrites(() => false)
  yielding ??= sealAndWipe().finally(() => location.reload())
  return yielding
}

/** Waits for nothing: no frame of the leaving person can arrive between the refusal and the end of the wipe. */
async function sealAndWipe(): Promise<boolean> {
  beginTransition()
  attempt('reauth', clearStaged)
  const audioStopped = attemptAsync('reauth', stopAudioForIdentityBoundary)
  state.root.active = false
  disconnect()
  resetLocalHistoryForIdentitySwitch()
  return (await audioStopped) === true
}

function runStep([name, ...resets]: Step): boolean {
  const done = attempt(`wipe: ${name}`, () => {
    for (const reset of resets) reset()
    return true
  })
  return done === true
}

function forgetHistory(): void {
  setHist([])
  setResetEpochByBrain({})
  local.remove(HKEY)
  local.remove(RESET_EPOCH_KEY)
}

function forgetTurns(): void {
  clearTable(state.replyBooks.replyToByTurn)
  resetReplyStop()
  MF.reset()
}

function emptyCaches(): void {
  const { replyingByBrain, replyMeta, queuedByBrain } = state.replyBooks
  clearTable(
    state.usageByBrain,
    state.quotaByBrain,
    state.slashByBrain,
    brainSettingsCache,
    replyingByBrain,
    replyMeta,
    queuedByBrain,
    state.unavailByBrain,
    state.effortByBrain,
    state.modelSelByBrain,
    state.modelDefByBrain,
    state.benchTerminal,
    state.agentNameOverrides,
    state.agentStatusMap,
    state.permPending,
  )
}
