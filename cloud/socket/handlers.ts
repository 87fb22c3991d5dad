/** What the service does about each frame of the app. A name that is not here is ignored without an answer. */

import { asList, asText } from '@/util/read'
import { table } from '@/util/table'
import { FRAME } from '@/wire/frames'
import type { UpName } from '@/wire/types'
import { takeFiles } from '../attachments'
import { setComputerAgent, updateConnector } from '../connectors'
import { dashboardOf } from '../dashboard'
import { listModels, setMode, setModel } from '../engines'
import { sendRecentHistory, startNewConversation } from '../history'
import { memberHandlers } from '../members'
import { takeOwnKey } from '../own-key'
import { changeQueue } from '../queue'
import type { Fields } from '../service'
import * as settings from '../settings'
import { agentOfThread, threadNamed } from '../store'
import { stopThread, takeLine } from '../turns'
import { endAudio, endCall, endGroup, endSpeech, startAudio } from '../voice-in'
import { silenceVoice } from '../voice-out'
import { stopBackground } from '../work/background'
import { cancelDispatch } from '../work/dispatches'
import { fetchDiff } from '../work/edits'
import { decide } from '../work/questions'
import { decideStopAll } from '../work/stop-all'
import { isWatching, type Line } from './line'

type Handler = (line: Line, frame: Fields) => void

const PULL_PAUSE_MS = 5000

const HANDLERS = table<Handler>({
  [FRAME.PING]: (line) => line.send({ type: FRAME.PONG }),
  [FRAME.DASH_PULL]: pullDashboard,
  [FRAME.CLIENT_PRESENCE]: notePresence,
  [FRAME.REPLY_ACK]: noteDelivered,
  [FRAME.RECONCILE_STATE]: reconcile,

  [FRAME.TEXT]: behindSpeech(takeLine),
  [FRAME.USER_FILE]: behindSpeech(takeFiles),
  [FRAME.BARGE_IN]: bargeIn,
  [FRAME.PLAYBACK_DEAD]: ({ account }, { brain }) => silenceVoice(account, threadNamed(brain)),
  [FRAME.QUEUE_RECALL]: (line, frame) => changeQueue(line, 'recall', frame),
  [FRAME.QUEUE_EDIT]: (line, frame) => changeQueue(line, 'edit', frame),
  [FRAME.QUEUE_NOW]: (line, frame) => changeQueue(line, 'now', frame),
  [FRAME.NEW_SESSION]: startNewConversation,

  [FRAME.AUDIO_START]: startAudio,
  [FRAME.AUDIO_END]: endAudio,
  [FRAME.UTTERANCE_GROUP_END]: endGroup,
  [FRAME.CALL_END]: endCall,

  [FRAME.ULTRA_HUMAN_DECISION]: decide,
  [FRAME.HELPER_STOP]: stopBackground,
  [FRAME.DISPATCH_CANCEL]: cancelDispatch,
  [FRAME.STOP_ALL_DECISION]: decideStopAll,
  [FRAME.DIFF_FETCH]: fetchDiff,

  [FRAME.SET_LANG]: settings.setLang,
  [FRAME.SET_SPEECH_LANG]: settings.setSpeechLang,
  [FRAME.SET_SPEAK]: settings.setSpeak,
  [FRAME.SET_VOICE]: settings.setVoice,
  [FRAME.SET_STATUS_VOICE]: settings.setStatusVoice,
  [FRAME.SET_MODE]: setMode,
  [FRAME.LIST_MODELS]: listModels,
  [FRAME.SET_MODEL]: setModel,
  [FRAME.SET_COMPUTER_AGENT]: setComputerAgent,
  [FRAME.CONNECTOR_UPDATE]: updateConnector,
  [FRAME.SET_AGENT_NAME]: settings.setAgentName,
  [FRAME.SET_BRAIN]: settings.setBrain,
  [FRAME.SET_ASSISTANT_BRAIN]: settings.setAssistantBrain,
  [FRAME.BYO_KEY]: takeOwnKey,
  ...memberHandlers,
} satisfies Partial<Record<UpName, Handler>>)

/** All that an anonymous device may ask for; whatever else it sends is dropped. */
const OPEN_TO_ANYONE: string[] = [FRAME.PING, FRAME.DASH_PULL]

export function handleFrame(line: Line, frame: Fields): void {
  const type = asText(frame.type)
  if (line.account.email || OPEN_TO_ANYONE.includes(type)) HANDLERS[type]?.(line, frame)
}

function behindSpeech(take: Handler): Handler {
  return (line, frame) => {
    endSpeech(line, threadNamed(frame.brain ?? line.account.activeThread))
    take(line, frame)
  }
}

function pullDashboard(line: Line): void {
  if (line.justPulled) return
  line.justPulled = true
  line.account.clock.after(PULL_PAUSE_MS, () => {
    line.justPulled = false
  })
  line.send(dashboardOf(line.account))
}

/** Whoever walks in on an agent at work, or comes back to it, gets its latest step and the words so far. */
function notePresence(line: Line, { visible, view }: Fields): void {
  const before = { ...line }
  line.visible = visible !== false
  line.view = typeof view === 'string' ? view : undefined
  for (const [thread, { turn }] of line.account.desks) {
    if (!turn || !isWatching(line, thread) || isWatching(before, thread)) continue
    for (const frame of [turn.latestStep, turn.latestWords, turn.writing]) if (frame) line.send(frame)
  }
}

function noteDelivered({ account }: Line, frame: Fields): void {
  const ids = new Set(asList(frame.ids))
  for (const entry of account.entries) if (ids.has(entry.rid)) entry.delivered = true
}

function reconcile(line: Line, frame: Fields): void {
  const brain = threadNamed(frame.brain)
  sendRecentHistory(line, brain)
  line.send(dashboardOf(line.account))
  line.send({ type: FRAME.RECONCILE_COMPLETE, brain, clientMessageId: asText(frame.clientMessageId) })
}

function bargeIn({ account }: Line, { brain = account.activeThread, why }: Fields): void {
  const thread = threadNamed(brain)
  // Talking over this kind of agent silences its voice and leaves its work alone.
  if (why === 'speech' && agentOfThread(account, thread)?.agentKind === 'claude-code') silenceVoice(account, thread)
  else stopThread(account, thread)
}
