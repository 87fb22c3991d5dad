/** Between the cloud and a connector: the hello, a task and its receipts, aborts, runtimes, the heartbeat. */

import { frozen } from '../frozen'
import type { RuntimeMeta } from '../types'

/** The one frame list without `type`: it names what the cloud keeps of a hello. */
export const AGENT_HELLO_FIELDS = frozen([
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
])

export const TASK_FIELDS = frozen([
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
])
export const TASK_ACK_FIELDS = frozen(['type', 'taskId', 'attemptId?'])
export const TASK_INPUT_FIELDS = frozen(['type', 'taskId', 'uuid', 'text', 'files?'])
export const TASK_PROBE_FIELDS = frozen(['type', 'requestId', 'taskId?'])

/** No frame: it rides on `final` as `receipt`. */
export const EXECUTION_RECEIPT_FIELDS = frozen(['attemptId', 'executed', 'effectClass?', 'receiptAt?', 'incarnation?'])
/** Texts, not booleans: "unknown" is never reported as "false". */
export const EXECUTION_RECEIPT_EXECUTED = frozen(['true', 'false', 'unknown'])

export const ABORT_FIELDS = frozen(['type', 'taskId', 'origin'])
/** Stamped by whoever starts the abort, never guessed when the frame is sent. */
export const ABORT_ORIGINS = frozen([
  'user',
  'account-deleted',
  'server-shutdown',
  'app-disconnected',
  'ask-budget',
  'http-probe',
  'orchestrator-preempt',
  'playback-dead',
  'unknown',
])
/** Only these end a task on the user's computer: when in doubt it keeps running. */
export const ABORT_TERMINATION_ORIGINS = frozen(['user', 'account-deleted', 'server-shutdown'])

export const START_TASK_RUNTIME_FIELDS = frozen([
  'type',
  'runtimeId',
  'agentKind?',
  'projectPath?',
  'model?',
  'reasoning?',
])
export const STOP_TASK_RUNTIME_FIELDS = frozen(['type', 'runtimeId'])
export const TASK_RUNTIME_STATUS_FIELDS = frozen(['type', 'runtimeId', 'state', 'agentKind?', 'reason?'])

/** Flat: lists travel as comma-joined text. */
export const WORKER_HEARTBEAT_FIELDS = frozen([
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
])

export const AGENT_NAME_FIELDS = frozen(['type', 'agentKind', 'instanceId', 'name'])
/** Without `agentKind` the whole computer disconnects. */
export const STOP_FIELDS = frozen(['type', 'agentKind', 'instanceId'])

/** A task without an envelope behaves as a command-line turn. */
export const RUNTIME_META_DEFAULT = frozen({ replyChannel: 'cli' })

/** The runtime envelope of a task over the default, as a new record. */
export function runtimeMetaOf(
  task?: { runtimeMeta?: RuntimeMeta | null } | null,
): RuntimeMeta & { replyChannel: string } {
  return { ...RUNTIME_META_DEFAULT, ...task?.runtimeMeta }
}
