/** What a measurement is: the rows that it fills, and how one sample of them is taken. */

import type { DeviceOptions } from '../tests/support/device'
import type { Stage } from './stage'

export interface Row {
  label: string
  unit: 'ms' | 'µs' | 'kB' | 'MB' | ''
  /** The target for the median, in the row's unit or as a multiple of the floor's. */
  atMost?: number
  timesFloor?: number
}

export interface Figure<Key extends string = string> {
  rows: Record<Key, Row>
  /** Each round takes one sample of the floor and one of the app, on a fresh stage. */
  rounds: number
  device?: DeviceOptions
  /** No bare page can do the like. */
  appOnly?: boolean
  /** It takes so long that a run without names leaves it out. */
  onlyByName?: boolean
  /** Throws when what it measures did not really happen. */
  sample(stage: Stage): Promise<Record<NoInfer<Key>, number | number[]>>
}

/** Has the compiler check that a sample fills every row. */
export function figure<Key extends string>(definition: Figure<Key>): Figure {
  return definition
}
