/** What a script can do in its turn: think, use tools, wait, and speak. Once the turn is stopped, none of it shows. */

import { mediaKindOf } from '@/util/upload-rules'
import { agentToolEvent, narrationDelta, taskLog } from '@/wire/builders'
import { FRAME } from '@/wire/frames'
import type { AgentRow, DiffHunk, ToolInput } from '@/wire/types'
import { setActivity } from '../computers'
import { type FileDraft, storeFile } from '../files'
import { announceEntries } from '../history'
import { announce, showLive } from '../socket/line'
import { type Account, ASSISTANT, addEntry, agentOfThread, type Entry, type EntryDraft } from '../store'
import type { RunningTurn } from '../turns'
import { type Speech, sentencesOf, speakTo } from '../voice-out'
import { keepEdit } from '../work/edits'

export interface Turn {
  account: Account
  /** Absent in the cloud assistant's thread. */
  agent?: AgentRow
  /** The line that is being answered, as last edited. */
  text: string
  /** The files that came with it. */
  files: Entry[]
  /** What the person said, when they spoke: 16-bit PCM at 16 kHz. */
  recording?: Buffer
  /** Aborted when the turn is over, finished or not. */
  signal: AbortSignal
  /** Does not return when the turn is stopped meanwhile, and so ends the script. */
  pause(ms: number): Promise<void>
  /** One line of the cloud assistant's thinking. */
  think(text: string): void
  /** What the header says is going on. */
  doing(text: string, act?: 'reading'): void
  /** One step of an agent. */
  use(tool: Tool): void
  /** An agent writes `text` word by word, within `ms`. Nothing is stored: `say` it afterwards. */
  narrate(text: string, ms: number): Promise<void>
  /** One bubble, stored with exactly these words and with the steps taken since the last. Voice answers voice. */
  say(text: string, more?: EntryDraft): void
  /** One spoken reply, after those before it. Where the thread's speech is off, it is written instead. */
  speak(speech: Speech, more?: EntryDraft): Promise<void>
  /** One bubble with a picture, a video or any other file. */
  sendFile(file: FileDraft): void
  /** An entry that is no reply: it comes with the history alone. */
  note(entry: EntryDraft): void
  /** The lines that were handed in while the turn ran, once all of them are read and all is said. */
  linesMeanwhile(): Promise<string[]>
}

export interface Tool {
  name: string
  /** How the step reads to a person. */
  label: string
  input: ToolInput
  /** What an edit changed. */
  hunks?: DiffHunk[]
}

const LOOK_AGAIN_MS = 100

export function createTurn(running: RunningTurn, text: string): Turn {
  const { account, thread: brain, id, inputs, ended } = running
  const { clock } = account
  const agent = agentOfThread(account, brain)
  const replyTo = inputs[0]?.entry.cmid
  const recording = inputs[0]?.recording
  let seq = 0
  let spoken = Promise.resolve()
  let speeches = 0

  /** An agent sleeps with its computer. */
  async function pause(ms: number): Promise<void> {
    await clock.pause(ms, ended.signal)
    while (agent?.online === false) await clock.pause(LOOK_AGAIN_MS, ended.signal)
  }

  function think(text: string): void {
    announce(account, taskLog({ agentId: ASSISTANT, seq: ++seq, kind: 'thinking', text, at: clock.now(), turn: id }))
  }

  function doing(text: string, act?: 'reading'): void {
    announce(account, { type: FRAME.DOING, text, brain, replyTo, act })
  }

  function use(tool: Tool): void {
    if (!agent) return
    const { name, label, input } = tool
    const at = clock.now()
    const toolUseId = `use-${id}-${++seq}`
    const edit = input.add === undefined ? {} : { add: input.add, del: input.del, u: toolUseId }
    const { agentId } = agent
    if (edit.u) keepEdit(account, edit.u, tool)
    running.steps.push({ t: name, a: input.path ?? input.cmd, at, ...edit })
    running.latestStep = agentToolEvent({ agentId, seq, label, at, toolName: name, toolInput: input, toolUseId })
    running.latestWords = undefined
    setActivity(account, agent, label)
    showLive(account, brain, running.latestStep)
  }

  async function narrate(text: string, ms: number): Promise<void> {
    const line = (words: string) => ({ agentId: agent?.agentId ?? '', seq: ++seq, text: words, at: clock.now() })
    const words = text.split(/(?= )/)
    for (const word of words) {
      await pause(Math.floor(ms / words.length))
      const delta = narrationDelta(line(word))
      running.writing = { ...delta, text: `${running.writing?.text ?? ''}${word}`, at: running.writing?.at ?? delta.at }
      showLive(account, brain, delta)
    }
    running.writing = undefined
    showLive(account, brain, narrationDelta({ ...line(''), done: true }))
    running.latestWords = taskLog({ ...line(text), kind: 'narration' })
    showLive(account, brain, running.latestWords)
  }

  function say(text: string, more: EntryDraft = {}): void {
    if (recording && !more.interim) void speak({ sentences: sentencesOf(text) }, more)
    else write(text, more)
  }

  async function speak(speech: Speech, more: EntryDraft = {}): Promise<void> {
    if (ended.signal.aborted) return
    const [input] = inputs
    if (!input || account.mutedThreads.has(brain)) return write(speech.sentences.map(({ text }) => text).join(''), more)
    // The first end closes a turn's voice, so a reply that is taken up again is a segment of its own.
    const turn = speeches++ === 0 ? id : `${id}.${speeches - 1}`
    const draft = { ...stepsTaken(), ...more }
    spoken = spoken.then(() => speakTo(input.from, running, { turn, replyTo }, speech, draft))
    await spoken
  }

  function stepsTaken(): EntryDraft {
    const steps = running.steps.splice(0)
    return steps.length > 0 ? { work: { steps } } : {}
  }

  function write(text: string, more: EntryDraft): void {
    if (inputs.length > 0) announce(account, { type: FRAME.CCTEXT, text, brain, turn: id, replyTo })
    running.replies.push(addEntry(account, brain, { text, ...stepsTaken(), ...more }))
    // Nobody asked, so no reply frame carries it.
    if (inputs.length === 0 && more.interim) announceEntries(account, brain, running.replies.slice(-1))
  }

  function sendFile(file: FileDraft): void {
    const { url, name, mime } = storeFile(account, 'relay-files', file)
    announce(account, { type: FRAME.FILE, url, name, mime, brain, replyTo })
    running.replies.push(addEntry(account, brain, { kind: mediaKindOf(mime), url, name, mime }))
  }

  async function linesMeanwhile(): Promise<string[]> {
    await spoken
    while (running.unread.length > 0) await pause(LOOK_AGAIN_MS)
    return inputs.slice(1).map(({ entry }) => entry.text ?? '')
  }

  function whileRunning<Args extends unknown[]>(act: (...args: Args) => void): (...args: Args) => void {
    return (...args) => {
      if (!ended.signal.aborted) act(...args)
    }
  }

  return {
    account,
    agent,
    text,
    files: inputs[0]?.files ?? [],
    recording,
    signal: ended.signal,
    speak,
    pause,
    narrate,
    linesMeanwhile,
    think: whileRunning(think),
    doing: whileRunning(doing),
    use: whileRunning(use),
    say: whileRunning(say),
    note: whileRunning((entry: EntryDraft) => running.replies.push(addEntry(account, brain, entry))),
    sendFile: whileRunning(sendFile),
  }
}
