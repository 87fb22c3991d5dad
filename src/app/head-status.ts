/**
 * The one sentence under the name in the chat header, the orb that goes with it, and the connection dot. What they say
 * is worked out from what is known. News that no fact keeps is told, and stands until the facts say something new.
 * Activity always wins over the line's state.
 */

import { t } from '@/i18n'
import { activeBrain } from '@/net/active-brain'
import { announceState } from '@/ui/announce'
import { setAttr, setText } from '@/ui/dom'
import { setOrbState } from '@/ui/orb'
import { chatOpen, currentTab } from '@/ui/tabnav'
import { endThinking, isThinking, resetTurnSeals, startThinking } from '@/ui/thinkline'
import { dotted } from '@/util/agent-label'
import { isAgentThread } from '@/util/brain-id'
import { agentRowOf, dashReceived } from '@/util/brain-name'
import type { AgentStatus } from '@/util/busy-truth'
import { fmtElapsed } from '@/util/format'
import { type HeadLine, type HeadText, headSays, type Phase, phaseLine } from '@/util/head-line'
import type { ReplyBooks, ReplyMeta } from '@/util/reply-books'
import { onWipe } from '@/util/wipe'
import type { ThreadId } from '@/wire/types'

export type ConnState = 'connected' | 'connecting' | 'offline'

export interface HeadStatusDeps {
  condotEl: HTMLElement
  statusEl: HTMLElement
  brainnameEl: HTMLElement
  books: ReplyBooks
  /** What the thread's agent is doing, if it has one. */
  agentStatusOf(thread: ThreadId): AgentStatus | undefined
  /** The call hears the user speak. */
  userTalks(): boolean
  /** The resting text: empty outside a call. */
  callStatusText(): HeadText
  /** Whether anything that was said since then sounds, or will by itself. */
  voiceGoesOn(since: number): boolean
  /** A reply of the open thread can be heard, perhaps long after its turn has ended. */
  replySounds(): boolean
  /** What the assistant is doing may have changed. */
  onActivity(): void
  /** What `connLine` says may have changed. */
  onConnChange(): void
}

interface StatusLine {
  text: string
  warn: boolean
  /** Where the text counts the seconds, what a screen reader is told once. */
  told?: string
}

const TICK_MS = 1000
/** An outage is named with its length from here on, and with advice from the second mark. */
const OUTAGE_NOTICED_MS = 30_000
const OUTAGE_LONG_MS = 180_000

let deps: HeadStatusDeps
/** What is known, and what stands there: the same, or what was told since. */
let known: HeadLine = { text: '', orb: '' }
let shown = known
/** Since when the text has stood unchanged. */
export let activityAt = 0
let conn: ConnState = 'connecting'
/** The first drop of the current outage; retries do not move it. */
let outageSince = 0
let ticker = 0
let lastTold: string | undefined

export function initHeadStatus(record: HeadStatusDeps): void {
  deps = record
}

/** Tells what no fact keeps. Nobody takes the word from the user. */
export function setStatus(text: HeadText, orb = shown.orb): void {
  known = workOut()
  show(deps.userTalks() ? known : { text, orb })
}

export function showPhase(phase: Phase): void {
  setStatus(phaseLine(phase).text, phase)
}

export function activityText(): string {
  return worded(shown.text)
}

export function setConn(state: ConnState): void {
  const reconnected = state === 'connected' && conn !== 'connected'
  conn = state
  outageSince = state === 'connected' ? 0 : outageSince || Date.now()
  // Without a line the rest of the turn cannot arrive.
  if (state !== 'connected') endThinking()
  if (reconnected) resetTurnSeals()

  if (state === 'connecting') ticker ||= window.setInterval(showConn, TICK_MS)
  else stopTicker()
  showConn()
}

/** Call it whenever something that the header tells may have changed. */
export function renderHead(): void {
  const now = workOut()
  const isNews = worded(now.text) !== worded(known.text) || now.orb !== known.orb
  known = now
  if (isNews) show(now)
  else draw()
}

/** The state of our own line to the cloud, in words; none while it stands. */
export function connLine(): StatusLine & { state: ConnState } {
  if (conn !== 'connecting') return { state: conn, text: conn === 'offline' ? t('head.disconnected') : '', warn: false }
  const outageMs = outageSince ? Date.now() - outageSince : 0
  if (outageMs < OUTAGE_NOTICED_MS) return { state: conn, text: t('head.connecting'), warn: false }
  if (outageMs >= OUTAGE_LONG_MS) return { state: conn, text: t('head.reconnect_long'), warn: true }
  const offlineFor = (ms: number) => t('head.reconnecting_for', { mmss: fmtElapsed(ms) })
  return { state: conn, text: offlineFor(outageMs), told: offlineFor(OUTAGE_NOTICED_MS), warn: true }
}

/** Says what holds for the open thread, whatever was told meanwhile. */
export function showThreadStatus(): void {
  const reply = openReply()
  // Whoever comes back to a turn of their own believes in it for as long as if they had never left.
  if (reply && !reply.spoke && activeBrain === 'assistant') startThinking()
  known = workOut()
  show(known)
}

/** The first text or sound of a reply. Without an open turn nothing would ever take the words back, so none are said. */
export function beginSpeak(thread: ThreadId, aloud = false): void {
  const reply = deps.books.replyMeta[thread]
  if (reply) reply.lastAt = Date.now()
  if (reply && aloud) reply.aloud = true
  if (!reply || reply.spoke) return
  Object.assign(reply, { spoke: true, activity: '', reading: false })
  if (thread === 'assistant') endThinking()
  if (thread === activeBrain) showPhase('speaking')
}

function openReply(): ReplyMeta | undefined {
  const { replyingByBrain, replyMeta } = deps.books
  return activeBrain in replyingByBrain ? replyMeta[activeBrain] : undefined
}

function workOut(): HeadLine {
  const reply = activeAgentOffline() ? undefined : openReply()
  const agent = deps.agentStatusOf(activeBrain)
  const thinking = activeBrain === 'assistant' ? isThinking() : reply?.spoke === false
  const atWork = agent?.busy ? agent.activity || (reply ? '' : phaseLine('speaking').text) : ''
  return headSays({
    talking: deps.userTalks(),
    speaking: reply
      ? reply.spoke && (!reply.aloud || deps.voiceGoesOn(reply.startedAt))
      : !thinking && deps.replySounds(),
    thinking,
    reading: reply?.reading === true,
    doing: atWork || (reply?.activity ?? ''),
    rest: deps.callStatusText(),
  })
}

function show(line: HeadLine): void {
  if (worded(line.text) !== activityText()) activityAt = Date.now()
  if (line.orb !== shown.orb) setOrbState(line.orb)
  shown = line
  draw()
  deps.onActivity()
}

function draw(): void {
  const agentOffline = activeAgentOffline()
  const { text, warn, told = text } = headStatusLine(agentOffline)
  setAttr(deps.condotEl, 'class', `condot ${conn}`)
  setText(deps.statusEl, text)
  deps.statusEl.classList.toggle('warn', warn)
  deps.brainnameEl.classList.toggle('agentoff', agentOffline)
  const line = connLine()
  tellOnce(chatOpen() && currentTab() === 'chat' ? told : (line.told ?? line.text))
}

function headStatusLine(agentOffline: boolean): StatusLine {
  const line = connLine()
  const now = activityText()
  if (!now && line.warn) return line
  if (!now && agentOffline) return { text: t('head.computer_offline'), warn: true }
  const queued = deps.books.queuedByBrain[activeBrain] ?? 0
  const waiting = queued > 0 && (now || activeBrain in deps.books.replyingByBrain)
  const text = waiting ? dotted(now || t('head.busy'), t('head.queued_n', { n: queued })) : now || line.text
  return { text, warn: false }
}

/** The cloud may drop the agents of a computer that went away from the roster, so a missing row counts as well. */
function activeAgentOffline(): boolean {
  if (!isAgentThread(activeBrain) || !dashReceived()) return false
  return !agentRowOf(activeBrain)?.online
}

/** The line itself is silent: a sheet puts it out of reach, and the other screens do not have it. */
function tellOnce(text: string): void {
  if (lastTold !== undefined && text !== lastTold) announceState(text)
  lastTold = text
}

function worded(text: HeadText): string {
  return typeof text === 'string' ? text : t(text.key, text.vars)
}

function showConn(): void {
  renderHead()
  deps.onConnChange()
}

function stopTicker(): void {
  clearInterval(ticker)
  ticker = 0
}

onWipe('header', () => setStatus('', ''))
