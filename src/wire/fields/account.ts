/** The state of an account as the cloud tells it (dashboard, history, notices), and the app's requests about it. */

/** A snapshot and its rows carry more than these two lists name: never filter them on their way to the app. */
export const DASHBOARD_FIELDS = Object.freeze([
  'type',
  'master',
  'computers',
  'latestConnectorVersion',
  'workorders',
  'agentHistory',
  'activeAssistant',
  'assistantBrain',
  'masterBrain',
  'byoProviders',
  'byoKey',
  'contacts',
  'agents',
  'activeBrain',
  'usage',
  'localAgent',
  'vapidPublicKey',
  'gmail',
  'ts',
] as const)
export const AGENT_ROW_FIELDS = Object.freeze([
  'agentId',
  'name',
  'agentKind',
  'instanceId',
  'online',
  'cwd',
  'perm',
  'permTier',
  'lastMsg?',
  'usage?',
  'quota?',
  'busy?',
  'activity?',
  'task?',
  'startedAt?',
  'statusAt?',
  'model?',
  'selectedModel?',
  'compacting?',
  'compactOk?',
  'helperStopOk?',
  'ctxOk?',
  'diffOk?',
  'skills?',
  'lead?',
] as const)

export const HISTORY_FIELDS = Object.freeze([
  'type',
  'entries',
  'brain',
  'reconcile',
  'resetEpoch',
  'floor?',
  'resetEpochs?',
  'scope?',
  'brainScope?',
] as const)
export const HISTORY_REMOVED_FIELDS = Object.freeze(['type', 'removed', 'brain?', 'resetEpoch?'] as const)
/** An entry is the deleted one only when all three match. */
export const HISTORY_REMOVED_ITEM_FIELDS = Object.freeze(['brain', 'seq', 'ts'] as const)

export const FEED_INIT_FIELDS = Object.freeze(['type', 'items'] as const)
export const BRAIN_SWITCHED_FIELDS = Object.freeze(['type', 'brain', 'name'] as const)
export const SESSION_RESET_FIELDS = Object.freeze(['type', 'brain', 'clientMessageId', 'resetEpoch'] as const)
export const RECONCILE_COMPLETE_FIELDS = Object.freeze(['type', 'brain', 'clientMessageId'] as const)
export const ERROR_FIELDS = Object.freeze(['type', 'where', 'msg', 'reqId?', 'brain?', 'clientMessageId?'] as const)
export const PONG_FIELDS = Object.freeze(['type'] as const)

export const SET_ASSISTANT_BRAIN_FIELDS = Object.freeze(['type', 'agentId'] as const)
export const USER_FEEDBACK_FIELDS = Object.freeze(['type', 'text', 'ver'] as const)
/** The subscription travels twice, flat and nested, because clouds read one form or the other. */
export const PUSH_SUBSCRIBE_FIELDS = Object.freeze(['type', 'endpoint', 'keys', 'subscription', 'device?'] as const)
export const PUSH_UNSUBSCRIBE_FIELDS = Object.freeze(['type', 'endpoint'] as const)
