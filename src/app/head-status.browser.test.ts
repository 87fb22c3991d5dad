/*
 * Drives the header and the real thinking line together on a fake clock and compares the sentence
 * that results. The tests change the books, the connection or the thinking, and `said` reads back
 * the text with its warning mark. Module state outlives a test, so `beforeEach` returns to a
 * connected line with nothing going on. Of the thinking, only the fold is replaced, by an object
 * that holds its latest text.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { initAnnouncer } from '@/ui/announce'
import { h } from '@/ui/dom'
import { endThinking, initThinkLine, isThinking, onThinking, resetThinkLine, startThinking } from '@/ui/thinkline'
import type { ReplyBooks } from '@/util/reply-books'
import { beginSpeak, initHeadStatus, renderHead, setConn, setStatus, showThreadStatus } from './head-status'

/**
 * `vi.mock` moves above the imports, and `vi.hoisted` makes the object it writes to exist by then.
 */
const fold = vi.hoisted(() => ({ text: '' }))
vi.mock('@/ui/think-fold', () => ({
  liveThinkFold: (text: string) => Object.assign(fold, { text }),
  dropLiveThink: () => Object.assign(fold, { text: '' }),
}))

const statusEl = h('div')
const line = h('div')
let books: ReplyBooks

const said = () => `${statusEl.classList.contains('warn') ? '! ' : ''}${statusEl.textContent}`

beforeEach(() => {
  vi.useFakeTimers()
  books = { replyingByBrain: {}, replyMeta: {}, queuedByBrain: {}, replyToByTurn: {} }
  initHeadStatus({
    condotEl: h('i'),
    statusEl,
    brainnameEl: h('b'),
    books,
    agentStatusOf: () => undefined,
    callStatusText: () => '',
    userTalks: () => false,
    voiceGoesOn: () => true,
    replySounds: () => false,
    onActivity() {},
    onConnChange() {},
  })
  initThinkLine({ el: line, onChange: renderHead })
  // Needs both inits before it, since `setConn` and `setStatus` draw the header at once. The empty
  // status takes back told words, which no fact would clear.
  resetThinkLine()
  setConn('connected')
  setStatus('')
})
afterEach(() => {
  // What the announcer waits for would never come.
  vi.runOnlyPendingTimers()
  vi.useRealTimers()
})

test.each([7, '7.1', undefined])('a thought of turn %s that comes after its end lights nothing', (turn) => {
  startThinking()
  endThinking(7)
  onThinking('late', turn)
  expect(said()).toBe('')
})

test('an outage is counted from its first drop, and said more plainly the longer it lasts', () => {
  setConn('connecting')
  vi.advanceTimersByTime(29_000)
  expect(said()).toBe('Connecting…')
  // A retry does not move the start: 29 s and 1 s more make the 30 s from which the length is
  // named.
  setConn('connecting')
  vi.advanceTimersByTime(1000)
  expect(said()).toBe('! Offline for 0:30, reconnecting…')
  setConn('offline')
  // 'offline' stops the ticker but keeps the start of the outage, so 30 s and 150 s reach the 180
  // s mark of the long wording.
  vi.advanceTimersByTime(150_000)
  expect([said(), vi.getTimerCount()]).toEqual(['Disconnected', 0])
  setConn('connecting')
  expect(said()).toMatch(/^! Offline for a while/)
  setStatus('Listening…')
  expect(said()).toBe('Listening…')
})

test('a screen reader is told of an outage on any screen, without its seconds, and of activity only in the chat', () => {
  const region = h('div')
  const told: string[] = []
  initAnnouncer(region)
  vi.spyOn(region, 'append').mockImplementation((...parts) => {
    for (const part of parts) told.push(part instanceof Node ? (part.textContent ?? '') : part)
  })
  const screens: [string, string[]][] = [
    ['list', []],
    ['chat', ['Listening…']],
  ]
  for (const [screen, activity] of screens) {
    document.body.dataset.screen = screen
    // The visible text counts on to 1:00, while the announced one stays at 0:30 and so is told
    // once. Outside the chat only the line's state is told, hence no 'Listening…' on the list.
    setConn('connecting')
    vi.advanceTimersByTime(60_000)
    setConn('connected')
    setStatus('Thinking…')
    setStatus('Listening…')
    vi.advanceTimersByTime(1000)
    setStatus('')
    expect(told.splice(0)).toEqual(['Connecting…', 'Offline for 0:30, reconnecting…', ...activity])
  }
  delete document.body.dataset.screen
})

test('waiting lines are counted only while something is going on', () => {
  books.queuedByBrain.assistant = 2
  renderHead()
  expect(said()).toBe('')
  // An empty record is enough: the header asks only whether the key is there, and falls back to
  // the busy text.
  books.replyingByBrain.assistant = {}
  renderHead()
  expect(said()).toBe('Busy right now — will reply when done · 2 of yours waiting in line')
})

test('only an open turn begins to speak, and the end of thinking leaves those words alone', () => {
  startThinking()
  beginSpeak('assistant')
  expect(said()).toBe('Thinking…')
  books.replyMeta.assistant = { startedAt: 0, activity: '', lastAt: 0, reading: false, spoke: false }
  beginSpeak('assistant')
  // The facts before and after are equally empty, so `renderHead` only redraws and the told words
  // stand.
  endThinking(1)
  expect(said()).toBe("It's speaking…")
})

test('late thoughts of an ended turn are dropped, until a new connection counts turns anew', () => {
  endThinking(7)
  onThinking('late', '7')
  onThinking('nameless')
  // Already connected, so this is no reconnection and turn 7 stays ended; only the drop and return
  // below free its number.
  setConn('connected')
  onThinking('still late', 7)
  expect([isThinking(), fold.text]).toEqual([false, ''])
  setConn('connecting')
  setConn('connected')
  onThinking('fresh', 7)
  vi.advanceTimersByTime(1000)
  expect([said(), line.textContent]).toEqual(['Thinking…', 'fresh'])
})

test("another device's thinking is believed for 45 s, our own until it ends", () => {
  onThinking('hm', 1)
  vi.advanceTimersByTime(44_999)
  expect(isThinking()).toBe(true)
  vi.advanceTimersByTime(1)
  expect([isThinking(), said()]).toEqual([false, ''])
  startThinking()
  vi.advanceTimersByTime(600_000)
  expect(isThinking()).toBe(true)
  setConn('offline')
  expect(isThinking()).toBe(false)
})

test('whoever left the thread and came back still believes in their own turn, however long it thinks', () => {
  books.replyingByBrain.assistant = { 1: { startedAt: 0 } }
  books.replyMeta.assistant = { startedAt: 0, activity: 'Looking', lastAt: 0, reading: false, spoke: false }
  startThinking()
  endThinking()
  // The reply has not spoken, so this starts our own thinking again, and the thought that follows
  // does not bring in the 45 s limit.
  showThreadStatus()
  onThinking('hm', 1)
  vi.advanceTimersByTime(600_000)
  expect([isThinking(), said()]).toEqual([true, 'Looking'])
})

test('thoughts are joined as they were written, within bounds, and go with the person', () => {
  for (const piece of ['the', 'end.', ' \n', 'Next', '想', '想']) onThinking(piece, 1)
  expect(fold.text).toBe('the end.Next想想')
  // The header line and the fold are bounded separately, at 241 and 4000 characters.
  onThinking('x'.repeat(5000), 1)
  expect([line.textContent.length, fold.text.length]).toEqual([241, 4000])
  resetThinkLine()
  expect([line.textContent, fold.text, said()]).toEqual(['', '', ''])
})
