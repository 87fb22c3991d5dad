/** What a computer's connector does on request: it changes its agents, signs an engine in, and updates itself. */

import { sanAgentName } from '@/util/agent-label'
import { canonTier } from '@/util/perm-tier'
import { asText } from '@/util/read'
import { setComputerAgentPayload } from '@/wire/builders'
import { FRAME } from '@/wire/frames'
import type { AgentRow, ComputerRow, Down } from '@/wire/types'
import { announceDashboard, LATEST_CONNECTOR } from './dashboard'
import { newAgent } from './demo/cast'
import type { Fields } from './service'
import { announce, type Line } from './socket/line'
import { type Account, agentsOf, threadOfAgent } from './store'
import { stopThread } from './turns'
import type { Turn } from './turns/turn'

type Request = NonNullable<ReturnType<typeof setComputerAgentPayload>>
type Outcome = Omit<Down<'set_computer_agent_result'>, 'type' | 'agentKind' | 'action'>

const LOGIN_OPENS_MS = 1000
const LOGIN_DONE_MS = 5000
const UPDATE_STEP_MS = 1500

export function setComputerAgent({ account, send }: Line, frame: Fields): void {
  const request = setComputerAgentPayload(frame)
  if (!request) return
  const { computerId, agentKind, action } = request
  const computer = computerNamed(account, computerId)
  if (!computer?.online) {
    send({ type: FRAME.ERROR, where: FRAME.SET_COMPUTER_AGENT, msg: 'That computer is offline.' })
    return
  }
  const answer = (outcome: Outcome) => {
    const reqId = asText(frame.reqId) || undefined
    announce(account, { type: FRAME.SET_COMPUTER_AGENT_RESULT, computerId, agentKind, action, reqId, ...outcome })
    announceDashboard(account)
  }
  if (action === 'login') signIn(account, computer, agentKind, answer)
  else answer(changeAgents(account, computer, request))
}

export function updateConnector({ account, send }: Line, { computerId }: Fields): void {
  const computer = computerNamed(account, computerId)
  if (!computer) {
    send({ type: FRAME.ERROR, where: FRAME.CONNECTOR_UPDATE, msg: 'There is no such computer.' })
    return
  }
  const status = { type: FRAME.CONNECTOR_UPDATE_STATUS, computerId: computer.computerId }
  const tell = (state: string) => announce(account, { ...status, state, version: computer.connectorVersion })
  if (!computer.online) announce(account, { ...status, state: 'failed', reason: 'offline' })
  else if (computer.appManaged) tell('app-managed')
  else {
    tell('downloading')
    account.clock.after(UPDATE_STEP_MS, () => tell('restarting'))
    account.clock.after(2 * UPDATE_STEP_MS, () => {
      computer.connectorVersion = LATEST_CONNECTOR
      tell('uptodate')
      announceDashboard(account)
    })
  }
}

/** The service speaks for an agent whose engine is signed out. */
export function signedOut({ say }: Turn): void {
  say('My sign-in has expired. Tap “Sign in again” above, then send that once more.', { sys: 1 })
}

function computerNamed(account: Account, computerId: unknown): ComputerRow | undefined {
  return account.computers.find((computer) => computer.computerId === computerId)
}

/** Somebody at that computer clicks "Authorize" after a few seconds. */
function signIn(account: Account, computer: ComputerRow, kind: string, answer: (outcome: Outcome) => void): void {
  account.clock.after(LOGIN_OPENS_MS, () => answer({ ok: true, note: 'login_opened' }))
  account.clock.after(LOGIN_DONE_MS, () => {
    for (const agent of computer.agents.filter(({ agentKind }) => agentKind === kind)) {
      delete agent.loginTrouble
      agent.quota = { ...agent.quota, ageMs: 0 }
    }
    answer({ ok: true, note: 'login_ok' })
  })
}

function changeAgents(account: Account, computer: ComputerRow, request: Request): Outcome {
  const ofKind = computer.agents.filter(({ agentKind }) => agentKind === request.agentKind)
  if (request.action === 'add') return addAgent(account, computer, ofKind, request)

  const named = 'instanceId' in request ? request.instanceId : undefined
  const agent = ofKind.find(({ instanceId }) => !named || instanceId === named)
  if (!agent) return { ok: false, instanceId: named, error: 'This computer has no such agent.' }
  const done = { ok: true, instanceId: agent.instanceId }
  switch (request.action) {
    case 'setperm':
      agent.permTier = canonTier(request.perm)
      return { ...done, ...(agent.busy && { permDeferred: true }) }
    case 'setcwd':
      agent.cwd = request.cwd
      return { ...done, note: `${agent.name} now works in ${request.cwd}` }
    case 'remove':
    case 'remove_wipe':
      stopThread(account, threadOfAgent(agent))
      computer.agents = computer.agents.filter((other) => other !== agent)
      return { ...done, note: `${agent.name} was removed` }
    default:
      return { ...done, ok: false }
  }
}

function addAgent(account: Account, computer: ComputerRow, ofKind: AgentRow[], request: Request & { action: 'add' }) {
  const instanceId = String(Math.max(0, ...ofKind.map((agent) => Number(agent.instanceId) || 0)) + 1)
  const name = sanAgentName(asText(request.name)) || 'New agent'
  let agentId = `${computer.computerId}-${request.agentKind}-${instanceId}`
  while (agentsOf(account).some((agent) => agent.agentId === agentId)) agentId += '-2'
  const cwd = asText(request.cwd) || `/code/${agentId}`
  computer.agents.push({ ...newAgent(name, request.agentKind), agentId, instanceId, cwd })
  return { ok: true, instanceId, note: `${name} was added` }
}
