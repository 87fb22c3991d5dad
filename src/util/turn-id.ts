/** What a turn's id says about it. */

import type { TurnId } from '@/wire/types'

/** The reply that a turn belongs to: "12.1" is a later segment of turn 12. */
export function rootTurn(turn: TurnId | undefined): string {
  return String(turn ?? '').replace(/\..*/s, '')
}

/** A few words that bridge a wait. They are played, and no part of the conversation. */
export function isFiller(turn: TurnId): boolean {
  return String(turn).startsWith('flr')
}
