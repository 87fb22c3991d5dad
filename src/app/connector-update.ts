/** Updating the connector of a computer. However the line behaves, no computer stays "updating" for ever. */

import { t } from '@/i18n'
import { toast } from '@/ui/notify'
import type { RosterComputer } from '@/util/agent-normalize'
import { armPending, clearPending } from '@/util/pending'
import { personTable } from '@/util/person-table'
import { FRAME } from '@/wire/frames'
import type { Down } from '@/wire/types'
import { blockIfNotLoggedIn, wsSendForCurrentIdentity } from './account'

type ConnUpdate = { is: 'updating'; step: string } | { is: 'failed'; reason: string } | { is: 'app-managed' }

const SILENCE_MS = 60_000
const NOTICE_MS = 4000
const UP_TO_DATE_MS = 3000

/** Computer id → how its update stands; nothing while it is idle. */
export const connUpdates = personTable<ConnUpdate>()

export async function startConnUpdate({ cloudId, name }: Pick<RosterComputer, 'cloudId' | 'name'>): Promise<void> {
  if (blockIfNotLoggedIn()) return
  if (!(await wsSendForCurrentIdentity({ type: FRAME.CONNECTOR_UPDATE, computerId: cloudId }))) return
  setUpdate(cloudId, { is: 'updating', step: 'downloading' })
  toast(t('connupd.started', { name }), NOTICE_MS)
}

export function applyConnUpdateStatus({ computerId, state = '', reason }: Down<'connector_update_status'>): void {
  if (!computerId) return
  if (state === 'app-managed') {
    setUpdate(computerId, { is: 'app-managed' })
    toast(t('connupd.app_managed'), NOTICE_MS)
  } else if (state === 'uptodate') {
    setUpdate(computerId, undefined)
    toast(t('connupd.uptodate'), UP_TO_DATE_MS)
  } else if (state === 'failed') setUpdate(computerId, { is: 'failed', reason: reason || 'failed' })
  else setUpdate(computerId, { is: 'updating', step: state })
}

/** Nothing is called outdated without a newest version to hold it against. */
export function connVerState(
  { connectorVersion, online }: Pick<RosterComputer, 'connectorVersion' | 'online'>,
  newest = '',
) {
  const [cur, latest] = [connectorVersion.trim(), newest.trim()]
  if (!latest) return { show: false }
  // A connector that runs and reports no version is older than the reporting of versions.
  if (!cur) return { show: online, known: false, outdated: online, cur, latest }
  const lead = Number.parseInt(latest, 10) - Number.parseInt(cur, 10)
  return { show: true, known: true, outdated: Number.isNaN(lead) ? cur !== latest : lead > 0, cur, latest }
}

function setUpdate(computerId: string, update: ConnUpdate | undefined): void {
  if (update) connUpdates[computerId] = update
  else delete connUpdates[computerId]
  const watchdog = `connupd:${computerId}`
  if (update?.is !== 'updating') clearPending(watchdog)
  else armPending(watchdog, SILENCE_MS, () => setUpdate(computerId, { is: 'failed', reason: 'timeout' }))
}
