/** Dispatched tasks in flight, so that a client can offer to stop exactly one of them. */

import { pickFields } from './field-pick'
import { frozen } from './frozen'
import { timeOrNow } from './time-stamp'
import type { Down, LiveDispatch } from './types'

/** What a sender knows of a task; the builders fill in the rest. */
type Draft = Pick<LiveDispatch, 'reqId'> & Partial<LiveDispatch>

export const DISPATCH_LIVE = 'dispatch_live'
export const DISPATCH_LIVE_SYNC = 'dispatch_live_sync'

export const DISPATCH_LIVE_FIELDS = frozen(['type', 'reqId', 'task', 'who?', 'at', 'state', 'doing?'])
export const DISPATCH_LIVE_STATES = frozen(['running', 'gone'])
/** Only a `complete` list lets a client remove the tasks that are missing from it. */
export const DISPATCH_LIVE_SYNC_FIELDS = frozen(['type', 'items', 'complete'])
export const DISPATCH_LIVE_ITEM_FIELDS = frozen(['reqId', 'task', 'who?', 'at', 'doing?'])

/** Characters of the `doing` line before its ellipsis. */
export const DISPATCH_DOING_CAP = 60
/** Items of one sync frame; as many as a client keeps. */
export const DISPATCH_LIVE_SYNC_CAP = 40

/** The one line that says what a running task is doing; none once it is gone. */
export function liveDoing(state: unknown, doing: unknown): string | undefined {
  if (state !== 'running' || typeof doing === 'object') return undefined
  const line = String(doing ?? '')
    .replace(/\s+/g, ' ')
    .trim()
  if (!line) return undefined
  return line.length > DISPATCH_DOING_CAP ? `${line.slice(0, DISPATCH_DOING_CAP)}…` : line
}

/** A state that is not "running" becomes "gone": better a lost button than one that does nothing. */
export function dispatchLive(fields: Draft & { state?: string }): Down<'dispatch_live'> {
  const picked = pickFields(fields, DISPATCH_LIVE_FIELDS)
  const state = picked.state === 'running' ? 'running' : 'gone'
  return { type: DISPATCH_LIVE, ...itemOf(picked, state), state }
}

/** `complete` is never the caller's to say: only here is it known whether anything was cut or dropped. */
export function dispatchLiveSync(fields?: { items?: readonly Draft[] }): Down<'dispatch_live_sync'> {
  const given: readonly Draft[] = Array.isArray(fields?.items) ? fields.items : []
  const items = given
    .slice(0, DISPATCH_LIVE_SYNC_CAP)
    .map((draft) => itemOf(draft, 'running'))
    .filter(({ reqId }) => typeof reqId === 'string' && reqId !== '')
  return { type: DISPATCH_LIVE_SYNC, items, complete: items.length === given.length }
}

function itemOf(draft: Draft, state: string): LiveDispatch {
  const { doing: said, ...item } = pickFields(draft, DISPATCH_LIVE_ITEM_FIELDS)
  const doing = liveDoing(state, said)
  const task = typeof item.task === 'string' ? item.task : ''
  return { ...item, task, at: timeOrNow(item.at), ...(doing ? { doing } : {}) }
}
