/** Wires what travels with the connection: the outbox, the choice of backend, and the watch on the hidden chat. */

import { hasAiConsent, loginStands, onAccountChange } from '@/app/account'
import { applyBackendMode, initOnboard } from '@/app/onboard'
import { markOrphanedLines } from '@/app/text-send'
import { onBackendChange } from '@/net/backend'
import { initOutbox, outboxRelease } from '@/net/outbox'
import { releaseMic } from '../audio'
import { steer } from '../blocks'
import { NVC } from '../shell'
import { root } from '../state'

/** Nothing that the user said or wrote leaves the device without login and consent. */
export const mayLeave = () => loginStands() && hasAiConsent()

export function wireLine(): void {
  initOutbox({ mayLeave, onGivenUp: markOrphanedLines })
  onAccountChange(outboxRelease)

  initOnboard({
    setActive(wanted) {
      root.active = wanted
    },
    NVC,
    stopVoice: releaseMic,
    assistantDepthKnown: () => steer.now?.assistantEffortState() !== undefined,
  })
  onBackendChange(applyBackendMode)
}
