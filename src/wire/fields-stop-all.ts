/** Stopping all running tasks: the cloud proposes, only the user's own tap decides, the cloud reports. */

export const STOP_ALL_CONFIRM = 'stop_all_confirm'
export const STOP_ALL_DECISION = 'stop_all_decision'
export const STOP_ALL_RESULT = 'stop_all_result'

export const STOP_ALL_CONFIRM_FIELDS = Object.freeze([
  'type',
  'confirmationId',
  'tasks',
  'createdAt',
  'expiresAt',
] as const)
export const STOP_ALL_TASK_FIELDS = Object.freeze(['reqId', 'task', 'who', 'parent'] as const)
export const STOP_ALL_DECISION_FIELDS = Object.freeze(['type', 'confirmationId', 'allow'] as const)
export const STOP_ALL_RESULT_FIELDS = Object.freeze([
  'type',
  'confirmationId',
  'status',
  'stopped',
  'notStopped',
] as const)

/** Only "confirmed" means that a stop ran. */
export const STOP_ALL_STATUSES = Object.freeze([
  'confirmed',
  'cancelled',
  'expired',
  'superseded',
  'unavailable',
] as const)
