/**
 * A net under one whole class of failure: something landed in the open thread and nobody redrew it.
 * It redraws, so that the user never has to know, and reports once which path missed it, so that we do.
 */

import { FRAME } from '@/wire/frames'
import type { Up } from '@/wire/types'
import { attempt } from './attempt'
import type { HistEntry } from './hist-entry'
import type { Timer } from './wait'

type GapReport = Up<'client_view_gap'>

export interface ScreenNetDeps {
  /** Redraws the open thread; its first step is `noteRender`. */
  render(): void
  /** A live reply is still growing, and a redraw would cut into it. */
  liveBusy?(): boolean
  coveredByLive?(entry: HistEntry): boolean
  /** False when the frame was not handed over. */
  send(frame: GapReport): boolean
  surface?(): GapReport['surface']
  thread?(): GapReport['thread']
  ver?: string
}

export type ScreenNet = ReturnType<typeof makeScreenNet>

const RETRY_MS = 750
/** A live reply whose end was lost while the phone slept must not hold the redraw back for ever. */
const MAX_TRIES = 20
const SENT_KEEP = 20
const UNSENT_KEEP = 5

export function makeScreenNet(deps: ScreenNetDeps) {
  let renders = 0
  let undrawn = 0
  let reported = false
  let tries = 0
  let timer: Timer | undefined
  let sent: GapReport[] = []
  let unsent: GapReport[] = []

  return {
    noteRender,
    /** The count to give `afterMerge` at the end of the same history pass. */
    mark: () => renders,
    afterMerge,
    audit: heal,
    report,
    flush,
    pending: () => undrawn,
    unsentCount: () => unsent.length,
    sent: () => [...sent],
  }

  function noteRender(): void {
    renders++
    undrawn = tries = 0
    reported = false
    clearTimeout(timer)
    timer = undefined
  }

  /** True when a gap was found. */
  function afterMerge(path: string, landed: readonly HistEntry[], mark: number): boolean {
    if (renders !== mark) return false
    const missing = landed.filter((entry) => !attempt('screen-net', () => deps.coveredByLive?.(entry))).length
    undrawn += missing
    return missing > 0 && heal(path)
  }

  function heal(path: string): boolean {
    if (undrawn === 0) return false
    if (!reported) report(path, undrawn)
    reported = true
    if (tries >= MAX_TRIES || !attempt('screen-net', () => deps.liveBusy?.())) deps.render()
    else if (timer === undefined) lookAgain(path)
    return true
  }

  function lookAgain(path: string): void {
    tries++
    timer = setTimeout(() => {
      timer = undefined
      heal(path)
    }, RETRY_MS)
  }

  /** The report names no thread and holds no content. */
  function report(path: string, missing = 0): void {
    const frame: GapReport = {
      type: FRAME.CLIENT_VIEW_GAP,
      surface: deps.surface?.() ?? 'phone',
      path: path || 'unknown',
      missing: Math.max(0, Math.floor(missing) || 0),
      thread: deps.thread?.() ?? 'other',
      ver: deps.ver ?? '',
    }
    sent = [...sent, frame].slice(-SENT_KEEP)
    if (!handOver(frame) && unsent.length < UNSENT_KEEP) unsent.push(frame)
  }

  function flush(): void {
    unsent = unsent.filter((frame) => !handOver(frame))
  }

  function handOver(frame: GapReport): boolean {
    return attempt('screen-net', () => deps.send(frame)) ?? false
  }
}
