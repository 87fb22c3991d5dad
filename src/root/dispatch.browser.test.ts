import { expect, test } from 'vitest'
import './blocks'
import { onMsg } from './dispatch'
import { addHandlers, inTurn, takeWaiting } from './in-turn'

test('the heartbeat passes frames that wait for their code; nothing else does', () => {
  const heard: string[] = []
  const hear = ({ type }: { type: string }) => void heard.push(type)
  let codeIsMissing = true
  addHandlers({ pong: hear, catchup: hear })
  inTurn(
    () => heard.push('waited'),
    () => codeIsMissing,
  )
  for (const type of ['catchup', 'pong']) onMsg({ data: JSON.stringify({ type }) })
  expect(heard).toEqual(['pong'])

  codeIsMissing = false
  takeWaiting()
  expect(heard).toEqual(['pong', 'waited', 'catchup'])
})
