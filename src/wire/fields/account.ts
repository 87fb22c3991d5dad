/** The state of an account as the cloud tells it (dashboard, history, notices), and the app's requests about it. */

import { frozen } from '../frozen'

/** A snapshot and its rows carry more than these two lists name: never filter them on their way to the app. */
export const DASHBOARD_FIELDS = frozen([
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
])
export const AGENT_ROW_FIELDS = frozen([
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
])

export const HISTORY_FIELDS = frozen([
  'type',
  'entries',
  'brain',
  'reconcile',
  'resetEpoch',
  'floor?',
  'resetEpochs?',
  'scope?',
  'brainScope?',
])
export const HISTORY_REMOVED_FIELDS = frozen(['type', 'removed', 'brain?', 'resetEpoch?'])
/** An entry is the deleted one only when all three match. */
export const HISTORY_REMOVED_ITEM_FIELDS = frozen(['brain', 'seq', 'ts'])

export const FEED_INIT_FIELDS = frozen(['type', 'items'])
export const BRAIN_SWITCHED_FIELDS = frozen(['type', 'brain', 'name'])
export const SESSION_RESET_FIELDS = frozen(['type', 'brain', 'clientMessageId', 'resetEpoch'])
export const RECONCILE_COMPLETE_FIELDS = frozen(['type', 'brain', 'clientMessageId'])
export const ERROR_FIELDS = frozen(['type', 'where', 'msg', 'reqId?', 'brain?', 'clientMessageId?'])
export const PONG_FIELDS = frozen(['type'])

export const SET_ASSISTANT_BRAIN_FIELDS = frozen(['type', 'agentId'])
export const USER_FEEDBACK_FIELDS = frozen(['type', 'text', 'ver'])
/** The subscription travels twice, flat and nested, because clouds read one form or the other. */
export const PUSH_SUBSCRIBE_FIELDS = frozen(['type', 'endpoint', 'keys', 'subscription', 'device?'])
export const PUSH_UNSUBSCRIBE_FIELDS = frozen(['type', 'endpoint'])
