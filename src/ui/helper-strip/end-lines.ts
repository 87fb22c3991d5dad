/** A grey line among the messages where background tasks ended. Those with no message between them share one. */

import { activeBrain } from '@/net/active-brain'
import { ActivityHumanize } from '@/viewcore/activity-humanize'
import type { HelperTask } from '@/wire/types'
import { h } from '../dom'
import { drawnEntries, leave, reside } from '../log-patch'
import { arrow } from './kit'
import { isLive } from './ledger'

/** By all that a line shows and does. */
const lines = new Map<string, HTMLElement>()

export function paintEndLines(tasks: HelperTask[], open: (hid: string) => void): void {
  const stamps = tasks.length > 0 ? drawnEntries().map(({ ts }) => ts ?? 0) : []
  const wanted = endSlots(tasks, stamps).map((items) => {
    const text = ActivityHumanize.endedText(items)
    const { hid = '', endAt = 0 } = items.at(-1) ?? {}
    return { text, hid, endAt, key: JSON.stringify([activeBrain, text, hid, endAt]) }
  })
  for (const [key, el] of lines) {
    if (wanted.some((line) => line.key === key)) continue
    lines.delete(key)
    leave(el)
  }
  for (const { key, text, hid, endAt } of wanted) {
    if (lines.has(key)) continue
    const el = h('button', { class: 'hs-endline', onclick: () => open(hid) }, text, arrow())
    lines.set(key, el)
    reside(el, { at: endAt }, activeBrain)
  }
}

/** The ended tasks in the order of their ends, cut wherever a message came between. Without an end there is no place. */
function endSlots(tasks: HelperTask[], stamps: number[]): HelperTask[][] {
  const slots = new Map<number, HelperTask[]>()
  const ended = tasks.filter(({ state, endAt }) => endAt && !isLive(state))
  for (const task of ended.sort((a, b) => (a.endAt ?? 0) - (b.endAt ?? 0))) {
    const next = stamps.findIndex((ts) => ts > (task.endAt ?? 0))
    slots.set(next, [...(slots.get(next) ?? []), task])
  }
  return [...slots.values()]
}
