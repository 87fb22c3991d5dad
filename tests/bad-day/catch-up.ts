/** The stopwatch: from the moment at which a device could have its line again until nothing is owed either way. */

import { deviceOf } from '../../cloud/faults/tap'
import { linesOf } from '../../cloud/socket/line'
import type { Cloud } from '../support/journey'
import type { Diary } from './diary'
import type { Person } from './person'

export const CAUGHT_UP_MS = 2000
const LOOK_MS = 20

export function watchCatchingUp({ me }: Cloud, { who, device, acknowledged }: Person, diary: Diary) {
  const timesMs: number[] = []
  let outages = 0
  let running: { since: number; timer: NodeJS.Timeout } | undefined

  /** Says for each line that has not arrived, and each reply that is not acknowledged, whether that is still so. */
  function debts(): (() => boolean)[] {
    const untold = [...me.desks.values()].flatMap(({ turn }) => turn?.replies ?? [])
    const replies = me.entries.filter((entry) => entry.r === 'cc' && !untold.includes(entry))
    // An acknowledgement that the page has sent since then may have been lost on purpose.
    const before = new Set(acknowledged)
    const isTold = ({ rid }: (typeof replies)[number]) => acknowledged.has(rid) && !before.has(rid)
    // A call's sentence waits for its speaker, not for the line.
    const lines = diary.lines.filter(({ page, spoken }) => page === who && spoken !== 'in a call')
    return [
      ...lines.map((line) => () => !line.withdrawn && !diary.hasArrived(line)),
      ...replies.map((reply) => () => !reply.delivered && !isTold(reply)),
    ].filter((isOpen) => isOpen())
  }

  /** A wait that the next outage cuts short says nothing, unless it was too long already. */
  function stop(caughtUp: boolean): void {
    if (!running) return
    const ms = diary.now() - running.since
    if (caughtUp || ms > CAUGHT_UP_MS) timesMs.push(ms)
    if (ms > CAUGHT_UP_MS) diary.note(`${who}: ${caughtUp ? 'caught up' : 'still behind'} after ${Math.round(ms)} ms`)
    clearInterval(running.timer)
    running = undefined
  }

  return {
    /** Of the returns at which something was owed. */
    timesMs,
    lineGone(): void {
      outages++
      stop(false)
    },
    lineBack(): void {
      const owed = --outages === 0 ? debts() : []
      if (owed.length === 0) return
      const hasLine = () => linesOf(me).some(({ request }) => deviceOf(request) === device.name)
      const look = () => hasLine() && !owed.some((isOpen) => isOpen()) && stop(true)
      running = { since: diary.now(), timer: setInterval(look, LOOK_MS) }
    },
    end: () => stop(false),
  }
}
