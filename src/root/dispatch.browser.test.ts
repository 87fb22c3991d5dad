import { expect, test } from 'vitest'
import './blocks'
import { onMsg } from './dispatch'
import { addHandlers, inTurn, takeWaiting } from './in-turn'

test('no frame passes one that waits for its code', () => {
  const heard: string[] = []
  const hear = ({ type }: { type: string }) => void heard.push(type)
  let codeIsMissing = true
  addHandlers({ catchup: hear })
  inTurn(
    () => heard.push('waited'),
    () => codeIsMissing,
  )
  onMsg({ data: JSON.stringify({ type: 'catchup' }) })
  expect(heard).toEqual([])

  codeIsMissing = false
  takeWaiting()
  expect(heard).toEqual(['waited', 'catchup'])
})
