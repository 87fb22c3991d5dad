/** Turns: a thread works on one thing at a time. What is said in a turn is a script's business, not this module's. */

import { textAsServerKeeps } from '@/util/kept-text'
import { asNumber, asRecord, asText } from '@/util/read'
import { queueOpResult } from '@/wire/builders'
import { inputAck } from '@/wire/fields-input'
import { FRAME } from '@/wire/frames'
import type { Down, DownFrame, QuoteRef, ThreadId, WorkStep } from '@/wire/types'
import { beginWork, endWork } from './computers'
import { announceEntries } from './history'
import { reportOwnKeyUsage } from './own-key'
import type { Fields } from './service'
import { type Instance, type Line, showLive, tell } from './socket/line'
import { type Account, ASSISTANT, addEntry, agentOfThread, type Entry, threadNamed } from './store'
import { createTurn, type Turn } from './turns/turn'

export type Script = (turn: Turn) => void | Promise<void>

/** Where a thread's work lies: the turn in hand, and the lines that wait for theirs. */
export interface Desk {
  turn?: RunningTurn
  queue: Input[]
  /** In their order. One that is speech cannot be taken before it was understood, and what is behind it waits. */
  arrivals: { take?: () => void }[]
}

export interface RunningTurn {
  account: Account
  thread: ThreadId
  id: number
  /** The lines that it answers, the one that began it first. None in work that an agent does by itself. */
  inputs: Input[]
  /** Handed in while it ran, and not read yet. */
  unread: Input[]
  replies: Entry[]
  /** Steps that no reply carries yet. */
  steps: WorkStep[]
  latestStep?: DownFrame
  /** What it has said since. */
  latestWords?: DownFrame
  /** What an agent has written of the passage in hand. */
  writing?: Down<'narration_delta'>
  /** Nobody listens any more: the rest of its speech is stored, but not streamed. */
  unheard?: boolean
  ended: AbortController
}

export interface Input {
  entry: Entry
  /** The files that came with it, one entry each. */
  files?: Entry[]
  /** What the person said, when they spoke: 16-bit PCM at 16 kHz. */
  recording?: Buffer
  from: Instance
}

const BETWEEN_TURNS_MS = 300
const READ_AFTER_MS = 1500

/** An input has arrived. Gives the operation that takes it, as soon as all before it have been. */
export function arrive(account: Account, thread: ThreadId) {
  const { arrivals } = deskOf(account, thread)
  const arrival: Desk['arrivals'][number] = {}
  arrivals.push(arrival)
  return (take: () => void): void => {
    arrival.take = take
    while (arrivals[0]?.take) arrivals.shift()?.take?.()
  }
}

/** Stores a typed line exactly once, and answers it as soon as its thread can. */
export function takeLine(line: Line, frame: Fields): void {
  const thread = threadNamed(frame.brain ?? line.account.activeThread)
  arrive(line.account, thread)(() => takeLineIn(thread, line, frame))
}

function takeLineIn(thread: ThreadId, line: Line, frame: Fields): void {
  const { account } = line
  const text = textAsServerKeeps(asText(frame.text))
  const cmid = asText(frame.clientMessageId) || undefined
  if (!text || !acknowledge(line, thread, cmid)) return
  const entry = addEntry(account, thread, { r: 'me', text, cmid, quote: quoteOf(frame.quote) })
  takeInput(account, { entry, from: line.instance })
}

/** False when this input was taken before. */
export function acknowledge({ account, send }: Line, thread: ThreadId, cmid: string | undefined): boolean {
  if (!cmid) return true
  const repeated = account.takenIds.has(cmid)
  account.takenIds.add(cmid)
  send(inputAck(cmid, thread, repeated))
  return !repeated
}

/** Answers a stored input now, hands it to the running turn, or lets it wait. */
export function takeInput(account: Account, input: Input): void {
  const thread = input.entry.brain
  const desk = deskOf(account, thread)
  announceEntries(account, thread, entriesOfInput(input), input.from)

  // An agent's own chores give way to a person.
  if (desk.turn?.inputs.length === 0) endTurn(desk.turn, 'stopped')
  if (!desk.turn && desk.queue.length === 0) answer(account, input)
  else if (desk.turn && agentOfThread(account, thread)?.agentKind === 'claude-code') handIn(desk.turn, input)
  else enqueue(account, input)
}

/** Work that nobody asked for in the chat; left undone when the thread has something better to do. */
export function startChore(account: Account, thread: ThreadId, task: string, script: Script): void {
  const { turn, queue } = deskOf(account, thread)
  if (!turn && queue.length === 0) void runTurn(account, thread, [], task, script)
}

/** Ends the running turn where it is, and lets go of every line that was still waiting. */
export function stopThread(account: Account, thread: ThreadId): void {
  const { turn, queue } = deskOf(account, thread)
  const dropped = [...(turn?.unread.splice(0) ?? []), ...queue.splice(0)]
  for (const { entry, from } of dropped) {
    if (entry.cmid)
      tell(from, { type: FRAME.TURN_INPUT_STOPPED, brain: thread, cmid: entry.cmid, at: account.clock.now() })
  }
  const entries = dropped.flatMap(entriesOfInput)
  if (turn) endTurn(turn, 'stopped', entries)
  else announceEntries(account, thread, entries)
}

/** The line was deleted: if it still waited for its turn, it gets none. */
export function letGoOf(account: Account, { brain, cmid }: Entry): void {
  const { queue } = deskOf(account, brain)
  const at = queue.findIndex(({ entry }) => cmid && entry.cmid === cmid)
  for (const { from } of at < 0 ? [] : queue.splice(at, 1))
    tell(from, queueOpResult({ op: 'recall', brain, cmid, ok: true }))
}

/** As when the process dies: all work is gone, and nobody is told. */
export function abandonTurns(account: Account): void {
  for (const { turn, queue } of account.desks.values()) {
    turn?.ended.abort()
    queue.length = 0
  }
  account.desks.clear()
  account.lastTurn = 0
}

export function deskOf({ desks }: Account, thread: ThreadId): Desk {
  const desk = desks.get(thread) ?? { queue: [], arrivals: [] }
  desks.set(thread, desk)
  return desk
}

function answer(account: Account, input: Input): void {
  const { brain, text = '', edited } = input.entry
  void runTurn(account, brain, [input], edited?.text ?? text, account.scriptFor(account, brain, text))
}

async function runTurn(account: Account, thread: ThreadId, inputs: Input[], task: string, script: Script) {
  const id = ++account.lastTurn
  const ended = new AbortController()
  const running: RunningTurn = { account, thread, id, inputs, unread: [], replies: [], steps: [], ended }
  deskOf(account, thread).turn = running
  tellAsker(running, FRAME.REPLY_START)
  beginWork(running, task)

  const turn = createTurn(running, task)
  if (turn.files.length > 0) turn.doing('Looking at what you sent…', 'reading')
  await script(turn)
  await turn.linesMeanwhile()
  if (!ended.signal.aborted) endTurn(running, 'done')
}

function endTurn(turn: RunningTurn, how: 'done' | 'stopped', unanswered: Entry[] = []): void {
  const { account, thread, inputs, replies, steps, writing } = turn
  const desk = deskOf(account, thread)
  turn.ended.abort()
  desk.turn = undefined
  if (writing) {
    // What was read does not vanish: it lands as far as it got.
    showLive(account, thread, { ...writing, text: '', done: true })
    replies.push(addEntry(account, thread, { text: writing.text, work: { steps: steps.splice(0) } }))
  }
  if (steps.length > 0) replies.push(addEntry(account, thread, { text: '', work: { steps } }))

  tellAsker(turn, FRAME.REPLY_END)
  announceEntries(account, thread, [...inputs.flatMap(entriesOfInput), ...replies, ...unanswered])
  endWork(turn, how)
  if (thread === ASSISTANT) reportOwnKeyUsage(account)

  account.clock.after(BETWEEN_TURNS_MS, () => {
    const next = desk.turn ? undefined : desk.queue.shift()
    if (next) answer(account, next)
  })
}

function entriesOfInput({ entry, files = [] }: Input): Entry[] {
  return [...files, entry]
}

function tellAsker({ inputs: [first], id, thread }: RunningTurn, type: 'reply_start' | 'reply_end'): void {
  if (first) tell(first.from, { type, turn: id, brain: thread, replyTo: first.entry.cmid })
}

function enqueue(account: Account, input: Input): void {
  const { brain, cmid } = input.entry
  const position = deskOf(account, brain).queue.push(input)
  tell(input.from, { type: FRAME.TURN_QUEUED, brain, position, at: account.clock.now(), cmid, why: 'kind' })
}

/** Some agents take a line in the middle of their work, and answer it with the rest. */
function handIn(turn: RunningTurn, input: Input): void {
  const { clock } = turn.account
  const { brain, cmid } = input.entry
  turn.unread.push(input)
  tell(input.from, { type: FRAME.TURN_MERGED_INTO_RUNNING, brain, n: 1, at: clock.now(), cmid, stage: 'handed' })

  const read = () => {
    turn.inputs.push(...turn.unread.splice(0, 1))
    if (cmid) tell(input.from, { type: FRAME.TURN_INPUT_READ, brain, cmid, at: clock.now() })
  }
  clock.after(READ_AFTER_MS, read, turn.ended.signal)
}

export function quoteOf(value: unknown): QuoteRef | undefined {
  const quote = asRecord(value)
  const seq = asNumber(quote.seq)
  const ts = asNumber(quote.ts)
  if (seq === undefined || ts === undefined) return
  return { seq, ts, r: quote.r === 'me' ? 'me' : 'cc', text: asText(quote.text), who: asText(quote.who) || undefined }
}
