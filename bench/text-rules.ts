/** The text rules of the cloud and the connector on their hardest texts. They run in Node, so there is no floor. */

import * as detectors from '@/wire/claims-delivered'
import { MASK_CODE, MASK_KEY, scrubWith } from '@/wire/guards/scrub-spans'
import { scrubStreamStep } from '@/wire/guards/scrub-stream'
import { HARD_REPLIES, HARD_RUNS, HARD_STREAMS, megabyteOf } from '../tests/support/hard-texts'
import { reportRow } from './report'

const STREAM_CHARS = 20_000
const PIECE_CHARS = 20

export function timeTextRules(name: string): void {
  const replies = HARD_REPLIES.map(([, build]) => build())
  const claims = Object.values(detectors).flatMap((detect) => replies.map((reply) => msOf(() => detect(reply))))
  const scrubs = HARD_RUNS.map(megabyteOf).map((text) => msOf(() => scrubWith(text)))
  const streams = HARD_STREAMS.map((piece) => msOf(() => stream(piece.repeat(STREAM_CHARS))))

  const row = (first: string, label: string, atMost: number, times: number[]) =>
    console.log(reportRow(first, { label, unit: 'ms', atMost }, [Math.max(...times)], [0]))
  row(name, 'a claim detector, its worst megabyte (not slowed)', 4000, claims)
  row('', 'the scrubber, its worst megabyte', 1000, scrubs)
  row('', 'the stream scrubber, its worst 20,000 characters', 1000, streams)
}

function stream(text: string): void {
  const options = { scrub: (raw: string) => scrubWith(raw), masks: [MASK_KEY, MASK_CODE], maskKey: MASK_KEY }
  let emitted = 0
  for (let end = PIECE_CHARS; end <= STREAM_CHARS; end += PIECE_CHARS) {
    emitted = scrubStreamStep(text.slice(0, end), emitted, end === STREAM_CHARS, options).emitted
  }
}

function msOf(work: () => unknown): number {
  const start = performance.now()
  work()
  return performance.now() - start
}
