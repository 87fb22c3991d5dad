/** For a change that was called sent: a line that is dead takes it as well. */

import { t } from '@/i18n'
import { hasArrived } from '@/net/arrival'
import { watchIdentity } from '@/util/identity'
import { setError } from './notify'

const LOST_ERROR_MS = 6000

/** Says so once it turns out that what has just been sent never arrived, and then gives true. */
export async function tellIfLost(): Promise<boolean> {
  const samePerson = watchIdentity()
  if ((await hasArrived()) || !samePerson()) return false
  setError(t('err.not_connected_send'), LOST_ERROR_MS)
  return true
}
