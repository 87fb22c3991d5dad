/*
 * Checks whom the app takes to be thinking, which agent a thread stands for, and when the thinking
 * is handed over. Each test files a dashboard through `receive`, sets the open thread where it
 * matters, then asks the lookups or reads the frames given to the spied `wsSendConfirmed`.
 * Dashboard and open thread are shared module state, hence the reset before each test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { setAccount } from '@/app/account'
import { showOnboarding } from '@/app/onboard'
import { setActiveBrain } from '@/app/thread'
import { wsSendConfirmed } from '@/net/ws'
import { agentRowsOf } from '@/util/agent-normalize'
import { initBrainName } from '@/util/brain-name'
import { runWipeStep } from '@/util/wipe'
import { fileAgentRow } from './dashboard/caches'
import { bindNewLocalBrain, checkPendingLocalBrain, setAssistantBrain } from './delegation'
import {
  agentCtxOfBrain,
  agentUnavailNow,
  effortCapsNow,
  loginRowOf,
  modelSwitchApplies,
  topBarBrainKey,
} from './open-agent'
import { getAgentName } from './roster'
import { root } from './state'

vi.mock('@/net/ws', { spy: true })
vi.mock('@/app/onboard', { spy: true })

const send = vi.mocked(wsSendConfirmed).mockResolvedValue(true)
vi.mocked(showOnboarding).mockReturnValue()

/**
 * `effort` names no default, which `effortCapsNow` must report as null, and the list of surfaces
 * holds an entry that is not text.
 */
const NOVA = {
  agentId: 'nova',
  agentKind: 'codex',
  capabilities: { unavailable: ['quota', 7], effort: { supported: ['low'] } },
}

/**
 * The JSON round trip gives each dashboard its own copy, so nothing done to it can change `NOVA`
 * for a later test. The check for an awaited agent comes last, when the new rows are filed.
 */
function receive(agents: object[], fields: object = {}): void {
  root.dash = JSON.parse(JSON.stringify({ computers: [{ computerId: 'mac', online: false, agents }], ...fields }))
  root.dashAgents = agentRowsOf(root.dash)
  root.dashAgents.forEach(fileAgentRow)
  checkPendingLocalBrain()
}

beforeEach(() => {
  vi.useFakeTimers()
  // Clears the recorded calls only; the resolved `true` stays.
  send.mockClear()
  runWipeStep('dashboard')
  setAccount({ email: 'a@uvra.test', verified: true })
  setActiveBrain('assistant')
  // Getters, because `receive` replaces both objects: values passed here would go stale.
  initBrainName({ getDash: () => root.dash, getDashAgents: () => root.dashAgents, getAgentName })
})
afterEach(() => vi.useRealTimers())

// With nova delegated, the assistant's surfaces are looked up under `agent:nova`, but its depths
// under `assistant`, where none are filed. Opening otto ends the detour, though the delegation
// still stands.
test("the surfaces follow whoever does the thinking, the depths stay the open thread's", () => {
  receive([NOVA], { assistantBrain: null })
  expect(agentUnavailNow('quota')).toBe(false)
  receive([NOVA], { assistantBrain: { agentId: 'nova' } })
  expect([agentUnavailNow('quota'), agentUnavailNow('usage'), effortCapsNow()]).toEqual([true, false, null])
  setActiveBrain('agent:nova')
  expect(effortCapsNow()).toEqual({ supported: ['low'], default: null })
  setActiveBrain('agent:otto')
  expect(agentUnavailNow('quota')).toBe(false)
})

// The roster is empty throughout: the key comes from the open thread or the delegated id alone,
// with no row needed.
test.each([
  ['agent:otto', 'list', null, 'assistant'],
  ['agent:otto', 'list', { agentId: 'nova' }, 'agent:nova'],
  ['agent:otto', 'chat', null, 'agent:otto'],
  ['agent:otto', 'chat', { agentId: 'nova' }, 'agent:otto'],
  ['assistant', 'chat', { agentId: 'nova' }, 'agent:nova'],
])('in %s, on the %s, delegated %o: the top bar speaks for %s', (open, screen, assistantBrain, key) => {
  setActiveBrain(open)
  document.body.dataset.screen = screen
  receive([], { assistantBrain })
  expect(topBarBrainKey()).toBe(key)
})

test('an agent is found with its computer, and is offline with it', () => {
  receive([NOVA, { agentId: 'ada', agentKind: 'aider' }])
  // A bare id is not a thread, so `ada` without its prefix finds nothing.
  expect([agentCtxOfBrain('agent:ada')?.computer.computerId, agentCtxOfBrain('ada')]).toEqual(['mac', undefined])
  expect([loginRowOf('nova')?.online, loginRowOf('gone')]).toEqual([false, undefined])
  // Only nova passes: the assistant is no agent thread, ada's kind has no model family, and
  // `agent:gone` has no row.
  expect(['assistant', 'agent:nova', 'agent:ada', 'agent:gone'].filter(modelSwitchApplies)).toEqual(['agent:nova'])
})

test('the thinking goes back to the cloud with no agent named', () => {
  setAssistantBrain('')
  expect(send.mock.calls).toEqual([[{ type: 'set_assistant_brain', agentId: null }]])
})

// The wait includes its last millisecond: 90,000 still counts, 90,001 does not. The third case
// waits 0 ms, so only the absent `assistantBrain` field can explain its silence.
test.each([
  ['in time', 90_000, { assistantBrain: null }, ['new']],
  ['too late', 90_001, { assistantBrain: null }, []],
  ['on a cloud that cannot delegate', 0, {}, []],
])('an awaited agent that comes %s', (_, ms, fields, adopted) => {
  receive([NOVA], fields)
  bindNewLocalBrain('mac')
  receive([NOVA], fields)
  vi.advanceTimersByTime(ms)
  receive([NOVA, { agentId: 'new' }], fields)
  // The same roster again must not send a second request.
  receive([NOVA, { agentId: 'new' }], fields)
  expect(send.mock.calls).toMatchObject(adopted.map((agentId) => [{ agentId }]))
})
