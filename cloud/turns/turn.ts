/** What a script can do in its turn: think, use tools, wait, and speak. Once the turn is stopped, none of it shows. */

import { mediaKindOf } from '@/util/upload-rules'
import { agentToolEvent, taskLog } from '@/wire/builders'
import { FRAME } from '@/wire/frames'
import type { AgentRow, ToolInput } from '@/wire/types'
import { setActivity } from '../computers'
import { type FileDraft, storeFile } from '../files'
import { announce, showLive } from '../socket/line'
import { type Account, ASSISTANT, addEntry, agentOfThread, type Entry, type EntryDraft } from '../store'
import type { RunningTurn } from '../turns'

export interface Turn {
  account: Account
  /** Absent in the cloud assistant's thread. */
  agent?: AgentRow
  /** The line that is being answered, as last edited. */
  text: string
  /** The files that came with it. */
  files: Entry[]
  /** Does not return when the turn is stopped meanwhile, and so ends the script. */
  pause(ms: number): Promise<void>
  /** One line of the cloud assistant's thinking. */
  think(text: string): void
  /** What the header says is going on. */
  doing(text: string, act?: 'reading'): void
  /** One step of an agent. */
  use(tool: Tool): void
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

  function use({ name, label, input }: Tool): void {
    if (!agent) return
    const at = clock.now()
    const toolUseId = `use-${id}-${++seq}`
    const edit = input.add === undefined ? {} : { add: input.add, del: input.del, u: toolUseId }
    const { agentId } = agent
    running.steps.push({ t: name, a: input.path ?? input.cmd, at, ...edit })
    running.latestStep = agentToolEvent({ agentId, seq, label, at, toolName: name, toolInput: input, toolUseId })
    setActivity(account, agent, label)
    showLive(account, brain, running.latestStep)
  }

  function say(text: string, more: EntryDraft = {}): void {
    const steps = running.steps.splice(0)
    if (inputs.length > 0) announce(account, { type: FRAME.CCTEXT, text, brain, turn: id, replyTo })
    running.replies.push(addEntry(account, brain, { text, ...(steps.length > 0 && { work: { steps } }), ...more }))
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
    pause,
    linesMeanwhile,
    think: whileRunning(think),
    doing: whileRunning(doing),
    use: whileRunning(use),
    say: whileRunning(say),
    sendFile: whileRunning(sendFile),
  }
}
