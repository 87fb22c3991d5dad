/** The service as a person's own server, which hosts members. Only a device in the local mode is heard. */

import { asRecord, asText } from '@/util/read'
import { FRAME } from '@/wire/frames'
import type { BackendType, DiscoveredAgent, MemberConfig } from '@/wire/types'
import { announceDashboard } from './dashboard'
import { maskOf } from './own-key'
import type { Fields } from './service'
import { threadSettings } from './settings'
import { announce, type Line } from './socket/line'
import { ASSISTANT, threadNamed, threadsOf } from './store'

const BACKEND_TYPES: BackendType[] = ['claude-sub', 'claude-token', 'anthropic-api']
const MEMBER_ID = /^[a-z0-9_-]+$/

const INSTALLED: DiscoveredAgent[] = [
  { id: 'claude', name: 'Claude Code', emoji: '💻', version: '2.1', support: 'native', self: 'You write code.' },
  { id: 'codex', name: 'Codex', support: 'sidecar', hint: 'Start its sidecar first.' },
  { id: 'aider', name: 'Aider' },
]

export const memberHandlers = {
  [FRAME.ADD_BRAIN]: local(addMember),
  [FRAME.UPDATE_BRAIN]: local(updateMember),
  [FRAME.REMOVE_BRAIN]: local(removeMember),
  [FRAME.GET_BRAIN_CONFIG]: local(sendConfig),
  [FRAME.DISCOVER_AGENTS]: local(({ send }) => send({ type: FRAME.AGENTS_DISCOVERED, agents: INSTALLED })),
  [FRAME.SET_BACKEND]: local(setBackend),
}

/** On one's own server the assistant has an engine like any member. */
export function welcomeLocalDevice(line: Line): void {
  if (isLocal(line)) line.account.backends[ASSISTANT] ??= { current: 'claude-sub' }
}

function isLocal({ wantsWork }: Line): boolean {
  return !wantsWork
}

function local(handler: (line: Line, frame: Fields) => void): typeof handler {
  return (line, frame) => isLocal(line) && handler(line, frame)
}

function addMember({ account, send }: Line, { brain }: Fields): void {
  const spec = asRecord(brain)
  const id = asText(spec.id)
  if (!MEMBER_ID.test(id) || threadsOf(account).includes(threadNamed(id))) {
    send({ type: FRAME.ERROR, where: FRAME.ADD_BRAIN, msg: 'That id cannot be had.' })
    return
  }
  const member = patched({ isLocal: !spec.endpoint, hasToken: false }, spec)
  account.members.set(id, member)
  account.backends[id] = { current: 'claude-sub', remote: !member.isLocal }
  send({ type: FRAME.BRAIN_ADDED, brain: { id, name: member.name } })
  announce(account, threadSettings(account, id))
  announceDashboard(account)
}

function updateMember({ account, send }: Line, { brain, patch }: Fields): void {
  const member = account.members.get(asText(brain))
  if (!member) return
  account.members.set(asText(brain), patched(member, asRecord(patch)))
  send({ type: FRAME.BRAIN_UPDATED })
  announceDashboard(account)
}

/** Its conversation stays. */
function removeMember({ account, send }: Line, { brain }: Fields): void {
  if (!account.members.delete(asText(brain))) return
  delete account.backends[asText(brain)]
  send({ type: FRAME.BRAIN_REMOVED })
  announceDashboard(account)
}

function sendConfig({ account, send }: Line, { brain }: Fields): void {
  const config = account.members.get(asText(brain))
  if (config) send({ type: FRAME.BRAIN_CONFIG, brain: asText(brain), config })
}

function setBackend({ account }: Line, { brain, backendType, secret, baseUrl }: Fields): void {
  const thread = threadNamed(brain)
  const backend = account.backends[thread]
  const type = BACKEND_TYPES.find((known) => known === backendType)
  if (!backend || !type) return
  if (type !== 'claude-sub') {
    const mask = secret ? maskOf(asText(secret)) : backend.slots?.[type]?.mask
    if (!mask) return
    backend.slots = { ...backend.slots, [type]: { set: true, mask, baseUrl: asText(baseUrl) || undefined } }
  }
  backend.current = type
  announce(account, threadSettings(account, thread))
}

/** Of a token only the fact is kept. */
function patched(member: MemberConfig, patch: Fields): MemberConfig {
  const next = { ...member, ...(asText(patch.token) && { hasToken: true }) }
  for (const field of ['name', 'self', 'cwd', 'endpoint'] as const) {
    if (field in patch) next[field] = asText(patch[field])
  }
  return next
}
