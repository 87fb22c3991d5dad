/** The records of an agent's work as the apps see it: tools, helpers, dispatches, diffs, the feed. */

import type * as F from '../fields'
import type { DISPATCH_LIVE_ITEM_FIELDS } from '../fields-dispatch'
import type { STOP_ALL_TASK_FIELDS } from '../fields-stop-all'
import type * as U from '../fields-uplink'
import type { Listed, OneOf } from './listed'

/** The allowed part of a tool call's input; which members are there depends on the tool. */
export interface ToolInput {
  cmd?: string
  path?: string
  pattern?: string
  glob?: string
  desc?: string
  promptHead?: string
  kind?: string
  model?: string
  bg?: boolean | number
  skill?: string
  bytes?: number
  lines?: number
  changedLines?: number
  add?: number
  del?: number
  /** The change was refused or failed. */
  err?: 1
}

export type HelperKind = OneOf<typeof U.HELPER_KINDS>
export type HelperState = OneOf<typeof F.AGENT_HELPER_STATES>

/** One background task of an agent. Of two with the same `agentId` and `hid`, the larger `at` holds. */
export type HelperTask = Listed<
  typeof F.AGENT_HELPER_FIELDS,
  { kind: HelperKind; state: HelperState; phases?: HelperPhase[]; lanes?: HelperLane[] }
>

export interface HelperPhase {
  i: number
  /** Title. */
  t: string
  /** Lanes in all, and lanes done; right even when `lanes` was cut. */
  n: number
  d: number
}

export interface HelperLane {
  i: number
  /** Label. */
  l: string
  /** The index of its phase. */
  p: number
  st: HelperState
  /** Model. */
  m?: string
  startAt?: number
  endAt?: number
  /** What it handed back. */
  r?: string
  /** On the cloud assistant's own orders: agent id, computer, engine kind, task name. */
  aid?: string
  who?: string
  k?: string
  t?: string
  /** Likewise: tokens used, the agent's last sentence, tasks waiting ahead. */
  tok?: number
  n?: string
  q?: number
}

export type BackgroundOutcome = 'completed' | 'failed' | 'stopped'

export type LiveDispatch = Listed<typeof DISPATCH_LIVE_ITEM_FIELDS>

/** Any true or non-empty `parent` marks a task that another in the list started. */
export type StopAllTask = Listed<typeof STOP_ALL_TASK_FIELDS, { parent?: string | boolean | number }>

export type DiffHunk = Listed<typeof F.DIFF_HUNK_FIELDS>
export type DiffItem = Listed<
  typeof F.DIFF_ITEM_FIELDS,
  { st: OneOf<typeof F.DIFF_ITEM_ST>; why?: OneOf<typeof F.DIFF_NONE_WHY>; hunks?: DiffHunk[] }
>

export interface FeedItem {
  state?: 'start' | 'running' | 'done' | 'error' | 'msg'
  title?: string
  text?: string
  source?: string
  ts?: number
}

/** The frames that the cloud passes from a connector to the apps with one list for both legs. */
export interface RelayedRecords {
  agent_message: Listed<typeof F.AGENT_MESSAGE_FIELDS>
  agent_ack: Listed<typeof F.AGENT_ACK_FIELDS, { ackKind?: 'greeting' | 'read' | 'processed' }>
  file_graph: Listed<typeof F.FILE_GRAPH_FIELDS, { nodes: Listed<typeof F.FILE_NODE_FIELDS>[]; edges: FileEdge[] }>
}

type FileEdge = Listed<
  typeof F.FILE_EDGE_FIELDS,
  { kind: 'wikilink' | 'import'; ev: Listed<typeof F.FILE_EDGE_EV_FIELDS> }
>
