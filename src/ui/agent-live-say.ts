/** What an agent is writing this moment, growing at the end of its thread until the real message takes its place. */

import { activeBrain, isOpenThread } from '@/net/active-brain'
import { onPresenceChange } from '@/net/ws'
import { agentIdOf } from '@/util/brain-id'
import type { HistEntry } from '@/util/hist-entry'
import {
  areSame,
  type Book,
  begins,
  claim,
  covers,
  grow,
  opens,
  type Segment,
  seal,
  sweep,
} from '@/util/narration-book'
import { touch } from '@/util/recent'
import { onThreadCleared } from '@/util/thread-cleared'
import { onWipe } from '@/util/wipe'
import { FRAME } from '@/wire/frames'
import type { Down, ThreadId, TurnId } from '@/wire/types'
import type { LiveDeps } from './agent-work-line'
import { expectSeen, hasSeen, logEl, placeScroll, scrollBottomIfPinned, scrollState } from './bubble'
import { h } from './dom'
import { inNextFrame } from './frame'
import { leave, onLogChange, reside } from './log-patch'
import { renderMarkdown } from './mdrender'
import { selectionIn } from './selection'
import { unfoldFor } from './voice-bubble/transcript'
import './agent-live.css'

interface Reply {
  type?: string
  text?: string
  turn?: TurnId
  /** "warn": the cloud's own remark, not the agent's answer. */
  tone?: unknown
}

const AGENTS = 30
/** A timer may fire a little early. */
const EXPIRY_SLACK_MS = 20
/** Between two paints. The words still flow, and most frames stay free for typing and scrolling. */
const REST_MS = 80
const COPIED = '.md-copied'

const books = new Map<string, Book>()
const el = h('div', { class: 'als' })
const paragraphs = new Map<Segment, { el: HTMLElement; text: string }>()

let deps: LiveDeps
/**
 * Words whose message is about to land below somebody who reads. Until then they stay, so that the log does not shrink.
 * `before` is the newest message before it.
 */
let handOver: { thread: ThreadId; before: Element | undefined } | undefined
/** The reply that somebody read before they hear it. */
let heard = { isOver: false }
let expiry = 0
let cameAt = 0
let resting = false

export function initAgentLiveSay(record: LiveDeps): void {
  deps = record
  onPresenceChange(resetAgentLiveSay)
  // Not within the redraw, which puts the log back to where it stood.
  onLogChange(() => handOver && newestMessage() !== handOver.before && queueMicrotask(endHandOver))
}

export function noteLiveDelta({ agentId, text = '', done, at = 0 }: Down<'narration_delta'>): void {
  if (!agentId || agentId === 'assistant' || !(done || text)) return
  const book = touch(books, agentId, books.get(agentId) ?? { segments: [], since: cameAt, cold: true }, AGENTS)
  if (done) seal(book, jobOf(agentId), Date.now())
  else grow(book, text, at, jobOf(agentId), Date.now())
  if (agentId === agentIdOf(activeBrain)) syncAgentLiveSay()
}

/** A stopped agent sends no seal, and its next words would be added to the stopped ones. */
export function liveSayDone({ agentId = '' }: Down<'agent_done'>): void {
  const book = books.get(agentId)
  if (book) seal(book, 0, Date.now())
}

/** Runs before the reply is drawn, so that its words never stand twice. */
export function liveSayReply(thread: ThreadId, { type, text = '', turn, tone }: Reply): void {
  const spoken = type === FRAME.VOICE_CHUNK || type === FRAME.VOICE_PCM_BEGIN
  if (type === FRAME.VOICE_END && isOpenThread(thread)) heard.isOver = true
  const answersTurn = turn !== undefined && tone !== 'warn'
  giveWay(agentIdOf(thread), text, (book) => {
    const covered = claim(book, (segment) => (spoken ? opens : covers)(text, segment))
    // The cloud may have rewritten the reply, or joined it from two segments. Else the last one has its own to come.
    const isOther = answersTurn && !(covered && areSame(text, covered.text))
    return (isOther && claim(book, (segment) => segment === book.segments.at(-1))) || covered
  })
}

/** An older message that a reconnect brings back must not swallow newer words. */
export function liveSayLanded(entries: readonly HistEntry[]): void {
  for (const { r, brain, text, ts } of entries) {
    if (r !== 'cc' || !text) continue
    giveWay(agentIdOf(brain), text, (book) =>
      claim(book, (segment) => !(ts && ts < segment.t0) && covers(text, segment)),
    )
  }
}

/** What has to go, goes at once. Words are drawn at their own pace, however fast they come. */
export function syncAgentLiveSay(): void {
  const alive = aliveNow()
  for (const [segment, paragraph] of paragraphs) {
    if (handOver || alive.some((one) => one.segment === segment)) continue
    paragraphs.delete(segment)
    paragraph.el.remove()
  }
  if (paragraphs.size === 0) leave(el)
  if (alive.length > 0 && !resting) inNextFrame(paintFrame)

  clearTimeout(expiry)
  const next = Math.min(...alive.map(({ until }) => until))
  if (Number.isFinite(next)) expiry = window.setTimeout(syncAgentLiveSay, next - Date.now() + EXPIRY_SLACK_MS)
}

/** After every gap, in the line or in the looking: nobody knows what was written or landed in it. */
export function resetAgentLiveSay(): void {
  handOver = undefined
  books.clear()
  cameAt = Date.now()
  syncAgentLiveSay()
}
onWipe('live narration', resetAgentLiveSay)

onThreadCleared((thread) => {
  books.delete(agentIdOf(thread))
  syncAgentLiveSay()
})

function giveWay(agentId: string, said: string, retire: (book: Book) => unknown): void {
  const book = books.get(agentId)
  if (!book) return
  sweep(book, jobOf(agentId), Date.now())
  const standing = [...paragraphs].filter(([{ gone }]) => !gone)
  if (!retire(book) || agentId !== agentIdOf(activeBrain)) return
  const leaving = standing.filter(([{ gone }]) => gone)
  if (scrollState().up && leaving.length > 0) {
    const words = leaving.map(([{ text }]) => text).join('')
    const isRead = leaving.every(([{ text }, shown]) => shown.text === text && hasSeen(shown.el))
    // A long passage is cut short while it is live, and a message where it is stored.
    if (isRead && begins(words, said.replace(/…$/, ''))) expectSeen()
    beginHandOver()
  } else syncAgentLiveSay()
  inNextFrame(() => skipEntrance)
}

function beginHandOver(): void {
  if (handOver) return
  handOver = { thread: activeBrain, before: newestMessage() }
  // News is drawn in the next frame at the latest, unless there is nothing to draw.
  inNextFrame(() => () => inNextFrame(() => endHandOver))
}

function endHandOver(): void {
  if (!handOver) return
  const message = newestMessage()
  const hasLanded = message !== handOver.before && isOpenThread(handOver.thread)
  handOver = undefined
  skipEntrance()
  const leaving = [...paragraphs].filter(([{ gone }]) => gone)
  if (hasLanded && leaving.some(([, { el }]) => isInView(el))) {
    const text = leaving.map(([segment]) => segment.text).join('\n\n')
    const speech = { isOver: false }
    heard = speech
    unfoldFor(message, { text, holds: (said) => (speech.isOver ? areSame : begins)(text, said) })
  }
  syncAgentLiveSay()
}

function isInView(node: Element): boolean {
  const [box, view] = [node.getBoundingClientRect(), logEl.getBoundingClientRect()]
  return box.top < view.bottom && box.bottom > view.top
}

/** The words were there already: a message that fades in would flicker, and stand lower while it is measured. */
function skipEntrance(): void {
  newestMessage()?.classList.add('ew-noenter')
}

function newestMessage(): Element | undefined {
  return [...logEl.querySelectorAll(':scope > .bubble.cc:not(.dlive)')].at(-1)
}

function paintFrame() {
  const changed = aliveNow().filter(({ segment }) => paragraphs.get(segment)?.text !== segment.text)
  if (changed.length === 0) return undefined
  // A key that is exchanged or moves away under the finger would not hear the tap.
  if (logEl.querySelector('.ew-pressed')) {
    rest()
    return undefined
  }
  const held = selectionInView()
  return () => {
    rest()
    if (held) placeScroll(draw)
    else {
      draw()
      scrollBottomIfPinned()
    }
  }

  function draw(): void {
    for (const { segment } of changed) if (!segment.gone) paint(segment)
    if (!el.isConnected && paragraphs.size > 0) reside(el, { end: 'narration' })
  }
}

function rest(): void {
  resting = true
  setTimeout(() => {
    resting = false
    inNextFrame(paintFrame)
  }, REST_MS)
}

/** Following the words would pull it away from under the reader's finger. */
function selectionInView(): boolean {
  const selected = selectionIn(logEl)
  return selected !== undefined && selected.getBoundingClientRect().bottom > logEl.getBoundingClientRect().top
}

function paint(segment: Segment): void {
  const paragraph = paragraphs.get(segment)?.el ?? el.appendChild(h('div', { class: 'als-p md' }))
  paragraphs.set(segment, { el: paragraph, text: segment.text })
  const fresh = h('div')
  renderMarkdown(segment.text, fresh)
  graft(paragraph, fresh)
}

/** Makes `shown` look like `fresh` by changing only its end, so that what stands is not styled and shaped again. */
function graft(shown: Element, fresh: Element): void {
  const [had, wanted] = [[...shown.childNodes], [...fresh.childNodes]]
  let same = 0
  while (isSame(had[same], wanted[same]) || growInto(had[same], wanted[same])) same++
  for (const node of had.slice(same)) node.remove()
  shown.append(...wanted.slice(same))
}

/** A key that says "Copied" is still the same. */
function isSame(old: Node | undefined, fresh: Node | undefined): boolean {
  if (!old || !fresh) return false
  const hasCopied = old instanceof Element && (old.matches(COPIED) || old.querySelector(COPIED))
  return old.isEqualNode(fresh) || (!!hasCopied && withoutKeys(old).isEqualNode(withoutKeys(fresh)))
}

function withoutKeys(node: Node): Node {
  const copy = h('div', null, node.cloneNode(true))
  for (const key of copy.querySelectorAll('.md-copy, .md-icopy')) key.remove()
  return copy
}

/** Only prose can: code carries a copy key that knows its text. */
function growInto(old: Node | undefined, fresh: Node | undefined): boolean {
  if (old instanceof Text && fresh instanceof Text && fresh.data.startsWith(old.data)) {
    old.appendData(fresh.data.slice(old.length))
    return true
  }
  const isProse = old instanceof Element && fresh instanceof Element && old.matches('.md-p, .md-list, li')
  if (!isProse || !old.cloneNode().isEqualNode(fresh.cloneNode())) return false
  graft(old, fresh)
  return true
}

function aliveNow() {
  const agentId = agentIdOf(activeBrain)
  const book = books.get(agentId)
  return book ? sweep(book, jobOf(agentId), Date.now()) : []
}

function jobOf(agentId: string): number {
  const status = deps.live(agentId)
  return (status?.busy && status.startedAt) || 0
}
