/** Tells the pairing sheet, when it is there, whether the computer has come. */

import { t } from '@/i18n'
import { setText } from '@/ui/dom'
import { asText } from '@/util/read'
import { onWipe } from '@/util/wipe'
import type { Dashboard } from '@/wire/types'

export function renderLocalAgent(computer: Dashboard['localAgent']): void {
  const status = document.getElementById('ob_pairstat')
  const done = document.getElementById('ob_pair_done')
  if (!status || !done) return
  const online = Boolean(computer?.online)
  const name = asText(computer?.name) || t('list.mycomputer')
  setText(status, online ? t('pair.connected', { name }) : t('pair.testing'))
  status.classList.toggle('ok', online)
  setText(done, t(online ? 'pair.done_connected' : 'pair.done'))
}

onWipe('roster', () => renderLocalAgent(undefined))
