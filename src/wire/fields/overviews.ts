/** What feeds the overview displays of other front ends: graphs, verdicts, work orders, and the mailbox bridge. */

export const LIST_FILE_GRAPH_FIELDS = Object.freeze(['type', 'agentId?', 'root?'] as const)
export const FILE_GRAPH_FIELDS = Object.freeze([
  'type',
  'agentId?',
  'root',
  'nodes',
  'edges',
  'fileCount',
  'truncated?',
  'ts',
] as const)
export const FILE_NODE_FIELDS = Object.freeze(['path', 'size', 'ext'] as const)
export const FILE_EDGE_FIELDS = Object.freeze(['from', 'to', 'kind', 'ev'] as const)
/** The evidence of an edge; the cloud drops an edge that has none. */
export const FILE_EDGE_EV_FIELDS = Object.freeze(['file', 'raw', 'line?'] as const)

export const LIST_EXECUTION_GRAPH_FIELDS = Object.freeze(['type'] as const)
export const EXECUTION_GRAPH_FIELDS = Object.freeze(['type', 'nodes', 'edges', 'ts', 'truncated?'] as const)
export const EXEC_NODE_FIELDS = Object.freeze([
  'orderId',
  'parentOrderId',
  'depth',
  'agentId',
  'task',
  'status',
  'startedAt',
] as const)
export const EXEC_EDGE_FIELDS = Object.freeze(['from', 'to'] as const)

export const ACCEPTANCE_VERDICT_FIELDS = Object.freeze([
  'type',
  'orderId',
  'i',
  'passed',
  'layer',
  'reason',
  'attempts',
  'at',
] as const)
export const TRUTH_SOURCE_FIELDS = Object.freeze([
  'type',
  'updated',
  'pct',
  'driftAccount',
  'lanes',
  'mergeDebt?',
] as const)
export const TRUTH_SOURCE_REFRESH_FIELDS = Object.freeze(['type'] as const)
export const WO_SNAPSHOT_GET_FIELDS = Object.freeze(['type'] as const)
export const WO_SNAPSHOT_FIELDS = Object.freeze([
  'type',
  'at',
  'v1Orders',
  'shadowWOs',
  'goals',
  'report',
  'debt',
] as const)

export const MAILBOX_BATCH_FIELDS = Object.freeze(['type', 'batchId', 'items'] as const)
export const MAILBOX_ACK_FIELDS = Object.freeze(['type', 'batchId', 'results'] as const)
