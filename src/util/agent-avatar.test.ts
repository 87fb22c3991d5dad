import { expect, test } from 'vitest'
import { agentAvatar } from './agent-avatar'

test.each([
  ['assistant', undefined, { src: 'assistant' }],
  [' Claude ', undefined, { src: 'engine', picture: 'av-claude' }],
  ['gemini-cli', undefined, { src: 'generic', icon: 'sparkle' }],
  ['gemini', undefined, { src: 'generic', icon: 'monitor' }],
  ['assistant', ' HTTPS://a.test/me.png ', { src: 'custom', address: 'HTTPS://a.test/me.png' }],
  ['codex', 'data:image/png;base64,AA', { src: 'custom' }],
  ['codex', './assets/me.png', { src: 'custom' }],
  ['codex', '//assets/me.png', { src: 'engine' }],
  ['codex', 'http://a.test/me.png', { src: 'engine' }],
  ['codex', 'javascript:alert(1)//https://', { src: 'engine' }],
])('the face of "%s" with the picture %s', (kind, custom, face) => {
  expect(agentAvatar(kind, custom)).toMatchObject(face)
})
