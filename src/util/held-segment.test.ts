import { expect, test } from 'vitest'
import { judgeSegment } from './held-segment'

test.each([
  [0, 0.5, { refusal: 'ptt.not_ready', report: ['call_ptt_not_ready', { samples: 0 }] }],
  [4799, 0.5, { refusal: 'ptt.too_short', report: ['too_short', { samples: 4799 }] }],
  [4800, -0.008, {}],
  [4800, -0.00799, { report: ['silent_recording', { samples: 4800, peak: 0.00799 }] }],
])('%i samples that peak at %d', (samples, peak, verdict) => {
  expect(judgeSegment(new Float32Array(samples).fill(peak, -1))).toEqual(verdict)
})
