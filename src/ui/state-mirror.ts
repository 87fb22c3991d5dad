/**
 * A read-only view of the person's work orders, in three levels: all of them, one order, one step. Nothing mounts it
 * at present. Behind this door:
 *
 * - `records`  what the cloud answers
 * - `levels`   the three views
 * - `words`    statuses, ages, counts and the code-health line
 */

import './state-mirror/state-mirror.css'
import { t } from '@/i18n'
import { authGet } from '@/net/auth-api'
import type { JsonReply } from '@/net/request'
import { mayFail } from '@/util/attempt'
import { isRecord } from '@/util/read'
import { read } from '@/util/shape'
import { onWipe } from '@/util/wipe'
import { type Child, closestTo, h } from './dom'
import { createRefill } from './refill'
import { levelHead, levelView, type Place } from './state-mirror/levels'
import { MIRROR, type Mirror } from './state-mirror/records'
import { fmtAge } from './state-mirror/words'

type UiStatus = 'idle' | 'ok' | 'auth' | 'error' | 'unavailable'

const REFRESH_MS = 4000
const NOT_THERE = [404, 501, 502, 503]
const TOP: Place = { level: 'user', orderId: '', stepIndex: 0 }

let host: { el: HTMLElement; refill: ReturnType<typeof createRefill>; now(): number } | undefined
let place = TOP
/** One copy for each level. It shows only for the order or step that it was read for. */
let copies: Partial<Record<Place['level'], { path: string; mirror: Mirror; readAt: number }>> = {}
let uiStatus: UiStatus = 'idle'
let opened = false
let answeredAt = 0
/** The one request whose answer still counts. */
let latest: Promise<unknown> | undefined

export function initStateMirror({ mountEl, now = Date.now }: { mountEl: HTMLElement; now?(): number }): void {
  host = { el: mountEl, refill: createRefill(mountEl), now }
  mountEl.classList.add('sm')
  mountEl.addEventListener('click', onTap)
}

export function stateMirrorOpen(): void {
  opened = true
  goTo(TOP)
}

export function stateMirrorClose(): void {
  opened = false
}

/** The host's tick. It never overtakes a request, or on a slow line no answer would ever count. */
export function stateMirrorPaint(): void {
  if (!opened || !host) return
  draw()
  if (!latest && host.now() - answeredAt > REFRESH_MS) void fetchMirror()
}

export function resetStateMirror(): void {
  opened = false
  place = TOP
  copies = {}
  uiStatus = 'idle'
  answeredAt = 0
  latest = undefined
  hide()
}
onWipe('work-order mirror', resetStateMirror)

function statusFor(reply: JsonReply | undefined): UiStatus {
  if (reply?.status === 401) return 'auth'
  if (reply && NOT_THERE.includes(reply.status)) return 'unavailable'
  return reply?.j.ok === true && isRecord(reply.j.mirror) ? 'ok' : 'error'
}

function onTap(tap: Event): void {
  const { smAct, smOrder = '', smStep = '' } = closestTo(tap, '[data-sm-act]')?.dataset ?? {}
  if (smAct === 'order') goTo({ ...TOP, level: 'order', orderId: smOrder })
  else if (smAct === 'step') goTo({ ...place, level: 'step', stepIndex: Number.parseInt(smStep, 10) || 0 })
  else if (smAct === 'back-order') goTo({ ...place, level: 'order', stepIndex: 0 })
  else if (smAct === 'back-user') goTo(TOP)
  else if (smAct === 'retry') void fetchMirror()
}

function goTo(next: Place): void {
  place = next
  void fetchMirror()
}

async function fetchMirror(): Promise<void> {
  if (!host) return
  if (!currentCopy() && uiStatus === 'error') uiStatus = 'idle'
  draw()
  const path = pathOf(place)
  const request = mayFail('mirror', () => authGet(path, true))
  latest = request
  const reply = await request
  if (latest !== request) return

  latest = undefined
  answeredAt = host.now()
  uiStatus = statusFor(reply)
  const mirror = uiStatus === 'ok' && read(MIRROR, reply?.j.mirror)
  if (mirror) copies[place.level] = { path, mirror, readAt: answeredAt }
  draw()
}

function pathOf({ level, orderId, stepIndex }: Place): string {
  const order = level === 'user' ? '' : `?order=${encodeURIComponent(orderId)}`
  return `/me/state-mirror${order}${level === 'step' ? `&step=${stepIndex}` : ''}`
}

function currentCopy() {
  const copy = copies[place.level]
  return copy?.path === pathOf(place) ? copy : undefined
}

function draw(): void {
  if (!host || uiStatus === 'unavailable') {
    hide()
    return
  }
  const view = h('div', null, ...content(host.now()))
  host.el.toggleAttribute('hidden', false)
  host.refill(view.innerHTML, () => [...view.children])
}

function content(now: number): Child[] {
  const copy = currentCopy()
  const head = levelHead(place)
  const message = (look: string, ...words: Child[]) => h('p', { class: `sm-msg ${look}` }, ...words)
  const retry = h('button', { 'data-sm-act': 'retry', 'data-key': 'retry' }, t('sm.retry'))
  if (uiStatus === 'auth') return [head, message('sm-auth', t('sm.reauth'))]
  if (!copy) return [head, uiStatus === 'error' ? message('sm-err', t('sm.err'), retry) : message('', t('sm.loading'))]
  const stale = uiStatus === 'error' && message('sm-stale', t('sm.stale', { ago: fmtAge(copy.readAt, now) }), retry)
  return [stale, head, ...levelView(place, copy.mirror, now)]
}

function hide(): void {
  host?.el.toggleAttribute('hidden', true)
  host?.refill(null, () => [])
}
