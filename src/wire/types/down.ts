/** The record of every frame that reaches the app, by name. What follows an `&` travels beyond the frame's list. */

import type * as F from '../fields'
import type * as Ask from '../fields-ask'
import type * as Dispatch from '../fields-dispatch'
import type { INPUT_ACK_FIELDS } from '../fields-input'
import type { RESUME_FIELDS } from '../fields-resume'
import type * as StopAll from '../fields-stop-all'
import type { TASK_INPUT_REJECT_REASONS } from '../fields-uplink'
import type { RemovedEntry, ThreadId, TurnId, WireEntry } from './conversation'
import type {
  AssistantEffort,
  DashboardRecord,
  DiscoveredAgent,
  McpEndpoint,
  MemberBackend,
  MemberConfig,
  ModelItem,
  ModelReason,
  SlashItem,
  ThreadUsage,
} from './dashboard'
import type { Bare, Listed, OneOf, Opaque } from './listed'
import type { AgentAction, StepStatus } from './tasks'
import type {
  BackgroundOutcome,
  DiffItem,
  FeedItem,
  HelperTask,
  LiveDispatch,
  RelayedRecords,
  StopAllTask,
  ToolInput,
} from './work'

export interface DownRecords
  extends LineFrames,
    InputFrames,
    ReplyFrames,
    StateFrames,
    SettingFrames,
    WorkFrames,
    QuestionFrames,
    FleetFrames,
    OverviewFrames,
    RelayedRecords,
    Record<UnreadName, Bare> {}

/** The frames whose fields the app reads. Each has its shape in `util/read-frame`. */
export type ReadRecords = {
  [Name in keyof DownRecords as Name extends IgnoredName
    ? never
    : keyof DownRecords[Name] extends never
      ? never
      : Name]: DownRecords[Name]
}

/** Nobody reads their fields, so they can have no handler. */
export type IgnoredName = keyof OverviewFrames | 'file_graph'

/** What the way down may add to a frame: the resume stamps, and the marks of a native call's projection. */
export interface Delivery {
  rs?: number
  replay?: 1
  /** Show this replayed speech, but do not play it: the user has spoken since. */
  quiet?: 1
  /** The native runtime plays this speech itself. */
  nativePlayback?: boolean
  _nativeGeneration?: number
  _nativeSeq?: number
}

interface LineFrames {
  ready: { uid: string }
  resume: Listed<typeof RESUME_FIELDS>
  pong: Listed<typeof F.PONG_FIELDS>
  error: Listed<typeof F.ERROR_FIELDS>
  native_projection_gap: { droppedThrough: number }
}

/** What became of an input. */
interface InputFrames {
  input_ack: Listed<typeof INPUT_ACK_FIELDS, Bare, 'dup'>
  stt: Listed<typeof F.STT_FIELDS> & { durSec?: number }
  /** `reason` "merged": folded into its group's first segment; "hangup": voided by the end of the call. */
  noinput: { brain?: ThreadId; reason?: string; clientMessageId?: string }
  voice_held: { brain: ThreadId; clientMessageId: string }
  turn_queued: Listed<
    typeof F.TURN_QUEUED_FIELDS,
    { why?: OneOf<typeof F.TURN_QUEUED_WHY>; reason?: OneOf<typeof TASK_INPUT_REJECT_REASONS> }
  >
  turn_merged_into_running: Listed<
    typeof F.TURN_MERGED_INTO_RUNNING_FIELDS,
    { stage?: OneOf<typeof F.TURN_MERGED_STAGE> }
  >
  turn_input_read: Listed<typeof F.TURN_INPUT_READ_FIELDS>
  turn_input_stopped: Listed<typeof F.TURN_INPUT_STOPPED_FIELDS>
  turn_input_uncertain: Listed<typeof F.TURN_INPUT_UNCERTAIN_FIELDS>
  queue_op_result: Listed<
    typeof F.QUEUE_OP_RESULT_FIELDS,
    {
      op: OneOf<typeof F.QUEUE_OPS>
      reason?: OneOf<typeof F.QUEUE_OP_REJECT_REASONS>
      note?: OneOf<typeof F.QUEUE_OP_NOTES>
    }
  >
}

interface ReplyFrames {
  reply_start: Listed<typeof F.REPLY_START_FIELDS>
  /** `agent`: the agent to which the assistant handed the work. */
  doing: Listed<typeof F.DOING_FIELDS> & { act?: 'reading'; agent?: string }
  cctext: Listed<typeof F.CCTEXT_FIELDS>
  file: Listed<typeof F.FILE_FIELDS>
  /** The older form: a whole spoken reply in one file. */
  voice: { url: string; text?: string; brain?: ThreadId }
  voice_chunk: Listed<typeof F.VOICE_CHUNK_FIELDS>
  voice_pcm_begin: Listed<typeof F.VOICE_PCM_BEGIN_FIELDS>
  /** `b64`: 16-bit little-endian samples. */
  voice_pcm: { turn: TurnId; seq: number; b64: string; brain: ThreadId }
  voice_pcm_end: { turn: TurnId; seq?: number; url: string; text: string; durSec?: number; brain: ThreadId }
  voice_end: Listed<typeof F.VOICE_END_FIELDS>
  reply_end: Listed<typeof F.REPLY_END_FIELDS>
}

interface StateFrames {
  dashboard: DashboardRecord
  history: Listed<
    typeof F.HISTORY_FIELDS,
    { entries: WireEntry[]; resetEpochs?: Record<ThreadId, number> },
    'reconcile' | 'resetEpoch'
  >
  history_removed: Listed<typeof F.HISTORY_REMOVED_FIELDS, { removed: RemovedEntry[] }>
  session_reset: Listed<typeof F.SESSION_RESET_FIELDS>
  clear_brain: { brain: ThreadId; resetEpoch?: number }
  brain_switched: Listed<typeof F.BRAIN_SWITCHED_FIELDS>
  reconcile_complete: Listed<typeof F.RECONCILE_COMPLETE_FIELDS>
  usage: ThreadUsage
  feed_init: Listed<typeof F.FEED_INIT_FIELDS, { items: FeedItem[] }>
  notify: FeedItem
  catchup: Bare
}

interface SettingFrames {
  /** Always the thread's whole record. `speak` is there, as false, only while speech is off. */
  brain_settings: Depth & { brain: ThreadId; voice?: string; model?: string; speak?: boolean; backend?: MemberBackend }
  mode: Depth & { brain?: ThreadId }
  models: Listed<typeof F.MODELS_FIELDS, { items: ModelItem[]; status?: OneOf<typeof F.MODELS_STATUS> }>
  set_model_result: Listed<typeof F.SET_MODEL_RESULT_FIELDS, { reason?: ModelReason }>
  slash_commands: Listed<typeof F.SLASH_COMMANDS_FIELDS, { items: SlashItem[] }> & { brain?: ThreadId }
  commands: { items: { name: string; kind: string; description: string }[] }
  mcp_endpoints: { ok: boolean; endpoints: McpEndpoint[]; rejected?: unknown }
  set_computer_agent_result: Listed<
    typeof F.SET_COMPUTER_AGENT_RESULT_FIELDS,
    { action: AgentAction },
    'error' | 'note' | 'instanceId' | 'reqId' | 'permDeferred'
  >
  connector_update_status: Listed<typeof F.CONNECTOR_UPDATE_STATUS_FIELDS, Bare, 'version' | 'reason'>
  agent_rejected: Listed<typeof F.AGENT_REJECTED_FIELDS, { missing: string[] }>
}

/** A thread's thinking depth; from `reqId` on, the receipt of a change to the cloud assistant's. */
interface Depth {
  level?: string
  /** The older form of `level`. */
  ultra?: boolean
  reqId?: string
  effortOk?: boolean
  effortChoice?: string
  effortRevision?: number
  assistantEffort?: AssistantEffort
}

interface WorkFrames {
  agent_status: {
    agentId: string
    busy: boolean
    activity?: string
    task?: string
    startedAt?: number
    statusAt?: number
  }
  agent_tool_event: Listed<typeof F.AGENT_TOOL_EVENT_FIELDS, { toolInput?: ToolInput }>
  task_log: Listed<typeof F.TASK_LOG_FIELDS, { kind: 'error' | 'narration' | 'thinking' | 'output' | 'log' }>
  narration_delta: Listed<typeof F.NARRATION_DELTA_FIELDS>
  agent_done: Listed<typeof F.AGENT_DONE_FIELDS>
  agent_helper: HelperTask
  agent_helpers_sync: Listed<typeof F.AGENT_HELPERS_SYNC_FIELDS, { items: HelperTask[] }, 'at'>
  agent_bg_done: Listed<typeof F.AGENT_BG_DONE_FIELDS, { status: BackgroundOutcome }>
  helper_stop_result: Listed<
    typeof F.HELPER_STOP_RESULT_FIELDS,
    { status: OneOf<typeof F.HELPER_STOP_STATUS>; reason?: OneOf<typeof F.HELPER_STOP_REJECT_REASONS> }
  >
  dispatch_live: Listed<typeof Dispatch.DISPATCH_LIVE_FIELDS, { state: OneOf<typeof Dispatch.DISPATCH_LIVE_STATES> }>
  dispatch_live_sync: Listed<typeof Dispatch.DISPATCH_LIVE_SYNC_FIELDS, { items: LiveDispatch[] }>
  diff_result: Listed<
    typeof F.DIFF_RESULT_FIELDS,
    { status: OneOf<typeof F.DIFF_RESULT_STATUS>; reason?: OneOf<typeof F.DIFF_REJECT_REASONS>; items?: DiffItem[] }
  >
}

interface QuestionFrames {
  ultra_ask_human: Listed<typeof F.ULTRA_ASK_HUMAN_FIELDS, { kind?: 'handoff' }>
  ask_drop: Listed<typeof Ask.ASK_DROP_FIELDS>
  ask_sync: Listed<typeof Ask.ASK_SYNC_FIELDS>
  stop_all_confirm: Listed<typeof StopAll.STOP_ALL_CONFIRM_FIELDS, { tasks: StopAllTask[] }>
  /** Of the two lists only the lengths mean anything. */
  stop_all_result: Listed<
    typeof StopAll.STOP_ALL_RESULT_FIELDS,
    { status: OneOf<typeof StopAll.STOP_ALL_STATUSES>; stopped?: unknown[]; notStopped?: unknown[] }
  >
}

interface FleetFrames {
  brain_added: { brain?: { id?: string; name?: string } }
  brain_updated: Bare
  brain_removed: Bare
  brain_config: { brain: string; config: MemberConfig }
  agents_discovered: { agents?: DiscoveredAgent[] }
}

/** For other front ends; this app has no reader. */
interface OverviewFrames {
  task_queue: Listed<typeof F.TASK_QUEUE_FIELDS, { status: StepStatus | 'plan' }>
  compact_event: Listed<
    typeof F.COMPACT_EVENT_FIELDS,
    { phase: 'start' | 'done' | 'failed'; trigger: 'manual' | 'auto' }
  >
  goal_progress: Listed<
    typeof F.GOAL_PROGRESS_FIELDS,
    { passed: number; pct: null; status: 'running' | 'done' | 'failed' }
  >
  progress_event: Listed<typeof F.PROGRESS_EVENT_FIELDS, { pct: number | null }>
  execution_graph: Listed<
    typeof F.EXECUTION_GRAPH_FIELDS,
    { nodes: Listed<typeof F.EXEC_NODE_FIELDS, { status: StepStatus }>[]; edges: Listed<typeof F.EXEC_EDGE_FIELDS>[] }
  >
  acceptance_verdict: Listed<typeof F.ACCEPTANCE_VERDICT_FIELDS, { passed: boolean; layer: 0 | 1 | 2 }>
  truth_source: Listed<
    typeof F.TRUTH_SOURCE_FIELDS,
    { pct: number | null; driftAccount: Opaque; lanes: unknown[]; mergeDebt?: Opaque }
  >
  wo_snapshot: Listed<
    typeof F.WO_SNAPSHOT_FIELDS,
    Record<'v1Orders' | 'shadowWOs' | 'goals' | 'report' | 'debt', unknown>
  >
}

/** Names whose fields the contract does not fix. */
type UnreadName =
  | 'registered'
  | 'connector_latest'
  | 'orchestrate'
  | 'assistant_switched'
  | 'memory_forgotten'
  | 'memory_changed'
  | 'master_brain'
  | 'pair_code'
  | 'push_config'
