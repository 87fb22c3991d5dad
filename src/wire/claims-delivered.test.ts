import { expect, test } from 'vitest'
import { HARD_REPLIES } from '../../tests/support/hard-texts'
import * as detectors from './claims-delivered'

test('offers the connector the six detectors and nothing else', () => {
  expect(Object.keys(detectors).sort()).toEqual([
    'claimsCancelled',
    'claimsChanged',
    'claimsEmailed',
    'claimsFileDelivered',
    'claimsVerified',
    'promisesFileAtEnd',
  ])
})

// Quadratic work on these takes many minutes, and ends at the runner's time-out.
test.each(HARD_REPLIES)('every detector gets through a megabyte of %s', { timeout: 120_000 }, (_, build) => {
  const reply = build()
  for (const [name, detect] of Object.entries(detectors)) expect(detect(reply), name).toBe(false)
})
