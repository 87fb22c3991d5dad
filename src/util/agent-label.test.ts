import { expect, test } from 'vitest'
import { AGENT_NAME_MAX, agentTitle, sanAgentName } from './agent-label'

const almostFull = 'a'.repeat(AGENT_NAME_MAX - 1)

test.each([
  ['blanks and line breaks', '  Web \n\t shop\0 ', 'Web shop'],
  ['marks that reorder text', 'a\u202eb', 'ab'],
  ['a joined emoji', '👩‍💻', '👩‍💻'],
  ['a cut through a character', `${almostFull}😀`, almostFull],
  ['a cut after a blank', `${almostFull} b`, almostFull],
  ['no text', { name: 'x' }, ''],
])('a name is cleaned so that cleaning it again changes nothing: %s', (_, raw, clean) => {
  expect(sanAgentName(raw)).toBe(clean)
  expect(sanAgentName(clean)).toBe(clean)
})

test.each([
  ['/home/ada/shop/', 'Atlas · shop'],
  ['C:\\work\\shop', 'Atlas · shop'],
  ['/srv/Atlas', 'Atlas'],
  ['/', 'Atlas'],
])('the title of an agent in %s', (cwd, title) => {
  expect(agentTitle({ name: 'Atlas', cwd })).toBe(title)
})
