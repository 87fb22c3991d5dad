/**
 * One key in the log for each task that the cloud assistant has handed to an agent, for as long as it runs. It says
 * that a stop was asked for, never that the task has stopped: when it has, the key just goes.
 */

import { t } from '@/i18n'
import { thisConn } from '@/net/conn-epoch'
import { serverNow } from '@/util/server-clock'
import { onWipe } from '@/util/wipe'
import { DISPATCH_LIVE_SYNC_CAP } from '@/wire/fields-dispatch'
import { FRAME } from '@/wire/frames'
import type { Down, LiveDispatch } from '@/wire/types'
import { actions } from './agent-actions'
import { h, setText } from './dom'
import { drawnEntries, leave, reside } from './log-patch'
import { hearOnceRead } from './unasked'
import './stop-keys.css'

interface Row {
  el: HTMLElement
  key: HTMLButtonElement
  at: number
  /** Tells it from the others, while there are others. */
  time: string
  /** The connection that took the request to stop. */
  askedOn?: object
}

const book = new Map<string, Row>()

export function onDispatchLive(frame: Down<'dispatch_live'>): void {
  if (frame.state === 'running') begin(frame)
  else end(frame.reqId ?? '')
  relabelDispatches()
}

/** A list that may have been cut removes nothing. */
export function onDispatchLiveSync({ items: running = [], complete }: Down<'dispatch_live_sync'>): void {
  if (complete === true) for (const reqId of book.keys()) if (!running.some((item) => item.reqId === reqId)) end(reqId)
  running.forEach(begin)
  relabelDispatches()
}

export function relabelDispatches(): void {
  const rows = [...book.values()]
  const clocks = rows.map(({ at }) => new Date(at).toTimeString().slice(0, 8))
  const minuteOf = (clock: string) => clock.slice(0, 5)
  const times = clocks.map((clock) =>
    clocks.filter((other) => minuteOf(other) === minuteOf(clock)).length > 1 ? clock : minuteOf(clock),
  )
  rows.forEach((row, at) => {
    const nth = times.slice(0, at + 1).filter((time) => time === times[at]).length
    row.time = rows.length > 1 ? `${times[at]}${nth > 1 ? ` (${nth})` : ''}` : ''
    setText(row.key, t(row.time ? 'dispatch.live.stop_at' : 'dispatch.live.stop', { time: row.time }))
  })
}

export function resetDispatchCancel(): void {
  for (const reqId of book.keys()) end(reqId)
}
onWipe('stop keys of dispatched tasks', resetDispatchCancel)

function begin({ reqId, at = 0 }: Partial<LiveDispatch>): void {
  const known = book.get(reqId ?? '')
  if (known) giveKeyBack(known)
  if (!reqId || known) return
  const key = h('button', { class: 'dlive-btn', onclick: () => void askStop(reqId, row) })
  const el = h('div', { class: 'bubble cc dlive', tabindex: -1, 'data-dlive': reqId, 'aria-live': 'polite' }, key)
  hearOnceRead(el)
  // It enters once, however often a redraw moves it.
  el.addEventListener('animationend', () => el.classList.add('ew-noenter'))
  const row: Row = { el, key, at: at > 0 ? at : Date.now(), time: '' }
  book.set(reqId, row)
  // Behind the list nothing may be drawn yet, and "here" would mean above the whole conversation.
  reside(el, drawnEntries().length > 0 ? 'here' : { at: serverNow() })
  const [oldest = ''] = book.keys()
  if (book.size > DISPATCH_LIVE_SYNC_CAP) end(oldest)
}

/** The task runs on, and the line that took the request is gone: it may have taken the request along. */
function giveKeyBack(row: Row): void {
  if (!row.askedOn || row.askedOn === thisConn()) return
  row.askedOn = undefined
  row.el.replaceChildren(row.key)
  hearOnceRead(row.el)
}

function end(reqId: string): void {
  const row = book.get(reqId)
  book.delete(reqId)
  if (row) leave(row.el)
}

async function askStop(reqId: string, row: Row): Promise<void> {
  const { el, key, time } = row
  if (actions.blockIfNotLoggedIn()) return
  const askedOn = thisConn()
  // The key goes, and must not take the keyboard's place along.
  if (key.matches(':focus')) el.focus({ preventScroll: true })
  key.disabled = true
  const sent = await actions.send({ type: FRAME.DISPATCH_CANCEL, reqId })
  key.disabled = false
  if (!sent) return
  row.askedOn = askedOn
  key.replaceWith(
    h('span', { class: 'dlive-sent' }, t(time ? 'dispatch.live.sent_at' : 'dispatch.live.sent', { time })),
  )
}
