/** The table: medians with their middle half, the ratio to the floor, and the verdict. */

import type { Row } from './figure'

const WIDTHS = [10, 60, 24, 24, 8, 12, 6]

export function heading(): string {
  return columns(['name', 'figure', 'app', 'floor', '× floor', 'at most', ''])
}

export function reportRow(name: string, row: Row, app: number[], floor: number[]): string {
  const { label, unit, atMost, timesFloor } = row
  const [ours, bare] = [quantile(app, 0.5), quantile(floor, 0.5)]
  const limit = timesFloor === undefined ? atMost : timesFloor * bare
  const target = timesFloor === undefined ? `${atMost ?? '–'} ${atMost ? unit : ''}` : `${timesFloor} × floor`
  const verdict = limit === undefined ? '' : ours <= limit ? 'met' : 'MISSED'
  const ratio = bare > 0 ? (ours / bare).toFixed(2) : '–'
  return columns([name, label, summary(app, unit), summary(floor, unit), ratio, target, verdict])
}

function summary(samples: number[], unit: string): string {
  if (samples.length === 0) return '–'
  const [low, median, high] = [0.25, 0.5, 0.75].map((share) => rounded(quantile(samples, share)))
  return `${`${median} ${unit}`.trim()}${samples.length > 1 ? ` (${low}–${high})` : ''}`
}

export function quantile(samples: number[], share: number): number {
  const sorted = samples.toSorted((a, b) => a - b)
  const place = (sorted.length - 1) * share
  const [below = Number.NaN, above = below] = sorted.slice(Math.floor(place))
  return below + (above - below) * (place % 1)
}

function rounded(value: number): number {
  return Number(value.toFixed(Math.abs(value) < 200 ? 1 : 0))
}

function columns(cells: string[]): string {
  return cells
    .map((cell, at) => cell.padEnd(WIDTHS[at] ?? 0))
    .join(' ')
    .trimEnd()
}
