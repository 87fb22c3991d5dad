import { expect, test } from 'vitest'
import { type HeadFacts, headSays } from './head-line'

const nothing: HeadFacts = { talking: false, speaking: false, thinking: false, reading: false, doing: '', rest: '' }

const [listening, thinking, speaking] = ['voicecall.listening', 'voicecall.thinking', 'head.replying']

test.each<[Partial<HeadFacts>, text: string | undefined, orb: string]>([
  [{}, '', ''],
  [{ rest: 'In call' }, 'In call', ''],
  [{ rest: 'In call', thinking: true }, thinking, 'thinking'],
  [{ rest: 'In call', speaking: true }, speaking, 'speaking'],
  [{ thinking: true, doing: 'Looking' }, 'Looking', 'thinking'],
  [{ thinking: true, doing: 'Looking', reading: true }, 'Looking', 'reading'],
  [{ speaking: true, doing: 'Running tests' }, 'Running tests', 'speaking'],
  [{ rest: 'In call', doing: 'Running tests' }, 'Running tests', ''],
  [{ talking: true, speaking: true, doing: 'Looking', reading: true, rest: 'In call' }, listening, 'listening'],
])('of %o the header says "%s", and the orb "%s"', (facts, text, orb) => {
  const line = headSays({ ...nothing, ...facts })
  expect([typeof line.text === 'string' ? line.text : line.text.key, line.orb]).toEqual([text, orb])
})
