/** Who was there when the cloud was last heard. A start without a line leads to their threads all the same. */

import { local } from '@/net/storage'
import { agentRowsOf } from '@/util/agent-normalize'
import { readFrame } from '@/util/read-frame'
import { onWipe } from '@/util/wipe'
import { FRAME } from '@/wire/frames'
import type { Dashboard } from '@/wire/types'
import { root } from '../state'

const KEY = 'ew_roster'

/** What the list's rows and a thread's header show of them: never settings, usage or accounts. */
const KEPT = ['type', 'computers', 'agents', 'computerId', 'agentId', 'id', 'name', 'online', 'agentKind', 'cwd']
/** How an older cloud names the computer of an agent. */
const KEPT_OF_FLAT_ROWS = ['computer', 'computerName']

let kept = ''

/** The roster as a small dashboard of its own. Most dashboards change nothing in it. */
export function keepRoster({ computers, agents }: Dashboard): void {
  const roster = JSON.stringify({ type: FRAME.DASHBOARD, computers, agents }, [...KEPT, ...KEPT_OF_FLAT_ROWS])
  if (roster !== kept && local.set(KEY, roster)) kept = roster
}

/** Counts as no dashboard: whatever asks for what the cloud says now still waits for it. */
export function recallRoster(): void {
  const roster = readFrame(local.get(KEY))
  if (roster?.type !== FRAME.DASHBOARD) return
  root.dash = roster
  root.dashAgents = agentRowsOf(roster)
}

onWipe('roster', () => {
  kept = ''
})
