/**
 * How the cloud and the connector write their frames: each builder keeps the listed fields of its input and sets
 * `type` itself, so that nothing else can ride along. The app writes plain records and never loads this module.
 */

import * as F from './fields'
import { FRAME } from './frames'
import { timeOrNow } from './time-stamp'
import type {
  AbortOrigin,
  Down,
  ExecutionReceipt,
  FrameName,
  FromConnector,
  InlineFile,
  ToConnector,
  Up,
} from './types'

/** What a builder takes: the frame without its name. */
type FieldsOf<Frame> = Omit<Frame, 'type'>

/** In UTF-16 units. The cloud keeps a longer sentence queued, so one that is passed on is never cut. */
export const TASK_INPUT_TEXT_MAX = 8000
/** Checked by the cloud and the connector; `taskInput` does not apply it. */
export const TASK_INPUT_FILES_MAX = 6

const INLINE_FILE_KEYS = ['name', 'mime', 'dataB64'] as const

// Cloud to app

export const setComputerAgentResult = builder<Down<'set_computer_agent_result'>>(
  FRAME.SET_COMPUTER_AGENT_RESULT,
  F.SET_COMPUTER_AGENT_RESULT_FIELDS,
)
export const setModelResult = builder<Down<'set_model_result'>>(FRAME.SET_MODEL_RESULT, F.SET_MODEL_RESULT_FIELDS)
export const connectorUpdateStatus = builder<Down<'connector_update_status'>>(
  FRAME.CONNECTOR_UPDATE_STATUS,
  F.CONNECTOR_UPDATE_STATUS_FIELDS,
)
export const agentToolEvent = builder<Down<'agent_tool_event'>>(FRAME.AGENT_TOOL_EVENT, F.AGENT_TOOL_EVENT_FIELDS)
export const agentBgDone = builder<Down<'agent_bg_done'>>(FRAME.AGENT_BG_DONE, F.AGENT_BG_DONE_FIELDS)
export const agentHelper = builder<Down<'agent_helper'>>(FRAME.AGENT_HELPER, F.AGENT_HELPER_FIELDS)
export const helperStopResult = builder<Down<'helper_stop_result'>>(
  FRAME.HELPER_STOP_RESULT,
  F.HELPER_STOP_RESULT_FIELDS,
)
export const queueOpResult = builder<Down<'queue_op_result'>>(FRAME.QUEUE_OP_RESULT, F.QUEUE_OP_RESULT_FIELDS)
export const diffResult = builder<Down<'diff_result'>>(FRAME.DIFF_RESULT, F.DIFF_RESULT_FIELDS)
export const taskQueueStep = builder<Down<'task_queue'>>(FRAME.TASK_QUEUE, F.TASK_QUEUE_FIELDS)
export const taskLog = builder<Down<'task_log'>>(FRAME.TASK_LOG, F.TASK_LOG_FIELDS)
export const narrationDelta = builder<Down<'narration_delta'>>(FRAME.NARRATION_DELTA, F.NARRATION_DELTA_FIELDS)
export const agentMessage = builder<Down<'agent_message'>>(FRAME.AGENT_MESSAGE, F.AGENT_MESSAGE_FIELDS)
export const agentAck = builder<Down<'agent_ack'>>(FRAME.AGENT_ACK, F.AGENT_ACK_FIELDS)

/** The end of a turn always has a time: the caller's when it is a real one, else now. */
export function agentDone(fields: FieldsOf<Down<'agent_done'>>): Down<'agent_done'> {
  const frame = frameOf<Down<'agent_done'>>(FRAME.AGENT_DONE, F.AGENT_DONE_FIELDS, fields)
  return { ...frame, at: timeOrNow(frame.at) }
}

/** The sender trims `items` to the caps beforehand. */
export function agentHelpersSync(fields: Partial<FieldsOf<Down<'agent_helpers_sync'>>>): Down<'agent_helpers_sync'> {
  const frame = frameOf<Down<'agent_helpers_sync'>>(FRAME.AGENT_HELPERS_SYNC, F.AGENT_HELPERS_SYNC_FIELDS, fields)
  return { ...frame, items: Array.isArray(frame.items) ? frame.items : [] }
}

// Cloud to connector

export const task = builder<ToConnector<'task'>>(FRAME.TASK, F.TASK_FIELDS)
export const agentName = builder<ToConnector<'agent_name'>>(FRAME.AGENT_NAME, F.AGENT_NAME_FIELDS)
export const stopPayload = builder<ToConnector<'stop'>>(FRAME.STOP, F.STOP_FIELDS)
export const diffFetchToConnector = builder<ToConnector<'diff_fetch'>>(FRAME.DIFF_FETCH, F.DIFF_FETCH_CONN_FIELDS)
export const helperStopToConnector = builder<ToConnector<'helper_stop'>>(FRAME.HELPER_STOP, F.HELPER_STOP_CONN_FIELDS)

/**
 * The app's request as the connector gets it, or null for an action that is none. `override` holds what the cloud has
 * resolved itself. Only the action is checked; the connector refuses a request that lacks a field.
 */
export function setComputerAgentPayload(
  msg: { action?: unknown; [field: string]: unknown } | null | undefined,
  override?: { computerId?: string | null; agentKind?: string | null },
): ToConnector<'set_computer_agent'> | null {
  const action = msg?.action
  if (typeof action !== 'string' || !Object.hasOwn(F.SET_COMPUTER_AGENT_BY_ACTION, action)) return null
  const request = { ...msg, ...F.pickFields(override, ['computerId', 'agentKind']) }
  return frameOf<ToConnector<'set_computer_agent'>>(FRAME.SET_COMPUTER_AGENT, F.forwardWhitelist(action), request)
}

/** An origin that is not known becomes "unknown", which ends nothing. */
export function abortTask(fields: { taskId: string; origin?: AbortOrigin }): ToConnector<'abort'> {
  const frame = frameOf<ToConnector<'abort'>>(FRAME.ABORT, F.ABORT_FIELDS, fields)
  return { ...frame, origin: F.ABORT_ORIGINS.includes(frame.origin) ? frame.origin : 'unknown' }
}

/** A malformed text or file passes unchanged: the connector then refuses the frame, and the sentence stays queued. */
export function taskInput(fields: FieldsOf<ToConnector<'task_input'>>): ToConnector<'task_input'> {
  const frame = frameOf<ToConnector<'task_input'>>(FRAME.TASK_INPUT, F.TASK_INPUT_FIELDS, fields)
  if (typeof frame.text === 'string') frame.text = frame.text.slice(0, TASK_INPUT_TEXT_MAX)
  if (Array.isArray(frame.files)) frame.files = frame.files.map(bareFile)
  return frame
}

// Connector and clients to cloud

export const agentHello = builder<FromConnector<'agent_hello'>>(FRAME.AGENT_HELLO, F.AGENT_HELLO_FIELDS)

export function taskAck(taskId: unknown, attemptId?: unknown): FromConnector<'task_ack'> {
  const attempt = typeof attemptId === 'string' && attemptId ? { attemptId } : {}
  return { type: FRAME.TASK_ACK, taskId: typeof taskId === 'string' ? taskId : '', ...attempt }
}

/** No frame: the `receipt` of a `final`. */
export function executionReceipt(fields: ExecutionReceipt): ExecutionReceipt {
  return F.pickFields(fields, F.EXECUTION_RECEIPT_FIELDS)
}

export function replyAck(ids: string[]): Up<'reply_ack'> {
  return { type: FRAME.REPLY_ACK, ids: Array.isArray(ids) ? ids : [] }
}

/* @__NO_SIDE_EFFECTS__ */
function builder<Frame extends { type: FrameName }>(type: Frame['type'], list: readonly string[]) {
  return (fields: FieldsOf<Frame>): Frame => frameOf<Frame>(type, list, fields)
}

/** The one place where a picked record is taken for its frame: the frame's type is derived from the same list. */
function frameOf<Frame extends { type: FrameName }>(
  type: Frame['type'],
  list: readonly string[],
  fields: unknown,
): Frame
function frameOf(type: FrameName, list: readonly string[], fields: unknown): { type: FrameName } {
  // Named twice: to stand first, and to win over a `type` in the input.
  return Object.assign({ type }, F.pickFields(fields, list), { type })
}

function bareFile(file: InlineFile): InlineFile {
  return typeof file === 'object' && file !== null ? F.pickFields(file, INLINE_FILE_KEYS) : file
}
