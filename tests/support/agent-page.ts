/** For page tests of an agent's work: a log, an open thread, a roster, frames as they come, and a line that can be held. */

import { afterEach, beforeEach, vi } from 'vitest'
import { lookUp } from '@/i18n'
import { setActiveBrain } from '@/net/active-brain'
import { initAgentActions } from '@/ui/agent-actions'
import { initBubble } from '@/ui/bubble'
import { h } from '@/ui/dom'
import { initBrainName } from '@/util/brain-name'
import { readFrame } from '@/util/read-frame'
import { runWipeStep, WIPE_STEPS } from '@/util/wipe'
import { ActivityHumanize } from '@/viewcore/activity-humanize'
import type { AgentRow, Down, DownName, UpFrame } from '@/wire/types'
import { seeAtOnce } from './sight'

export const NOW = new Date(2026, 0, 1, 21, 42, 10).getTime()
export const log = h('div')
export const world = newWorld()

export const wipe = () => WIPE_STEPS.forEach(runWipeStep)
export const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)
export const textsOf = (selector: string) => Array.from(document.querySelectorAll(selector), (el) => el.textContent)

/** Taps what has been read, and lets whatever follows at once happen. */
export async function tap(selector: string): Promise<void> {
  const el = document.querySelector<HTMLElement>(selector)
  if (!el) throw new Error(`There is no ${selector} to tap`)
  if (el.ariaDisabled) await pass(600)
  el.click()
  await pass(0)
}

/** The frame as a handler gets it, whatever the fields hold. */
export function frame<Name extends DownName>(type: Name, fields: object): Down<Name>
export function frame(type: DownName, fields: object): unknown {
  return readFrame(JSON.stringify({ type, ...fields }))
}

/** The next send stays open until the result is called. */
export function holdSend(): (accepted: boolean) => Promise<unknown> {
  let answer = (_: boolean) => {}
  world.accepts = new Promise((resolve) => (answer = resolve))
  return (accepted) => {
    world.accepts = true
    answer(accepted)
    return pass(0)
  }
}

function newWorld(): { sent: UpFrame[]; accepts: boolean | Promise<boolean>; signedOut: boolean; atlas: AgentRow } {
  const atlas = {
    agentId: 'atlas',
    name: 'Atlas',
    agentKind: 'claude-code',
    online: true,
    cwd: '',
    diffOk: 1,
    helperStopOk: 1,
  } as const
  return { sent: [], accepts: true, signedOut: false, atlas }
}

document.body.append(log)
initBubble(log)
initBrainName({ getDash: () => ({}), getDashAgents: () => [world.atlas], getAgentName: () => '' })
initAgentActions({
  send: async (sent) => world.sent.push(sent) > 0 && world.accepts,
  blockIfNotLoggedIn: () => world.signedOut,
})
ActivityHumanize.useT(lookUp)

beforeEach(() => {
  vi.useFakeTimers({ now: NOW })
  seeAtOnce()
  Object.assign(world, newWorld())
  setActiveBrain('agent:atlas')
})
afterEach(async () => {
  wipe()
  await pass(120)
})
