/** This device's requests to stop one background task. A task has stopped only when its own snapshot says so. */

import { agentThread } from '@/util/brain-id'
import { agentRowOf } from '@/util/brain-name'
import { after } from '@/util/wait'
import { HELPER_STOP_STATUS } from '@/wire/fields'
import { FRAME } from '@/wire/frames'
import type { Down, HelperTask } from '@/wire/types'
import { actions } from '../agent-actions'
import { helpersOf, isLive, put } from './ledger'

type TaskName = Pick<HelperTask, 'agentId' | 'hid'>

interface Request extends TaskName {
  /** "taken": the engine has accepted it. */
  state: 'waiting' | 'taken' | 'failed'
  callOff(): void
}

const STOP_WAIT_MS = 15_000
const STOP_FAIL_MS = 3000
const HID_MAX = 40

const requests = new Set<Request>()
let render = () => {}

export function onStopChange(redraw: () => void): void {
  render = redraw
}

/** Whether the agent's connector can stop a single task. */
export function canStop(agentId: string): boolean {
  return Boolean(agentRowOf(agentThread(agentId))?.helperStopOk)
}

export function stopStateOf(task: TaskName): Request['state'] | undefined {
  return requestOf(task)?.state
}

export async function askStop({ agentId, hid }: TaskName): Promise<void> {
  const task = helpersOf(agentId).find((one) => one.hid === hid)
  if (!task || !isLive(task.state) || requestOf(task) || !canStop(agentId) || actions.blockIfNotLoggedIn()) return
  // Before the frame goes: its result can be here sooner than the line's own answer.
  const request = mark(task, 'waiting', STOP_WAIT_MS)
  if (!(await actions.send({ type: FRAME.HELPER_STOP, agentId, hid }))) end(request)
}

export function onHelperStopResult({ agentId, hid = '', status }: Down<'helper_stop_result'>): void {
  const waiting = [...requests].filter((one) => one.agentId === agentId && one.state !== 'failed')
  // The cloud may answer with the id as it cleaned it.
  const request = waiting.find((one) => one.hid === hid) ?? waiting.find((one) => cleaned(one.hid) === cleaned(hid))
  if (!request || !hid || !status || !HELPER_STOP_STATUS.includes(status)) return

  if (status === 'stopped') request.state = 'taken'
  else if (status === 'ended') {
    // How it ended is not known. With `at` unchanged, the true last snapshot still replaces this one.
    const task = helpersOf(request.agentId).find((one) => one.hid === request.hid)
    if (task && isLive(task.state)) put({ ...task, state: 'unknown', endAt: task.at || task.startAt })
    end(request)
  } else if (request.state === 'waiting') {
    forget(request)
    mark(request, 'failed', STOP_FAIL_MS)
  }
}

export function settleStop(task: HelperTask): void {
  const request = requestOf(task)
  if (request && !isLive(task.state)) forget(request)
}

export function resetStops(): void {
  requests.forEach(forget)
}

function mark({ agentId, hid }: TaskName, state: Request['state'], ms: number): Request {
  const request: Request = { agentId, hid, state, callOff: after(ms, () => end(request)) }
  requests.add(request)
  render()
  return request
}

function end(request: Request): void {
  forget(request)
  render()
}

function forget(request: Request): void {
  request.callOff()
  requests.delete(request)
}

function requestOf({ agentId, hid }: TaskName): Request | undefined {
  return [...requests].find((one) => one.agentId === agentId && one.hid === hid)
}

function cleaned(hid: string): string {
  return hid.replace(/[^\w-]/g, '').slice(0, HID_MAX)
}
