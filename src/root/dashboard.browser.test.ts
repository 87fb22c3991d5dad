import { expect, test, vi } from 'vitest'
import { frames, initBrainSettings, replayBrainSettings } from '@/app/brain-settings'
import { setActiveBrain } from '@/app/thread'
import { initBrainName, threadTitle } from '@/util/brain-name'
import { onThreadCleared } from '@/util/thread-cleared'
import { applyServerResetEpoch, runDash } from './dashboard'
import { fileAccountFigures, fileAgentRow } from './dashboard/caches'
import { getAgentName, modelOf } from './roster'
import { modelSelByBrain, quotaByBrain, root, slashByBrain } from './state'

const fromWire = (value: unknown) => JSON.parse(JSON.stringify(value))

test('a field that a row leaves out keeps its value, except for the default model', () => {
  const file = (fields: object) => fileAgentRow(fromWire({ agentId: 'a', ...fields }))
  file({
    quota: { plan: 'max' },
    selectedModel: 'big',
    usage: { model: 'last run' },
    capabilities: { model: { defaultModel: 'usual' } },
  })
  file({ capabilities: { model: { defaultModel: 'usual' } } })
  expect([modelOf('agent:a'), quotaByBrain['agent:a']]).toEqual(['big', { plan: 'max' }])
  file({ selectedModel: '', quota: null, capabilities: { model: { defaultModel: 'usual' } } })
  expect([modelOf('agent:a'), quotaByBrain['agent:a']]).toEqual(['usual', null])
  file({})
  expect(modelOf('agent:a')).toBe('')
})

test.each([
  [{ quota: { plan: 'own' } }, 'own'],
  [{ quota: { plan: 'own', kind: 'sub' } }, undefined],
  [{ quota: { plan: 'own', uni: { scope: 'agent' } } }, undefined],
  [{ quota: { plan: 'other' }, quotaAccount: { plan: 'own' } }, 'own'],
])("the account's quota in %j", (dash, plan) => {
  fileAccountFigures(fromWire(dash))
  expect(quotaByBrain.assistant?.plan).toBe(plan)
})

test('an agent that has gone goes by the name and the folder that it had last', () => {
  initBrainName({ getDash: () => root.dash, getDashAgents: () => root.dashAgents, getAgentName })
  const receive = (...agents: object[]) => runDash(fromWire({ type: 'dashboard', agents }))
  receive({ agentId: 'a', name: 'Ann', cwd: '/code/books' })
  expect(threadTitle('agent:a')).toBe('Ann · books')
  receive({ agentId: 'a', name: 'Bea', cwd: '/code/films' })
  receive()
  expect(threadTitle('agent:a')).toBe('Bea · films')
})

test('a reset clears its thread once', () => {
  const cleared = vi.fn()
  onThreadCleared(cleared)
  const epochs = [0, -3, 1.5, 2 ** 53, 5, 5, 4]
  expect(epochs.filter((epoch) => applyServerResetEpoch('assistant', epoch))).toEqual([5])
  expect(cleared.mock.calls).toEqual([['assistant']])
})

test("another thread's settings wait for it, and then confirm nothing and choose no model", () => {
  const applySpeakSettings = vi.fn()
  const nothing = () => {}
  initBrainSettings({
    slashByBrain,
    modelSelByBrain,
    applySpeakSettings,
    applyServerEffort: nothing,
    applyServerVoice: nothing,
    renderEngine: () => {},
    onModelEcho: nothing,
    slashRefresh: nothing,
  })
  const frame = fromWire({ type: 'brain_settings', brain: 'agent:b', speak: false, model: 'old' })
  frames.brain_settings?.(frame)
  setActiveBrain('agent:b')
  replayBrainSettings()
  expect([applySpeakSettings.mock.calls, modelOf('agent:b')]).toEqual([[[frame, false]], ''])
  frames.brain_settings?.(frame)
  expect([applySpeakSettings.mock.lastCall, modelOf('agent:b')]).toEqual([[frame, true], 'old'])
})
