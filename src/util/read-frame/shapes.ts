/** The shape of each frame. The compiler holds it against the frame's type, field by field. */

import type { DiffItem, FeedItem, HelperTask, MemberBackend, ReadRecords, StopAllTask, ToolInput } from '@/wire/types'
import { uKey } from '../brain-id'
import { asNumber, isRecord } from '../read'
import { agent, anything, type Fields, flag, id, number, read, tableOf, text, textOrNumber, thread } from '../shape'
import { DASHBOARD, EFFORT, MCP_ENDPOINT, USAGE } from './dashboard'
import { ENTRY } from './entry'

const TURN = { turn: textOrNumber, brain: thread, replyTo: text }
const RECEIPT = { brain: thread, cmid: text, at: number }
const DEPTH = {
  level: text,
  ultra: flag,
  reqId: id,
  effortOk: flag,
  effortChoice: text,
  effortRevision: number,
  assistantEffort: EFFORT,
}
const DISPATCH = { reqId: id, task: text, who: text, at: number, doing: text }
const MAIL = { messageId: id, from: text, to: text, at: number, threadId: text, agentId: id, computerId: id }
const SLOT = { set: flag, mask: text, baseUrl: text }

export const FEED_ITEM: Fields<FeedItem> = { state: text, title: text, text: text, source: text, ts: number }

const BACKEND: Fields<MemberBackend> = {
  current: text,
  remote: flag,
  slots: { 'claude-sub': SLOT, 'claude-token': SLOT, 'anthropic-api': SLOT },
}

const TOOL_INPUT: Fields<ToolInput> = {
  cmd: text,
  path: text,
  pattern: text,
  glob: text,
  desc: text,
  promptHead: text,
  kind: text,
  model: text,
  bg: flag,
  skill: text,
  bytes: number,
  lines: number,
  changedLines: number,
  add: number,
  del: number,
  err: flag,
}

const HELPER: Fields<HelperTask> = {
  agentId: agent,
  hid: id,
  kind: text,
  name: text,
  state: text,
  at: number,
  startAt: number,
  endAt: number,
  model: text,
  toolUseId: id,
  phases: [{ i: number, t: text, n: number, d: number }],
  lanes: [
    {
      i: number,
      l: text,
      p: number,
      st: text,
      m: text,
      startAt: number,
      endAt: number,
      r: text,
      aid: id,
      who: text,
      k: text,
      t: text,
      tok: number,
      n: text,
      q: number,
    },
  ],
  lanesTotal: number,
  report: text,
}

const DIFF_ITEM: Fields<DiffItem> = {
  id: text,
  st: text,
  why: text,
  path: text,
  hunks: [{ os: number, ol: number, ns: number, nl: number, lines: diffLines }],
  cut: flag,
}

const STOP_ALL_TASK: Fields<StopAllTask> = {
  reqId: id,
  task: text,
  who: text,
  parent: (value) => text(value) ?? flag(value),
}

export const FRAME_SHAPES: { [Name in keyof ReadRecords]: Fields<ReadRecords[Name]> } = {
  ready: { uid: text },
  resume: { ep: text, rs: number, n: number, gap: flag },
  error: { where: text, msg: text, reqId: id, brain: thread, clientMessageId: text },
  native_projection_gap: { droppedThrough: number },

  input_ack: { inputId: text, brain: thread, dup: flag },
  stt: { text: text, voiceUrl: text, brain: thread, clientMessageId: text, durSec: number },
  noinput: { brain: thread, reason: text, clientMessageId: text },
  voice_held: { brain: thread, clientMessageId: text },
  turn_queued: { ...RECEIPT, position: number, why: text, reason: text },
  turn_merged_into_running: { ...RECEIPT, n: number, stage: text },
  turn_input_read: RECEIPT,
  turn_input_stopped: RECEIPT,
  turn_input_uncertain: RECEIPT,
  queue_op_result: { op: text, brain: thread, cmid: text, ok: flag, reason: text, note: text },

  reply_start: TURN,
  doing: { text: text, brain: thread, replyTo: text, act: text, agent: id },
  cctext: { ...TURN, text: text },
  file: { url: text, name: text, mime: text, brain: thread, replyTo: text },
  voice: { url: text, text: text, brain: thread },
  voice_chunk: { ...TURN, seq: number, url: text, text: text, durSec: number },
  voice_pcm_begin: { ...TURN, seq: number, rate: number, text: text, rid: text },
  voice_pcm: { turn: textOrNumber, seq: number, b64: text, brain: thread },
  voice_pcm_end: { turn: textOrNumber, seq: number, url: text, text: text, durSec: number, brain: thread },
  voice_end: { ...TURN, text: text, rid: text },
  reply_end: TURN,

  dashboard: DASHBOARD,
  history: {
    entries: [ENTRY],
    brain: thread,
    reconcile: flag,
    resetEpoch: number,
    floor: text,
    resetEpochs: tableOf(number, uKey),
    scope: text,
    brainScope: text,
  },
  history_removed: { removed: [{ brain: thread, seq: number, ts: number }], brain: thread, resetEpoch: number },
  session_reset: { brain: thread, clientMessageId: text, resetEpoch: number },
  clear_brain: { brain: thread, resetEpoch: number },
  brain_switched: { brain: thread, name: text },
  reconcile_complete: { brain: thread, clientMessageId: text },
  usage: USAGE,
  feed_init: { items: [FEED_ITEM] },
  notify: FEED_ITEM,

  brain_settings: { ...DEPTH, brain: thread, voice: text, model: text, speak: flag, backend: BACKEND },
  mode: { ...DEPTH, brain: thread },
  models: {
    items: [{ id: text, name: text, available: flag, configured: flag, current: flag }],
    source: text,
    loading: flag,
    reqId: id,
    agentId: agent,
    status: text,
    checkedAt: number,
  },
  set_model_result: {
    brain: thread,
    modelId: text,
    ok: flag,
    reason: text,
    actualModel: text,
    message: text,
    replyTo: text,
  },
  slash_commands: {
    agentId: agent,
    brain: thread,
    items: [{ cmd: text, desc: text, argHint: text, aliases: [text] }],
    source: text,
    loading: flag,
  },
  commands: { items: [{ name: text, kind: text, description: text }] },
  mcp_endpoints: { ok: flag, endpoints: [MCP_ENDPOINT], rejected: anything },
  set_computer_agent_result: {
    agentKind: text,
    action: text,
    ok: flag,
    error: text,
    note: text,
    instanceId: id,
    reqId: id,
    permDeferred: flag,
    computerId: id,
    url: text,
    userCode: text,
  },
  connector_update_status: { computerId: id, state: text, version: id, reason: text },
  agent_rejected: { agentId: agent, kind: text, reason: text, missing: [text] },

  agent_status: { agentId: agent, busy: flag, activity: text, task: text, startedAt: number, statusAt: number },
  agent_tool_event: {
    agentId: agent,
    seq: number,
    label: text,
    at: number,
    toolName: text,
    toolInput: TOOL_INPUT,
    toolUseId: id,
    parentToolUseId: id,
    subagentType: text,
    tokensIn: number,
    tokensOut: number,
    model: text,
  },
  task_log: { agentId: agent, seq: number, kind: text, text: text, at: number, turn: textOrNumber },
  narration_delta: { agentId: agent, seq: number, text: text, done: flag, at: number },
  agent_done: {
    agentId: agent,
    ok: flag,
    reason: text,
    cancelled: flag,
    tokensIn: number,
    tokensOut: number,
    cacheRead: number,
    cacheCreate: number,
    costUsd: number,
    turns: number,
    durationMs: number,
    incarnation: id,
    at: number,
    chat: flag,
  },
  agent_helper: HELPER,
  agent_helpers_sync: { items: [HELPER], at: number },
  agent_bg_done: { agentId: agent, status: text, description: text, summary: text, at: number },
  helper_stop_result: { agentId: agent, hid: id, status: text, reason: text },
  dispatch_live: { ...DISPATCH, state: text },
  dispatch_live_sync: { items: [DISPATCH], complete: flag },
  diff_result: {
    agentId: agent,
    reqId: id,
    status: text,
    reason: text,
    items: [(item) => read<DiffItem>(DIFF_ITEM, item) ?? { id: '', st: 'gone' }],
  },
  agent_message: { ...MAIL, subject: text, preview: text, kind: text },
  agent_ack: { ...MAIL, text: text, ackKind: text },

  ultra_ask_human: { reqId: id, question: text, kind: text },
  ask_drop: { reqId: text },
  ask_sync: { reqIds: [text] },
  stop_all_confirm: {
    confirmationId: text,
    // Whole or not at all: nobody must confirm a list from which a task has fallen out.
    tasks: (tasks) =>
      Array.isArray(tasks) && tasks.every(isRecord) ? read<StopAllTask[]>([STOP_ALL_TASK], tasks) : undefined,
    createdAt: number,
    expiresAt: asNumber,
  },
  stop_all_result: { confirmationId: text, status: text, stopped: [anything], notStopped: [anything] },

  brain_added: { brain: { id: text, name: text } },
  brain_config: {
    brain: text,
    config: { name: text, self: text, isLocal: flag, cwd: text, endpoint: text, hasToken: flag },
  },
  agents_discovered: {
    agents: [{ id: text, name: text, emoji: text, version: text, support: text, added: flag, self: text, hint: text }],
  },
}

/** There may be 60,000 of them. One that fell out would give all below it the wrong numbers. */
function diffLines(lines: unknown): string[] | undefined {
  if (!Array.isArray(lines)) return undefined
  return lines.every((line) => typeof line === 'string') ? lines : lines.map((line) => id(line) ?? '')
}
