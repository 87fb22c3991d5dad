import { expect, test } from 'vitest'
import type { DownFrame } from '@/wire/types'
import { cleanDownlink } from './lists'

test.each<DownFrame>([
  { type: 'stt', text: 'Hello', voiceUrl: '/a.wav', durSec: 2 },
  { type: 'doing', text: 'Reading', brain: 'assistant', act: 'reading', agent: 'a1' },
  { type: 'voice_chunk', turn: 1, seq: 0, url: '/a.wav', text: 'Hi', brain: 'assistant', rs: 3, replay: 1, quiet: 1 },
])('$type keeps what the app reads beyond its list, and nothing else', (frame) => {
  const withSecret = { ...frame, token: 'fake' }
  expect(cleanDownlink(withSecret)).toEqual(frame)
})
