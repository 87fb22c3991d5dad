/** What feeds the overview displays of other front ends: graphs, verdicts, work orders, and the mailbox bridge. */

import { frozen } from '../frozen'

export const LIST_FILE_GRAPH_FIELDS = frozen(['type', 'agentId?', 'root?'])
export const FILE_GRAPH_FIELDS = frozen(['type', 'agentId?', 'root', 'nodes', 'edges', 'fileCount', 'truncated?', 'ts'])
export const FILE_NODE_FIELDS = frozen(['path', 'size', 'ext'])
export const FILE_EDGE_FIELDS = frozen(['from', 'to', 'kind', 'ev'])
/** The evidence of an edge; the cloud drops an edge that has none. */
export const FILE_EDGE_EV_FIELDS = frozen(['file', 'raw', 'line?'])

export const LIST_EXECUTION_GRAPH_FIELDS = frozen(['type'])
export const EXECUTION_GRAPH_FIELDS = frozen(['type', 'nodes', 'edges', 'ts', 'truncated?'])
export const EXEC_NODE_FIELDS = frozen(['orderId', 'parentOrderId', 'depth', 'agentId', 'task', 'status', 'startedAt'])
export const EXEC_EDGE_FIELDS = frozen(['from', 'to'])

export const ACCEPTANCE_VERDICT_FIELDS = frozen(['type', 'orderId', 'i', 'passed', 'layer', 'reason', 'attempts', 'at'])
export const TRUTH_SOURCE_FIELDS = frozen(['type', 'updated', 'pct', 'driftAccount', 'lanes', 'mergeDebt?'])
export const TRUTH_SOURCE_REFRESH_FIELDS = frozen(['type'])
export const WO_SNAPSHOT_GET_FIELDS = frozen(['type'])
export const WO_SNAPSHOT_FIELDS = frozen(['type', 'at', 'v1Orders', 'shadowWOs', 'goals', 'report', 'debt'])

export const MAILBOX_BATCH_FIELDS = frozen(['type', 'batchId', 'items'])
export const MAILBOX_ACK_FIELDS = frozen(['type', 'batchId', 'results'])
