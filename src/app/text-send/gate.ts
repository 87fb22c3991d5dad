/** What stands between every press of send and the line. Each gate speaks for itself. */

import { blockIfNoConsent, blockIfNotLoggedIn } from '../account'
import { uplinkBrain } from '../thread'
import { blockIfSessionResetPending } from './clear'
import { sendTextLine } from './line'

/** `afterConsent` runs once the user has agreed. */
export function isGated(afterConsent?: () => void): boolean {
  return blockIfNotLoggedIn() || blockIfNoConsent(afterConsent) || blockIfSessionResetPending(uplinkBrain())
}

/** An old line once more, through the same gates but past the composer. True when it is on its way. */
export async function sendTextAgain(text: string): Promise<boolean> {
  return !isGated() && sendTextLine(text)
}
