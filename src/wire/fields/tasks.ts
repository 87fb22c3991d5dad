/** Between the cloud and a connector: the hello, a task and its receipts, aborts, runtimes, the heartbeat. */

import type { RuntimeMeta } from '../types'

/** The one frame list without `type`: it names what the cloud keeps of a hello. */
export const AGENT_HELLO_FIELDS = Object.freeze([
  'name',
  'cwd',
  'agentKind',
  'agentVersion',
  'connectorVersion',
  'lead',
  'perm',
  'permTier',
  'agentName',
  'agents',
  'detected',
  'suggestedDirs',
  'quota',
  'computerId',
  'instanceId',
  'pairingOnly',
  'ephemeralRuntime',
  'runtimeId',
  'taskAck',
  'liveChat',
  'liveFiles',
  'helperStop',
  'taskProbe',
  'diffFetch',
  'compactReport',
  'ctxReport',
  'incarnation',
  'embedded',
  'desktopUpdate',
  'osPerms',
  'models',
  'slashCommands',
  'skills?',
  'capabilities',
  'idemKeys',
  'idemComplete',
  'removedAgents',
  'desktopVisible',
] as const)

export const TASK_FIELDS = Object.freeze([
  'type',
  'taskId',
  'text',
  'resume',
  'effort?',
  'inboundFile?',
  'inboundFiles?',
  'orderId?',
  'step?',
  'idempotencyKey?',
  'dispatchIncarnation?',
  'model?',
  'runtimeMeta?',
  'wakeTurn?',
  'noContinue?',
  'projectId?',
  'workItemId?',
  'attemptId?',
  'liveChat?',
  'lang?',
] as const)
export const TASK_ACK_FIELDS = Object.freeze(['type', 'taskId', 'attemptId?'] as const)
export const TASK_INPUT_FIELDS = Object.freeze(['type', 'taskId', 'uuid', 'text', 'files?'] as const)
export const TASK_PROBE_FIELDS = Object.freeze(['type', 'requestId', 'taskId?'] as const)

/** No frame: it rides on `final` as `receipt`. */
export const EXECUTION_RECEIPT_FIELDS = Object.freeze([
  'attemptId',
  'executed',
  'effectClass?',
  'receiptAt?',
  'incarnation?',
] as const)
/** Texts, not booleans: "unknown" is never reported as "false". */
export const EXECUTION_RECEIPT_EXECUTED = Object.freeze(['true', 'false', 'unknown'] as const)

export const ABORT_FIELDS = Object.freeze(['type', 'taskId', 'origin'] as const)
/** Stamped by whoever starts the abort, never guessed when the frame is sent. */
export const ABORT_ORIGINS = Object.freeze([
  'user',
  'account-deleted',
  'server-shutdown',
  'app-disconnected',
  'ask-budget',
  'http-probe',
  'orchestrator-preempt',
  'playback-dead',
  'unknown',
] as const)
/** Only these end a task on the user's computer: when in doubt it keeps running. */
export const ABORT_TERMINATION_ORIGINS = Object.freeze(['user', 'account-deleted', 'server-shutdown'] as const)

export const START_TASK_RUNTIME_FIELDS = Object.freeze([
  'type',
  'runtimeId',
  'agentKind?',
  'projectPath?',
  'model?',
  'reasoning?',
] as const)
export const STOP_TASK_RUNTIME_FIELDS = Object.freeze(['type', 'runtimeId'] as const)
export const TASK_RUNTIME_STATUS_FIELDS = Object.freeze([
  'type',
  'runtimeId',
  'state',
  'agentKind?',
  'reason?',
] as const)

/** Flat: lists travel as comma-joined text. */
export const WORKER_HEARTBEAT_FIELDS = Object.freeze([
  'type',
  'computerId',
  'agentId',
  'instanceId',
  'incarnation',
  'taskId',
  'busy',
  'idemKeys',
  'idemComplete',
  'taskIds?',
  'queuedIds?',
  'workRunMs?',
  'actualEffort?',
  'actualEffortSource?',
  'lastRunModel?',
  'lastRunModelSource?',
  'helpersComplete?',
  'retiring?',
  'heldSessions?',
] as const)

export const AGENT_NAME_FIELDS = Object.freeze(['type', 'agentKind', 'instanceId', 'name'] as const)
/** Without `agentKind` the whole computer disconnects. */
export const STOP_FIELDS = Object.freeze(['type', 'agentKind', 'instanceId'] as const)

/** A task without an envelope behaves as a command-line turn. */
export const RUNTIME_META_DEFAULT = Object.freeze({ replyChannel: 'cli' })

/** The runtime envelope of a task over the default, as a new record. */
export function runtimeMetaOf(
  task?: { runtimeMeta?: RuntimeMeta | null } | null,
): RuntimeMeta & { replyChannel: string } {
  return { ...RUNTIME_META_DEFAULT, ...task?.runtimeMeta }
}
