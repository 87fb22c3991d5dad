/** Managing the agents of a computer, and what a connector reports about that computer. */

import { stripOptional } from '../field-pick'
import { frozen } from '../frozen'

/** The fields of every `set_computer_agent`, whatever its action. */
export const SET_COMPUTER_AGENT_BASE = frozen(['type', 'computerId', 'agentKind', 'action'])
/** What each action adds. No path travels with `recover`: the connector knows the folder by its handle. */
export const SET_COMPUTER_AGENT_BY_ACTION = frozen({
  add: frozen(['cwd?', 'name?', 'reqId?']),
  setcwd: frozen(['cwd', 'instanceId?']),
  remove: frozen(['instanceId?']),
  remove_wipe: frozen(['instanceId?']),
  setperm: frozen(['perm', 'instanceId?']),
  setlead: frozen(['lead', 'instanceId']),
  recover: frozen(['tombId', 'reqId?']),
  forget_removed: frozen(['tombId']),
  login: frozen(['mode?']),
  login_code: frozen(['code']),
})
export const SET_COMPUTER_AGENT_RESULT_FIELDS = frozen([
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
])
export const CONNECTOR_UPDATE_STATUS_FIELDS = frozen(['type', 'computerId', 'state', 'version', 'reason'])

export const REMOVED_AGENT_FIELDS = frozen(['tombId', 'kind', 'name', 'removedAt'])
/** `maxItems` equals what a connector keeps on disk; with less, the rest could never be brought back. */
export const REMOVED_AGENTS_LIMITS = frozen({ maxItems: 100, tombIdLen: 16, kindMax: 32, nameMax: 40 })

export const DESKTOP_UPDATE_FIELDS = frozen(['app', 'pending', 'wait', 'waitedMin', 'lastError'])
export const DESKTOP_UPDATE_LIMITS = frozen({ strMax: 32, waitedMinMax: 525_600 })

export const OS_PERMS_FIELDS = frozen(['mic', 'screen', 'accessibility'])
/** The empty text means "could not be read", which is not "off". */
export const OS_PERMS_VALUES = frozen(['on', 'off', ''])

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
