/** The record of every frame between the cloud and a connector, by direction and name. */

import type * as F from '../fields'
import type * as Ask from '../fields-ask-once'
import type * as Print from '../fields-print'
import type * as U from '../fields-uplink'
import type { CodeHealthReport } from './conversation'
import type {
  AgentCapabilities,
  ContextCategory,
  DetectedEngine,
  EngineQuota,
  ModelItem,
  ModelReason,
  OsPerms,
  RemovedAgent,
  SlashItem,
  SuggestedDir,
} from './dashboard'
import type { Bare, Listed, OneOf } from './listed'
import type {
  AbortOrigin,
  AgentAction,
  AgentRequest,
  ExecutionReceipt,
  InlineFile,
  RuntimeMeta,
  TokenCounts,
} from './tasks'
import type {
  BackgroundOutcome,
  DiffItem,
  HelperKind,
  HelperLane,
  HelperPhase,
  HelperState,
  RelayedRecords,
  ToolInput,
} from './work'

export interface ToConnectorRecords {
  task: Listed<
    typeof F.TASK_FIELDS,
    { inboundFile?: InlineFile; inboundFiles?: InlineFile[]; runtimeMeta?: RuntimeMeta; liveChat?: boolean },
    'resume'
  >
  task_input: Listed<typeof F.TASK_INPUT_FIELDS, { files?: InlineFile[] }>
  task_probe: Listed<typeof F.TASK_PROBE_FIELDS>
  abort: Listed<typeof F.ABORT_FIELDS, { origin: AbortOrigin }>
  helper_stop: Listed<typeof F.HELPER_STOP_CONN_FIELDS>
  start_task_runtime: Listed<typeof F.START_TASK_RUNTIME_FIELDS>
  stop_task_runtime: Listed<typeof F.STOP_TASK_RUNTIME_FIELDS>

  set_computer_agent: AgentRequest
  agent_name: Listed<typeof F.AGENT_NAME_FIELDS>
  agent_rejected: Listed<typeof F.AGENT_REJECTED_FIELDS, { missing: string[] }>
  stop: Listed<typeof F.STOP_FIELDS, Bare, 'agentKind' | 'instanceId'>

  refresh_models: Listed<typeof F.REFRESH_MODELS_FIELDS>
  diff_fetch: Listed<typeof F.DIFF_FETCH_CONN_FIELDS>
  list_file_graph: Listed<typeof F.LIST_FILE_GRAPH_FIELDS>
  list_printers: Listed<typeof Print.LIST_PRINTERS_FIELDS>
  print_job: Listed<typeof Print.PRINT_JOB_FIELDS, { file: InlineFile }>
  receipt_query: Bare

  mailbox_ack: Listed<typeof F.MAILBOX_ACK_FIELDS, { results: MailboxResult[] }>
  /** Only `status` "completed" lets the connector mark the mail as handled. */
  proactive_turn_receipt: { messageId: string; status: string; appOnline?: boolean; msgId?: string; reason?: string }
  agent_self_name_ack: Bare
}

export interface FromConnectorRecords
  extends PresenceFrames,
    TurnFrames,
    BackgroundFrames,
    AnswerFrames,
    RelayedRecords {}

interface PresenceFrames {
  /** A connector writes only what it has; older ones omit the newer fields. */
  agent_hello: Partial<Hello>
  worker_heartbeat: Listed<
    typeof F.WORKER_HEARTBEAT_FIELDS,
    { helpersComplete?: unknown; retiring?: unknown; heldSessions?: unknown }
  >
  task_runtime_status: Listed<typeof F.TASK_RUNTIME_STATUS_FIELDS, { state: 'ready' | 'failed' | 'stopped' }>
  agent_self_name: Listed<typeof U.CONN_AGENT_SELF_NAME_FIELDS>
  connector_update_status: { computerId: string; state: string; version?: string }
  mailbox_batch: Listed<typeof U.CONN_MAILBOX_BATCH_FIELDS, { items: MailboxItem[] }>
  proactive_turn_request: Listed<typeof U.CONN_PROACTIVE_TURN_REQUEST_FIELDS>
}

type Hello = Listed<
  typeof F.AGENT_HELLO_FIELDS,
  {
    lead: true
    instanceId: string | number
    agents: unknown
    skills: unknown
    detected: DetectedEngine[]
    suggestedDirs: SuggestedDir[]
    quota: EngineQuota
    desktopUpdate: Listed<typeof F.DESKTOP_UPDATE_FIELDS>
    osPerms: OsPerms
    models: (Pick<ModelItem, 'id' | 'name'> & Partial<ModelItem>)[]
    slashCommands: { items: SlashItem[]; source?: string; loading?: boolean }
    capabilities: AgentCapabilities
    removedAgents: RemovedAgent[]
    /** Null is "unknown", not "no". */
    desktopVisible: boolean | null
  }
>

interface TurnFrames {
  task_ack: Listed<typeof U.CONN_TASK_ACK_FIELDS>
  task_wait: Listed<typeof U.CONN_TASK_WAIT_FIELDS, { state: OneOf<typeof U.TASK_WAIT_STATES> }>
  task_input_ack: Listed<
    typeof U.CONN_TASK_INPUT_ACK_FIELDS,
    { status: OneOf<typeof U.TASK_INPUT_ACK_STATUS>; reason?: OneOf<typeof U.TASK_INPUT_REJECT_REASONS> }
  >
  session: Listed<typeof U.CONN_SESSION_FIELDS>
  narration: Listed<typeof U.CONN_NARRATION_FIELDS>
  narration_delta: Listed<typeof U.CONN_NARRATION_DELTA_FIELDS>
  narration_commit: Listed<typeof U.CONN_NARRATION_COMMIT_FIELDS>
  thinking: Listed<typeof U.CONN_THINKING_FIELDS>
  delta: Bare
  tool: Listed<typeof U.CONN_TOOL_FIELDS, { toolInput?: ToolInput }>
  tool_result: Listed<typeof U.CONN_TOOL_RESULT_FIELDS>
  file: Listed<typeof U.CONN_FILE_FIELDS>
  usage: Listed<typeof F.USAGE_FIELDS, { usage: TokenCounts; modelReason?: ModelReason }>
  connector_ask_once: Listed<typeof Ask.CONNECTOR_ASK_ONCE_FIELDS, { kind?: 'handoff' }>
  connector_ask_cancel: Listed<typeof Ask.CONNECTOR_ASK_CANCEL_FIELDS>
  final: Listed<
    typeof U.CONN_FINAL_FIELDS,
    {
      usage?: TokenCounts
      ctxUsage?: TokenCounts & { contextWindow?: number }
      modelReason?: ModelReason
      codeHealth?: CodeHealthReport
      receipt?: ExecutionReceipt
    }
  >
  error: Listed<typeof U.CONN_ERROR_FIELDS, { params?: { engineError?: unknown }; receipt?: ExecutionReceipt }>
}

interface BackgroundFrames {
  helper: Listed<
    typeof U.CONN_HELPER_FIELDS,
    { kind: HelperKind; state: HelperState; phases?: HelperPhase[]; lanes?: ReportedLane[]; complete?: unknown }
  >
  agent_bg_result: Listed<
    typeof U.CONN_AGENT_BG_RESULT_FIELDS,
    { status: BackgroundOutcome; lost?: 'quiet' | 'exit' | 'settings' | 'restart' | 'perm' | 'cut' }
  >
  agent_followup: Listed<typeof U.CONN_AGENT_FOLLOWUP_FIELDS>
  schedule_op: Listed<typeof U.CONN_SCHEDULE_OP_FIELDS, { op: OneOf<typeof U.SCHEDULE_OPS>; at?: unknown }>
  perm_denied: Listed<typeof U.CONN_PERM_DENIED_FIELDS>
  agent_compact: Listed<typeof U.CONN_AGENT_COMPACT_FIELDS, { phase: OneOf<typeof U.AGENT_COMPACT_PHASES> }>
  agent_ctx: Listed<typeof U.CONN_AGENT_CTX_FIELDS, { auto?: number; cats: ContextCategory[] }>
}

interface AnswerFrames {
  set_computer_agent_result: Listed<typeof U.CONN_SET_COMPUTER_AGENT_RESULT_FIELDS, { action: AgentAction }>
  helper_stop_result: Listed<
    typeof U.CONN_HELPER_STOP_RESULT_FIELDS,
    { status: Exclude<OneOf<typeof F.HELPER_STOP_STATUS>, 'rejected'> }
  >
  models_refreshed: Listed<typeof U.CONN_MODELS_REFRESHED_FIELDS>
  task_probe_result: Listed<typeof U.CONN_TASK_PROBE_RESULT_FIELDS, { tasks: ProbedTask[] }>
  diff_result: Listed<typeof U.CONN_DIFF_RESULT_FIELDS, { items: DiffItem[] }>
  receipt_result: Listed<typeof U.CONN_RECEIPT_RESULT_FIELDS, { executed: unknown; attempts: unknown }>
  printers: Listed<typeof Print.PRINTERS_FIELDS, { items: Listed<typeof Print.PRINTER_ITEM_FIELDS>[] }>
  print_result: Listed<typeof Print.PRINT_RESULT_FIELDS>
}

/** A connector reports durations; the cloud turns them into times on its own clock. */
type ReportedLane = Pick<HelperLane, 'i' | 'l' | 'p' | 'st' | 'm' | 'r'> & { runMs?: number; durMs?: number }

/** `processAlive` null is "unknown", neither alive nor dead. */
type ProbedTask = Listed<typeof U.TASK_PROBE_TASK_FIELDS, { processAlive: boolean | null }>

interface MailboxItem {
  file: string
  contentHash: string
  revision: number
  objective?: string
}

interface MailboxResult {
  file: string
  ok: boolean
  reason?: 'dormant' | 'bad_item' | 'over_batch_limit'
  woId?: string
  stale?: boolean
  revision?: number
}
