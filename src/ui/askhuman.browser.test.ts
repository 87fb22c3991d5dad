import { beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { frame, holdSend, pass, tap, textsOf, wipe, world } from '../../tests/support/agent-page'
import { dropAsk, expireStaleAsks, initAskHuman, pushAsk, syncAsks } from './askhuman'
import { byId, h } from './dom'
import { initNotify } from './notify'

const line = vi.hoisted(() => ({ stands: false }))
vi.mock('@/net/conn-epoch', () => ({ connAccepted: () => line.stands }))

const ALLOW = '[data-allow="1"]'
const toast = h('div')
initNotify(toast, h('div'))
initAskHuman()

beforeEach(() => {
  line.stands = false
  toast.textContent = ''
})

const ask = (reqId: string, more?: object) => pushAsk(frame('ultra_ask_human', { reqId, question: reqId, ...more }))
const shown = () => textsOf('.ah-line, .ah-more:not(:empty)')
const answered = () => world.sent.map((sent) => 'reqId' in sent && sent.reqId)

test('a tap answers no question that has just come, nor the next one in its place', async () => {
  const key = () => document.querySelector<HTMLElement>(ALLOW)
  ask('a')
  ask('b')
  for (const reqId of ['a', 'b']) {
    const before = answered()
    await pass(599)
    key()?.click()
    expect([answered(), key()?.ariaDisabled]).toEqual([before, 'true'])
    await pass(1)
    key()?.click()
    await pass(0)
    expect(answered()).toEqual([...before, reqId])
  }
})

test('a question under a dialog is read only once that has gone', async () => {
  const bar = byId('askhuman')
  const tapAfter = async (ms: number) => {
    await pass(ms)
    bar.querySelector<HTMLElement>(ALLOW)?.click()
    return answered()
  }
  ask('a')
  bar.inert = true
  await pass(1000)
  bar.inert = false
  expect([await tapAfter(599), await tapAfter(1)]).toEqual([[], ['a']])
})

test('a key outlives a change of the count, and answers no question but its own', async () => {
  ask('a')
  const key = document.querySelector<HTMLElement>(ALLOW)
  ask('b')
  ask('a', { question: 'again' })
  expect([shown(), key?.isConnected]).toEqual([['1 more waiting', 'a'], true])
  dropAsk('a')
  await pass(1000)
  key?.click()
  expect(answered()).toEqual([])
})

test('the keyboard stays at the bar while questions wait, and then goes back to where it was', async () => {
  const field = document.body.appendChild(h('input'))
  field.focus()
  ask('a')
  ask('b')
  const places = [document.activeElement]
  for (const wait of [0, 600]) {
    await pass(wait)
    document.querySelector<HTMLElement>(ALLOW)?.focus()
    await tap(ALLOW)
    places.push(document.activeElement)
  }
  expect(places).toEqual([field, document.getElementById('askhuman'), field])
})

test('whoever comes backwards by keyboard meets the refusal first', async () => {
  ask('a')
  const after = h('button', null, 'after')
  document.getElementById('askhuman')?.after(after)
  after.focus()
  await userEvent.tab({ shift: true })
  expect(document.activeElement?.textContent).toBe('Deny')
  after.remove()
})

test('a lost line is marked, and a question without words is not asked', () => {
  ask('blank', { question: '\u200b' })
  ask('a', { question: '1\n2\n3\n4\nrm -r /' })
  expect(shown()).toEqual(['1', '2', '3', '4', '…'])
})

test('a question stays until its answer has left, and only one answer is on its way', async () => {
  ask('a')
  world.signedOut = true
  await tap(ALLOW)
  world.signedOut = false
  const line = holdSend()
  await tap(ALLOW)
  await tap(ALLOW)
  await line(false)
  expect([answered(), shown()]).toEqual([['a'], ['a']])
})

test('an answer that settles after a change of person leaves the next one’s question alone', async () => {
  ask('a')
  const line = holdSend()
  await tap(ALLOW)
  wipe()
  ask('a')
  await line(true)
  expect(shown()).toEqual(['a'])
})

test.each([
  [63, []],
  [64, ['a']],
])('a list of %i other questions leaves %j', (length, left) => {
  ask('a')
  syncAsks(Array.from({ length }, (_, n) => `other ${n}`))
  expect(shown()).toEqual(left)
})

test('a stale question is not answered, and over a standing line it is known what became of it', async () => {
  line.stands = true
  ask('tier')
  ask('handoff', { kind: 'handoff' })
  await pass(120_000)
  expireStaleAsks()
  expect(shown()).toContain('tier')
  await pass(1)
  await tap(ALLOW)
  expect([answered(), shown(), toast.textContent]).toEqual([[], ['handoff'], expect.stringContaining('as Deny')])
  await pass(480_000)
  await tap(ALLOW)
  expect([answered(), shown(), toast.textContent]).toEqual([[], [], expect.stringContaining('as Skip')])
})

test('without a line nobody knows whether another device has answered, so nothing is claimed', async () => {
  ask('a')
  ask('b', { kind: 'handoff' })
  await pass(120_001)
  world.accepts = false
  await tap(ALLOW)
  expect([answered(), shown()]).toEqual([['a'], ['1 more waiting', 'a']])
  expireStaleAsks()
  expect([shown(), toast.textContent]).toEqual([['b'], ''])
})
