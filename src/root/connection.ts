/** What the line's comings and goings mean for everything else. */

import { keepSignedIn } from '@/app/account'
import { agentLiveChanged } from '@/app/agents'
import { activityText, renderHead, setConn, setStatus } from '@/app/head-status'
import { showOnboarding } from '@/app/onboard'
import { endAnsweredTurns } from '@/app/reply-frames'
import { judgeTextsAfterSnapshot } from '@/app/text-send'
import { activeBrain } from '@/app/thread'
import { t } from '@/i18n'
import { reportClientError } from '@/net/client-error'
import { takeSnapshot } from '@/net/conn-epoch'
import { outboxOnDrop } from '@/net/outbox'
import {
  type ConnectionDetail,
  type ConnectionState,
  connect,
  onStateChange,
  setActiveGetter,
  setOnMessage,
  setSendFail,
} from '@/net/ws'
import { setError } from '@/ui/notify'
import { syncSendMode } from '@/ui/reply-stop'
import { endThinking } from '@/ui/thinkline'
import type { HistEntry } from '@/util/hist-entry'
import { messageOf } from '@/util/read'
import { clearTable } from '@/util/table'
import type { Down } from '@/wire/types'
import { call, playback, uplink, work } from './blocks'
import { onMsg } from './dispatch'
import { clearReauthIdentityBoundary } from './identity'
import { inTurn } from './in-turn'
import { fetchLateBlocks, retryLateBlocks } from './late'
import { NVC } from './shell'
import { agentStatusMap, benchTerminal, replyBooks, root } from './state'
import { MF } from './wiring/transcript'

const SEND_FAIL_MS = 6000
/** The cloud swapped its process and carries the running turn on. */
const CLOSE_SERVICE_RESTART = 1012

let lineWasLost = false

export async function openConnection(): Promise<void> {
  setOnMessage(onMsg)
  onStateChange((state, detail) => {
    if (state === 'connected') retryLateBlocks()
    // A blip ends the turns that began before it, so it waits with their frames. A refused token waits for nothing.
    if (state === 'reauth') applyConnState(state)
    else inTurn(() => applyConnState(state, detail))
  })
  setActiveGetter(() => root.active)
  setSendFail(() => setError(t('err.not_connected_send'), SEND_FAIL_MS))
  root.active = true
  // A native call that survived a reload keeps the line it has.
  const callHasLine = await NVC.bootstrap().catch(() => false)
  if (!callHasLine && root.active) void connect()
}

/** The user is about to send something. */
export function ensureSession(): void {
  root.active = true
  playback.now?.resumeWebAudioForOwner()
  void connect()
}

/** The first full history of a connection tells what became of the lines sent on earlier ones. */
export function afterHistoryFrame(frame: Down<'history'>, before: ReadonlySet<HistEntry>): void {
  endAnsweredTurns(frame)
  try {
    uplink.now?.settleOldLineVoices(before)
    if (frame.reconcile || !takeSnapshot()) return
    judgeTextsAfterSnapshot(frame.entries ?? [])
    uplink.now?.judgeOldLineVoices()
    // What was waiting to be sent is on its way, and has had the line and the page to itself.
    fetchLateBlocks()
  } catch (error) {
    reportClientError('after_history_frame', { message: messageOf(error) })
  }
}

function applyConnState(state: ConnectionState, detail: ConnectionDetail = {}): void {
  switch (state) {
    case 'connected':
      setConn(state)
      if (lineWasLost) void keepSignedIn()
      lineWasLost = false
      void call.now?.flushNativeTerminalDiagnostics()
      break
    case 'connecting':
      setConn(state)
      break
    case 'offline':
      setConn(state)
      if (detail.reselect) setError(t('err.conn_lost_reselect'))
      break
    case 'blip':
      onBlip(detail.code)
      break
    case 'reauth':
      void clearReauthIdentityBoundary()
      break
    case 'onboarding':
      showOnboarding()
      break
  }
}

/** Nothing is said on screen: the history after the reconnect shows what really happened. */
function onBlip(closeCode: number | undefined): void {
  lineWasLost = true
  outboxOnDrop()
  work.now?.resetAgentLiveSay()
  endThinking()
  // Their facts go with the connection, and come again with the next.
  const words = activityText()
  const wasReplying = dropInflightReplies()
  clearTable(agentStatusMap, benchTerminal)
  root.busyKnown = false
  agentLiveChanged()
  if (wasReplying) console.warn(`[conn-blip] replying=1 code=${closeCode} screen=none`)
  setStatus(wasReplying && closeCode !== CLOSE_SERVICE_RESTART ? '' : words)
}

/** A turn's closing frames come only over the connection it began on. True when the open thread had such a turn. */
export function dropInflightReplies(): boolean {
  const wasReplying = activeBrain in replyBooks.replyingByBrain
  clearTable(...Object.values(replyBooks))
  MF.lineLost()
  endThinking()
  renderHead()
  syncSendMode()
  return wasReplying
}
