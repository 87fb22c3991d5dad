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
import { keepEdit } from '../work/edits'

export interface Turn {
  account: Account
  /** Absent in the cloud assistant's thread. */
  agent?: AgentRow
  /** The line that is being answered, as last edited. */
  text: string
  /** The files that came with it. */
  files: Entry[]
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
  /** One bubble, stored with exactly these words and with the steps taken since the last. */
  say(text: string, more?: EntryDraft): void
  /** One bubble with a picture, a video or any other file. */
  sendFile(file: FileDraft): void
  /** The lines that were handed in while the turn ran, once all of them are read. */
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
  let seq = 0

  const pause = (ms: number) => clock.pause(ms, ended.signal)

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
    setActivity(account, agent, label)
    showLive(account, brain, running.latestStep)
  }

  async function narrate(text: string, ms: number): Promise<void> {
    const line = (words: string) => ({ agentId: agent?.agentId ?? '', seq: ++seq, text: words, at: clock.now() })
    const words = text.split(/(?= )/)
    for (const word of words) {
      await pause(Math.floor(ms / words.length))
      showLive(account, brain, narrationDelta(line(word)))
    }
    showLive(account, brain, narrationDelta({ ...line(''), done: true }))
    showLive(account, brain, taskLog({ ...line(text), kind: 'narration' }))
  }

  function say(text: string, more: EntryDraft = {}): void {
    const steps = running.steps.splice(0)
    if (inputs.length > 0) announce(account, { type: FRAME.CCTEXT, text, brain, turn: id, replyTo })
    running.replies.push(addEntry(account, brain, { text, ...(steps.length > 0 && { work: { steps } }), ...more }))
    // Nobody asked, so no reply frame carries it.
    if (inputs.length === 0 && more.interim) announceEntries(account, brain, running.replies.slice(-1))
  }

  function sendFile(file: FileDraft): void {
    const { url, name, mime } = storeFile(account, 'relay-files', file)
    announce(account, { type: FRAME.FILE, url, name, mime, brain, replyTo })
    running.replies.push(addEntry(account, brain, { kind: mediaKindOf(mime), url, name, mime }))
  }

  async function linesMeanwhile(): Promise<string[]> {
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
    signal: ended.signal,
    pause,
    narrate,
    linesMeanwhile,
    think: whileRunning(think),
    doing: whileRunning(doing),
    use: whileRunning(use),
    say: whileRunning(say),
    sendFile: whileRunning(sendFile),
  }
}
