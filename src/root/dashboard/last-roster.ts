/** Who was there when the cloud was last heard. A start without a line leads to their threads all the same. */

import { local } from '@/net/storage'
import { agentRowsOf } from '@/util/agent-normalize'
import { readFrame } from '@/util/read-frame'
import { onWipe } from '@/util/wipe'
import { FRAME } from '@/wire/frames'
import type { Dashboard } from '@/wire/types'
import { root } from '../state'

const KEY = 'ew_roster'

/**
 * What the list's rows and a thread's header show of them: never settings, usage or accounts. The last two are how an
 * older cloud names the computer of an agent.
 */
const KEPT = 'type computers agents computerId agentId id name online agentKind cwd computer computerName'.split(' ')

/** As it is stored. */
let kept: string | null = null

/** The roster as a small dashboard of its own. Most dashboards change nothing in it. */
export function keepRoster({ computers, agents }: Dashboard): void {
  const roster = JSON.stringify({ type: FRAME.DASHBOARD, computers, agents }, KEPT)
  if (roster !== kept && local.set(KEY, roster)) kept = roster
}

/** Counts as no dashboard, and so has no type: whatever asks for what the cloud says now still waits for it. */
export function recallRoster(): void {
  kept = local.get(KEY)
  const roster = readFrame(kept)
  if (roster?.type !== FRAME.DASHBOARD) return
  root.dash = { computers: roster.computers, agents: roster.agents }
  root.dashAgents = agentRowsOf(roster)
}

onWipe('roster', () => {
  kept = null
})
