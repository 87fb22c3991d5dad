import { expect, test } from 'vitest'
import { startFailDetail } from './bridge-error'

test.for([
  ['audio-start-failed:com.example.AudioErrorDomain:-50', 'audio-start-failed_Audio_-50'],
  [`${'a'.repeat(50)}:NSCocoaErrorDomain:561017449`, `${'a'.repeat(30)}_561017449`],
  ['UNAVAILABLE', 'Error'],
  ['a:b:c:d:e', 'Error'],
  ['bad-token:abc', 'Error'],
  ['mail:me@example.test', 'Error'],
])('the code %s is reported as %s', ([code, detail]) => {
  expect(startFailDetail({ error: Object.assign(new Error('wss://secret'), { code }) })).toBe(detail)
})
