/** Stopping all running tasks: the cloud proposes, only the user's own tap decides, the cloud reports. */

import { frozen } from './frozen'

export const STOP_ALL_CONFIRM = 'stop_all_confirm'
export const STOP_ALL_DECISION = 'stop_all_decision'
export const STOP_ALL_RESULT = 'stop_all_result'

export const STOP_ALL_CONFIRM_FIELDS = frozen(['type', 'confirmationId', 'tasks', 'createdAt', 'expiresAt'])
export const STOP_ALL_TASK_FIELDS = frozen(['reqId', 'task', 'who', 'parent'])
export const STOP_ALL_DECISION_FIELDS = frozen(['type', 'confirmationId', 'allow'])
export const STOP_ALL_RESULT_FIELDS = frozen(['type', 'confirmationId', 'status', 'stopped', 'notStopped'])

/** Only "confirmed" means that a stop ran. */
export const STOP_ALL_STATUSES = frozen(['confirmed', 'cancelled', 'expired', 'superseded', 'unavailable'])
