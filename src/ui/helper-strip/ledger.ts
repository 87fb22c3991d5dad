/** The background tasks of every agent, as the cloud last reported them. Nothing of it is stored. */

import { recordsIn } from '@/util/read'
import { AGENT_HELPER_STATES, AGENT_HELPERS_SYNC_CAP } from '@/wire/fields'
import { HELPER_KINDS } from '@/wire/fields-uplink'
import type { HelperLane, HelperState, HelperTask } from '@/wire/types'

/** Live tasks are never dropped to meet it. */
const KEEP = 20
const CAPS = { agentId: 120, hid: 40, name: 120, label: 60, word: 40, result: 300, report: 600, lanes: 40, phases: 12 }

/** By agent, then by `hid`. A replaced task keeps its place, which breaks every tie. */
const ledger = new Map<string, Map<string, HelperTask>>()

/** The cloud's clock minus ours, by the latest task frame. */
export let skew = 0

export function now(): number {
  return Date.now() + skew
}

export function noteClock(at: number | undefined): void {
  if (at && at > 0) skew = at - Date.now()
}

export function isLive(state: HelperState): boolean {
  return state === 'queued' || state === 'running'
}

/** Nothing for what is no task. Bad lanes and phases go one by one. */
export function pickHelper(frame: Partial<HelperTask>): HelperTask | undefined {
  const { agentId, hid, kind, state, phases, lanes } = frame
  if (!agentId || !hid || !kind || !state) return undefined
  if (!HELPER_KINDS.includes(kind) || !AGENT_HELPER_STATES.includes(state)) return undefined
  const kept = recordsIn(lanes).slice(0, CAPS.lanes).flatMap(pickLane)
  return {
    agentId: cut(agentId, CAPS.agentId),
    hid: cut(hid, CAPS.hid),
    kind,
    state,
    name: cut(frame.name, CAPS.name),
    at: whole(frame.at),
    ...timesOf(frame),
    phases: recordsIn(phases)
      .slice(0, CAPS.phases)
      .map(({ i, t, n, d }) => ({ i: whole(i), t: cut(t, CAPS.word), n: whole(n), d: whole(d) })),
    lanes: kept,
    lanesTotal: lanes ? Math.max(whole(frame.lanesTotal), kept.length) : 0,
    report: cut(frame.report, CAPS.report),
  }
}

/** False when a later snapshot is there already. */
export function put(task: HelperTask): boolean {
  const tasks = ledger.get(task.agentId) ?? new Map<string, HelperTask>()
  ledger.set(task.agentId, tasks)
  if ((tasks.get(task.hid)?.at ?? 0) > task.at) return false
  tasks.set(task.hid, task)
  const ended = [...tasks.values()].filter(({ state }) => !isLive(state)).sort((a, b) => endOf(a) - endOf(b))
  for (const { hid } of ended.slice(0, Math.max(0, tasks.size - KEEP))) tasks.delete(hid)
  return true
}

/** A whole replacement, for every agent. Gives the tasks that it stored. */
export function replaceAll(items: HelperTask[] | undefined): HelperTask[] {
  ledger.clear()
  return recordsIn(items)
    .slice(0, AGENT_HELPERS_SYNC_CAP)
    .flatMap((item) => pickHelper(item) ?? [])
    .filter(put)
}

export function dropStartedBefore(agentId: string, time: number): void {
  for (const task of helpersOf(agentId)) if (startOf(task) < time) ledger.get(agentId)?.delete(task.hid)
}

export function resetLedger(): void {
  ledger.clear()
  skew = 0
}

/** The live ones, oldest first; then the ended ones, latest first. */
export function helpersOf(agentId: string): HelperTask[] {
  const tasks = [...(ledger.get(agentId)?.values() ?? [])]
  return [
    ...tasks.filter(({ state }) => isLive(state)).sort((a, b) => startOf(a) - startOf(b)),
    ...tasks.filter(({ state }) => !isLive(state)).sort((a, b) => endOf(b) - endOf(a)),
  ]
}

/** A workflow counts once, whatever its lanes. */
export function liveCount(tasks: HelperTask[]): { n: number; running: number; queued: number } {
  const count = (state: HelperState) => tasks.filter((task) => task.state === state).length
  return { n: count('running') + count('queued'), running: count('running'), queued: count('queued') }
}

/** For the agent's row in the chat list. */
export function helperLive(agentId: string): { n: number; since?: number } {
  if (!ledger.has(agentId)) return { n: 0 }
  const starts = helpersOf(agentId)
    .filter(({ state }) => isLive(state))
    .map(startOf)
  return starts.length > 0 ? { n: starts.length, since: starts.find(Boolean) ?? 0 } : { n: 0 }
}

function pickLane(lane: HelperLane): HelperLane[] {
  if (!AGENT_HELPER_STATES.includes(lane.st)) return []
  const numbers = { i: whole(lane.i), p: whole(lane.p), tok: whole(lane.tok), q: whole(lane.q) }
  const words = { l: cut(lane.l, CAPS.label), t: cut(lane.t, CAPS.label), n: cut(lane.n, CAPS.label) }
  const runner = { who: cut(lane.who, CAPS.name), aid: cut(lane.aid, CAPS.agentId), k: cut(lane.k, CAPS.word) }
  return [{ st: lane.st, r: cut(lane.r, CAPS.result), ...timesOf(lane), ...numbers, ...words, ...runner }]
}

function timesOf({ startAt, endAt }: { startAt?: number; endAt?: number }) {
  return { startAt: whole(startAt) || undefined, endAt: whole(endAt) || undefined }
}

function startOf(task: HelperTask): number {
  return task.startAt ?? task.at
}

function endOf(task: HelperTask): number {
  return task.endAt ?? task.at
}

function whole(value = 0): number {
  return Math.max(0, Math.round(value))
}

function cut(text: string | undefined, max: number): string {
  return text?.slice(0, max) ?? ''
}
