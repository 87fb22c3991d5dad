/**
 * What several blocks share and none owns. Tables are created once, changed in place and emptied key by key;
 * values that get replaced stand in `root` and reach the blocks through accessors.
 */

import type { SlashCommands } from '@/app/brain-settings'
import { agentIdOf } from '@/util/brain-id'
import type { AgentStatus } from '@/util/busy-truth'
import type { PermPending } from '@/util/perm-pending'
import { conversationTable, personTable } from '@/util/person-table'
import type { ReplyBooks } from '@/util/reply-books'
import type { TerminalRecord } from '@/util/terminal-record'
import { onThreadCleared } from '@/util/thread-cleared'
import { onWipe } from '@/util/wipe'
import type { AgentRow, Dashboard, Down, McpEndpoint } from '@/wire/types'

/** All of it describes turns of the current connection, and goes when that connection does. */
export const replyBooks: ReplyBooks = {
  replyingByBrain: conversationTable(),
  replyMeta: conversationTable(),
  queuedByBrain: conversationTable(),
  replyToByTurn: personTable(),
}

/** Thread → its last usage record. */
export const usageByBrain = conversationTable<Partial<Down<'usage'>>>()

/** Thread → its quota; null when the cloud said there is none, absent while it was not read. */
export const quotaByBrain = personTable<AgentRow['quota'] | null>()

/** Thread → the surfaces for which its agent has no true source, as it declared them. Read through `root/roster`. */
export const unavailByBrain = personTable<unknown[]>()

/** Thread → the thinking depths that its engine offers, likewise. */
export const effortByBrain = personTable<{ supported: unknown[]; default?: unknown }>()

/** Thread → the model that the user chose ("" for none), and the one that its connector uses otherwise. */
export const modelSelByBrain = personTable<string>()
export const modelDefByBrain = personTable<string>()

export const slashByBrain = personTable<SlashCommands>()

/** Agent id → what it is doing; an agent without an entry is idle. Goes with the connection. */
export const agentStatusMap = personTable<AgentStatus>()
onThreadCleared((thread) => delete agentStatusMap[agentIdOf(thread)])

/** Agent thread → how its last task ended, until the next one begins. Goes with the connection. */
export const benchTerminal = personTable<TerminalRecord>()

/** Agent id → the name that was sent for it and that no dashboard has shown yet. */
export const agentNameOverrides = personTable<string>()

/** Permission changes that wait for their answer, by computer. */
export const permPending: PermPending = personTable()

/** Values that belong to whoever is signed in. The identity wipe sets them back. */
interface PersonState {
  /** The last dashboard, kept whole. */
  dash: Partial<Dashboard>
  /** Who is working is forgotten with the line, until the next dashboard. */
  busyKnown: boolean
  /** When it came, on the device's clock; 0 before the first. */
  dashAt: number
  /** The dashboard's agents of all computers. */
  dashAgents: AgentRow[]
  /** The connected tools; nothing until a list has come. */
  myApisList: McpEndpoint[] | undefined
  /** The computer on which a new agent is awaited, the agents that it had, and since when. */
  pendingLocalBrain: { computerId: string; known: Set<string>; at: number } | null
}

/** Values that last as long as the page. */
interface PageState {
  /** The user wants a connection. */
  active: boolean
}

export const root: PageState & PersonState = { active: false, ...newPersonState() }

onWipe('dashboard', () => Object.assign(root, newPersonState()))

function newPersonState(): PersonState {
  return {
    dash: {},
    busyKnown: false,
    dashAt: 0,
    dashAgents: [],
    myApisList: undefined,
    pendingLocalBrain: null,
  }
}
