/** What a computer answers when an agent of its was to be added, changed or removed. */

import { t } from '@/i18n'
import { onWipeResult } from '@/ui/agent-manage'
import { onLoginResult } from '@/ui/login-strip'
import { toast } from '@/ui/notify'
import { permResultText, takeChange } from '@/util/perm-pending'
import type { Down } from '@/wire/types'
import { permPending } from './state'

const RESULT_MS = 5000
const FAILURE_MS = 5500
const REJECTION_MS = 8000
const MISSING_MAX = 12
const MISSING_NAME_MAX = 40

/** The lists themselves change only with the next dashboard. */
export function onAgentChangeResult(result: Down<'set_computer_agent_result'>): void {
  const { action, ok, error, note } = result
  if (action === 'remove_wipe') onWipeResult(result)
  if (action === 'login') onLoginResult(result)
  else if (action === 'setperm') onPermResult(result)
  else if (ok === false) toast(`⚠️ ${error || t('queue.opFailed')}`, FAILURE_MS)
  else if (ok && note) toast(note, RESULT_MS)
}

function onPermResult(result: Down<'set_computer_agent_result'>): void {
  const change = takeChange(permPending, result)
  if (result.ok) toast(permResultText(result, change), RESULT_MS)
  else toast(`⚠️ ${result.error || t('perm.failed')}`, FAILURE_MS)
}

export function onAgentRejected(frame: Down<'agent_rejected'>): void {
  const missing = (frame.missing ?? [])
    .map((name) => name.trim().slice(0, MISSING_NAME_MAX))
    .filter(Boolean)
    .slice(0, MISSING_MAX)
    .join('、')
  toast(missing ? t('gate.rejected_missing', { missing }) : t('gate.rejected'), REJECTION_MS)
}
