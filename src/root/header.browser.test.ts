import { beforeEach, expect, test } from 'vitest'
import { initHeadStatus } from '@/app/head-status'
import { setActiveBrain } from '@/app/thread'
import { initChatHeadEdit } from '@/ui/chat-head-edit'
import { bindField } from '@/ui/composer/field'
import { byId, h } from '@/ui/dom'
import { initBrainName } from '@/util/brain-name'
import { fileAgentRow } from './dashboard/caches'
import { updateBrainModel, updateBrainName } from './header'
import { getAgentName } from './roster'
import { modelSelByBrain, replyBooks, root } from './state'

const ROW = {
  agentId: 'a',
  online: true,
  name: 'Ada',
  agentKind: 'codex',
  cwd: '/code/shop',
  perm: 'readonly',
  selectedModel: 'big',
}

beforeEach(() => {
  const nothing = () => {}
  const ids = ['log', 'brainname', 'avatar', 'brainmodel', 'chat-head-config', 'chat-head-summary']
  document.body.replaceChildren(...ids.map((id) => h('div', { id })))
  const titleEl = byId('brainname')
  bindField(h('textarea'))
  initBrainName({ getDash: () => root.dash, getDashAgents: () => root.dashAgents, getAgentName })
  initChatHeadEdit({
    titleEl,
    nameRowEl: h('div'),
    settingsKey: h('button'),
    openSettings: nothing,
    getOpenAgent: () => undefined,
    onRename: nothing,
  })
  initHeadStatus({
    condotEl: h('i'),
    statusEl: h('div'),
    brainnameEl: titleEl,
    books: replyBooks,
    agentStatusOf: () => undefined,
    callStatusText: () => '',
    userTalks: () => false,
    voiceGoesOn: () => true,
    replySounds: () => false,
    onActivity: nothing,
    onConnChange: nothing,
  })
  setActiveBrain('agent:a')
})

/** The header after a dashboard with this row. */
function headerFor(change: object): string {
  const row = JSON.parse(JSON.stringify({ ...ROW, ...change }))
  root.dash = { type: 'dashboard' }
  root.dashAgents = [row]
  fileAgentRow(row)
  updateBrainName()
  return document.body.innerHTML
}

test.each([
  { name: 'Bea' },
  { agentKind: 'claude-code' },
  { cwd: '/code/blog' },
  { perm: 'full' },
  { permTier: 'net' },
  { selectedModel: 'small' },
  { online: false },
])('the header follows a dashboard that changes only %j', (change) => {
  const before = headerFor({})
  expect(headerFor(change)).not.toBe(before)
})

test('a model that came between two equal dashboards gives way to the second', () => {
  headerFor({})
  modelSelByBrain['agent:a'] = 'small'
  updateBrainModel()
  headerFor({})
  expect(byId('brainmodel').textContent).toBe('big')
})
