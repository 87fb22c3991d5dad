/** Managing the agents of a computer, and what a connector reports about that computer. */

import { stripOptional } from '../field-pick'

/** The fields of every `set_computer_agent`, whatever its action. */
export const SET_COMPUTER_AGENT_BASE = Object.freeze(['type', 'computerId', 'agentKind', 'action'] as const)
/** What each action adds. No path travels with `recover`: the connector knows the folder by its handle. */
export const SET_COMPUTER_AGENT_BY_ACTION = Object.freeze({
  add: Object.freeze(['cwd?', 'name?', 'reqId?'] as const),
  setcwd: Object.freeze(['cwd', 'instanceId?'] as const),
  remove: Object.freeze(['instanceId?'] as const),
  remove_wipe: Object.freeze(['instanceId?'] as const),
  setperm: Object.freeze(['perm', 'instanceId?'] as const),
  setlead: Object.freeze(['lead', 'instanceId'] as const),
  recover: Object.freeze(['tombId', 'reqId?'] as const),
  forget_removed: Object.freeze(['tombId'] as const),
  login: Object.freeze(['mode?'] as const),
  login_code: Object.freeze(['code'] as const),
})
export const SET_COMPUTER_AGENT_RESULT_FIELDS = Object.freeze([
  'type',
  'agentKind',
  'action',
  'ok',
  'error',
  'note',
  'instanceId',
  'reqId',
  'permDeferred',
  'computerId?',
  'url?',
  'userCode?',
] as const)
export const CONNECTOR_UPDATE_STATUS_FIELDS = Object.freeze([
  'type',
  'computerId',
  'state',
  'version',
  'reason',
] as const)

export const REMOVED_AGENT_FIELDS = Object.freeze(['tombId', 'kind', 'name', 'removedAt'] as const)
/** `maxItems` equals what a connector keeps on disk; with less, the rest could never be brought back. */
export const REMOVED_AGENTS_LIMITS = Object.freeze({ maxItems: 100, tombIdLen: 16, kindMax: 32, nameMax: 40 })

export const DESKTOP_UPDATE_FIELDS = Object.freeze(['app', 'pending', 'wait', 'waitedMin', 'lastError'] as const)
export const DESKTOP_UPDATE_LIMITS = Object.freeze({ strMax: 32, waitedMinMax: 525_600 })

export const OS_PERMS_FIELDS = Object.freeze(['mic', 'screen', 'accessibility'] as const)
/** The empty text means "could not be read", which is not "off". */
export const OS_PERMS_VALUES = Object.freeze(['on', 'off', ''] as const)

const FNV_OFFSET_BASIS = 0x811c9dc5
const SECOND_OFFSET_BASIS = 0x7fffffff
const FNV_PRIME = 0x01000193

/** The plain field names that the cloud forwards with `action`; the base alone for an action it does not know. */
export function forwardWhitelist(action: unknown): string[] {
  const extra = Object.entries(SET_COMPUTER_AGENT_BY_ACTION).find(([name]) => name === action)?.[1] ?? []
  return [...SET_COMPUTER_AGENT_BASE, ...extra.map(stripOptional)]
}

/** The handle that stands for a removed agent, so that its path stays on the computer. An identifier, not a secret. */
export function tombIdOf(kind: string, realCwd: string): string {
  const key = `${kind}\n${realCwd}`
  return fnv1a(key, FNV_OFFSET_BASIS) + fnv1a(key, SECOND_OFFSET_BASIS)
}

/** Over UTF-16 code units, not bytes: every end gets the same digits without an encoder. */
function fnv1a(key: string, basis: number): string {
  let state = basis
  for (let i = 0; i < key.length; i++) state = Math.imul(state ^ key.charCodeAt(i), FNV_PRIME)
  return (state >>> 0).toString(16).padStart(8, '0')
}
