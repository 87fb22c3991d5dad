import { expect, test } from 'vitest'
import { frame, pass, textsOf } from '../../tests/support/agent-page'
import { onAgentAck, onAgentMessage } from './agentmsg'
import { addNotif, feedBadge, mergeFeed, openFeed } from './feed'

const letter = (messageId: string, more?: object) =>
  onAgentMessage(frame('agent_message', { messageId, from: 'A', to: messageId, ...more }))
const ack = (messageId: string, more?: object) =>
  onAgentAck(frame('agent_ack', { messageId, from: 'B', text: 'Hi', ...more }))
const cards = () => textsOf('.amsg-who, .amsg-body, .amsg-ack')

test('half a letter leaves no trace; an early acknowledgement waits for its letter', () => {
  letter('m', { to: '' })
  ack('m', { text: '' })
  expect([cards(), feedBadge.textContent]).toEqual([[], ''])
  ack('m', { ackKind: 'read' })
  letter('m', { subject: '<b>x', preview: 'y' })
  expect([cards(), feedBadge.textContent]).toEqual([['📨 A → m', '<b>x · y', '👀 B Hi'], '2'])
})

test('three cards stand, each until 30 seconds after its last news', async () => {
  for (const id of 'abcd') letter(id)
  await pass(25_000)
  ack('a')
  expect(textsOf('.amsg-who')).toEqual(['📨 A → a', '📨 A → d', '📨 A → c'])
  await pass(29_999)
  expect(cards()).toEqual(['📨 A → a', '💬 B Hi'])
  await pass(1)
  expect(cards()).toEqual([])
})

test('the feed keeps eighty, merges the cloud’s list without repeats, and counts nothing while it is open', () => {
  const item = (ts: number) => ({ state: 'done', title: String(ts), ts }) as const
  openFeed()
  for (let ts = 90; ts > 10; ts--) addNotif(item(ts))
  mergeFeed([item(90), item(91), item(91), item(1)])
  const titles = textsOf('.fbody')
  expect([titles.length, titles.slice(0, 3), titles.at(-1), feedBadge.textContent]).toEqual([
    80,
    ['91', '90', '89'],
    '12',
    '',
  ])
})
