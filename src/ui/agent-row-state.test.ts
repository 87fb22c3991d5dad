import { expect, test } from 'vitest'
import { type AgentFacts, quotaOut, rowState } from './agent-row-state'

const NOW = Date.parse('2030-01-02T00:00Z')
const spent = { util: 100, resets: '2030-01-03T00:00Z' }

test('each fact outranks those after it', () => {
  const facts: AgentFacts = { online: true }
  const seen = [rowState(facts, NOW)]
  const rising: Partial<AgentFacts>[] = [
    { quota: { fiveHour: spent } },
    { unread: true },
    { bg: { n: 1, since: 5 } },
    { loginTrouble: { kind: 'expired' } },
    { live: { busy: true, startedAt: 9 } },
    { online: false },
  ]
  for (const fact of rising) seen.push(rowState(Object.assign(facts, fact), NOW))
  expect(seen.map(({ k, since }) => `${k} ${since}`)).toEqual([
    'idle 0',
    'quota 0',
    'done 0',
    'run 5',
    'stuck 0',
    'run 9',
    'off 0',
  ])
})

test.each([
  ['both windows', { sevenDay: spent, fiveHour: spent }, 'week'],
  ['a week that was reset since', { sevenDay: { util: 100, resets: '2030-01-01T00:00Z' }, fiveHour: spent }, '5h'],
  ['no readable reset', { fiveHour: { util: 100, resets: 'soon' } }, '5h'],
  ['nearly', { fiveHour: { ...spent, util: 99.9 } }, undefined],
])('out of quota: %s', (_, quota, win) => {
  expect(quotaOut(quota, NOW)?.win).toBe(win)
})
