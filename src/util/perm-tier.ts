/** How far an agent may act on its own: four tiers, and the three older levels that connectors still report. */

import { asText } from './read'
import { table } from './table'

/** Least access first. */
export const TIER_LEVELS = ['read', 'scoped-write', 'net', 'full'] as const

export type Tier = (typeof TIER_LEVELS)[number]

const TIER_OF_WORD = table<Tier>({
  read: 'read',
  'scoped-write': 'scoped-write',
  net: 'net',
  full: 'full',
  readonly: 'read',
  workspace: 'net',
})

export function normPerm(value: unknown): 'readonly' | 'workspace' | 'full' {
  return value === 'readonly' || value === 'full' ? value : 'workspace'
}

export function canonTier(value: unknown): Tier {
  return knownTier(value) || 'net'
}

const TIER_KEYS = { read: 'perm.read', 'scoped-write': 'perm.scoped', net: 'perm.net', full: 'perm.full' } as const

export function tierKey(tier: Tier) {
  return TIER_KEYS[tier]
}

/** For places that must show a tier. */
export function tierOfEmp(row: { permTier?: string; perm?: string } | undefined): Tier {
  return canonTier(row?.permTier || row?.perm)
}

/** Only what the computer really reported, so it needs the dashboard's own row: the roster's has defaults filled in. */
export function tierOfEmpStrict(row: { permTier?: string; perm?: string }): Tier | '' {
  return knownTier(row.permTier || row.perm)
}

function knownTier(value: unknown): Tier | '' {
  return TIER_OF_WORD[asText(value).trim().toLowerCase()] ?? ''
}
