import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { buildAssistantModel, type RosterAgent, type RosterComputer } from '@/util/agent-normalize'
import { createChatList } from './chatlist'
import type { ListFacts } from './chatlist/model'
import { h } from './dom'
import { markUnseen, resetUnseen } from './unseen'

const onPick = vi.fn()
const onRename = vi.fn()
let el: HTMLElement
let facts: ListFacts
let render: () => void

function roster(...names: string[]) {
  const agents = names.map((name) => ({ agentId: name[0], name, agentKind: 'codex', cwd: `/code/${name[0]}` }))
  facts.computers = buildAssistantModel(JSON.parse(JSON.stringify({ computers: [{ name: 'Mac', agents }] }))).computers
  render()
}

function find(selector: string): HTMLElement {
  const found = el.querySelector<HTMLElement>(selector)
  if (!found) throw new Error(`no ${selector}`)
  return found
}

const nameOfA = () => find('[data-k="agent:A"] .nmtxt')
const editor = () => el.querySelector('input')
const press = (init: KeyboardEventInit) => editor()?.dispatchEvent(new KeyboardEvent('keydown', init))
const point = (type: string, init: PointerEventInit) =>
  nameOfA().dispatchEvent(new PointerEvent(type, { bubbles: true, detail: 1, ...init }))

function typeInEditor(text: string) {
  find('[data-k="agent:A"]').dispatchEvent(new KeyboardEvent('keydown', { key: 'F2' }))
  Object.assign(find('input'), { value: text })
}

beforeEach(() => {
  vi.useFakeTimers()
  vi.clearAllMocks()
  el = document.body.appendChild(h('section'))
  facts = {
    computers: [],
    activeBrain: 'assistant',
    line: { state: 'connected', text: '' },
    liveOf: () => undefined,
    bgOf: () => undefined,
  }
  render = createChatList({ el, getFacts: () => facts, onPick, onRename })
  roster('Atlas', 'Nova')
})
afterEach(() => {
  el.remove()
  vi.useRealTimers()
})

test('a row keeps its element and the focus while everything around and in it changes', () => {
  const row = find('[data-k="agent:A"]')
  row.focus()
  facts.liveOf = () => ({ busy: true, startedAt: Date.now() - 96_000 })
  roster('Zed', 'Ada', 'Zed')
  expect(document.activeElement).toBe(row)
  expect(row.textContent).toBe('AdaWorking 1:36 · Mac · A')
  expect([...el.querySelectorAll('.nmtxt')].map((name) => name.textContent)).toEqual([
    'Cloud Assistant',
    'Zed',
    'Ada',
    'Zed',
  ])
})

test('a clock goes on whatever a translator has made of its words', async () => {
  vi.useRealTimers()
  facts.liveOf = () => ({ busy: true, startedAt: Date.now() - 96_000 })
  roster('Ada')
  const clock = find('[data-since]')
  clock.replaceChildren(h('span', null, 'Arbeitet'))
  await expect.poll(() => clock.textContent).toMatch(/^Working 1:/)
})

const change = (fields: Partial<RosterAgent>) => () => Object.assign(facts.computers[0]?.agents[0] ?? {}, fields)
const changeComputer = (fields: Partial<RosterComputer>) => () => Object.assign(facts.computers[0] ?? {}, fields)
const work = (startedAt: number) => () => Object.assign(facts, { liveOf: () => ({ busy: true, startedAt }) })
const background = (since: number) => () => Object.assign(facts, { bgOf: () => ({ n: 1, since }) })

test('every single fact that the list shows draws it again', () => {
  const resets = new Date(Date.now() + 5000).toISOString()
  const steps = {
    name: change({ name: 'Ada' }),
    engine: change({ agentKind: 'aider' }),
    project: change({ cwd: '/code/films' }),
    quota: change({ quota: { fiveHour: { util: 100, resets } } }),
    "the quota's reset": () => vi.advanceTimersByTime(5000),
    'a notice': () => markUnseen('agent:A', true),
    'a reply': () => markUnseen('agent:A'),
    "the assistant's reply": () => markUnseen('assistant'),
    'background work': background(0),
    'its start': background(1),
    login: change({ loginTrouble: { at: 1, kind: 'never' } }),
    'its kind': change({ loginTrouble: { at: 1, kind: 'expired' } }),
    work: work(0),
    'a new turn': work(2),
    'the open thread': () => Object.assign(facts, { activeBrain: 'agent:A' }),
    'the line': () => Object.assign(facts.line, { state: 'connecting' }),
    'its words': () => Object.assign(facts.line, { text: 'Connecting…' }),
    'the agent going': change({ online: false }),
    'its id': change({ agentId: 'B' }),
    "the computer's name": changeComputer({ name: 'Studio' }),
    "the computer's id": changeComputer({ computerId: 'studio' }),
    'the computer going': changeComputer({ online: false }),
  }
  for (const [fact, step] of Object.entries(steps)) {
    const before = el.outerHTML
    step()
    render()
    expect(el.outerHTML, fact).not.toBe(before)
  }
  resetUnseen()
})

test.each([
  ['Enter', ' New  name ', () => press({ key: 'Enter' }), [['A', 'Atlas', 'New name']]],
  [
    'a press elsewhere',
    'New',
    () => document.body.dispatchEvent(new PointerEvent('pointerdown')),
    [['A', 'Atlas', 'New']],
  ],
  ['Escape', 'New', () => press({ key: 'Escape' }), []],
  ['Enter on nothing', '  ', () => press({ key: 'Enter' }), []],
  ['the agent leaving', 'New', () => roster('Nova'), []],
])('an edit ended by %s', (_, text, end, renames) => {
  typeInEditor(text)
  end()
  expect([editor(), onRename.mock.calls]).toEqual([null, renames])
})

test("an open editor holds the list still, also through an input method's Enter", () => {
  typeInEditor('新')
  press({ key: 'Enter', isComposing: true })
  roster('Atlas', 'Zed')
  expect([editor()?.value, el.textContent.includes('Zed')]).toEqual(['新', false])
  press({ key: 'Escape' })
  expect(el.textContent).toContain('Zed')
})

test.each([
  ['a tap opens the chat at once', 'touch', 100, 0, { picks: [1, 1], edits: false }],
  ['a long press edits and opens nothing', 'touch', 500, 0, { picks: [0, 0], edits: true }],
  ['a finger that moves does not edit', 'touch', 500, 11, { picks: [1, 1], edits: false }],
  ['a mouse click waits for a second one', 'mouse', 600, 0, { picks: [0, 1], edits: false }],
])('on a name, %s', (_, pointerType, ms, clientX, outcome) => {
  point('pointerdown', { pointerType })
  point('pointermove', { pointerType, clientX })
  vi.advanceTimersByTime(ms)
  point('pointerup', { pointerType })
  point('click', { pointerType })
  const atOnce = onPick.mock.calls.length
  vi.advanceTimersByTime(500)
  expect({ picks: [atOnce, onPick.mock.calls.length], edits: editor() !== null }).toEqual(outcome)
})
