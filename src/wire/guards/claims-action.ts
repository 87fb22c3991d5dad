/** Finds the sentences in which the assistant reports, as its own finished act, a change or a cancellation. */

import { isCancelClaimSentence } from './claims-action/cancel'
import { isChangeClaimSentence } from './claims-action/change'
import { sentencesOf, withoutSentences } from './claims-clause'

/** 我已经把地址改好了, "I've updated the address". */
export function claimsChanged(reply: unknown): boolean {
  return sentencesOf(reply).some(isChangeClaimSentence)
}

export function stripChangeClaims(reply: unknown): string {
  return withoutSentences(reply, isChangeClaimSentence)
}

/**
 * 已经撤回了, "I stopped the job". `gate` says that the user asked in this turn to cancel something; without it only a
 * sentence that names the speaker as the actor counts.
 */
export function claimsCancelled(reply: unknown, gate = true): boolean {
  return sentencesOf(reply).some((sentence) => isCancelClaimSentence(sentence, gate))
}
