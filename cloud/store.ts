/** The one record of an account, which all its devices share. Everything lives in memory. */

import { randomUUID } from 'node:crypto'
import { asText } from '@/util/read'
import { type Table, table } from '@/util/table'
import type {
  AgentRow,
  AgentRun,
  AssistantEffort,
  ByoKey,
  ComputerRow,
  Dashboard,
  FeedItem,
  MemberBackend,
  MemberConfig,
  RemovedEntry,
  ThreadId,
  WireEntry,
} from '@/wire/types'
import type { Clock } from './clock'
import type { StoredFile } from './files'
import type { Project } from './http/lists'
import type { Service } from './service'
import type { Instance } from './socket/line'
import type { Desk, Script } from './turns'
import type { HeldGroup } from './voice-in'
import type { Work } from './work'

export interface Account extends Identity, Conversations, Settings, Running {
  clock: Clock
  computers: ComputerRow[]
  feed: FeedItem[]
  projects: Project[]
  /** The connected mailbox; empty without one. */
  gmail: string
  /** By the path at which each is served. */
  files: Map<string, StoredFile>
  /** What the agents have done, newest first. */
  agentRuns: AgentRun[]
  /** Keys that go into every dashboard as they stand. */
  dashboardExtras: Partial<Dashboard>
}

interface Identity {
  uid: string
  /** Empty for an anonymous account. */
  email: string
  password: string
  verified: boolean
  code?: { digits: string; sentAt: number; wrongTries: number }
  resetLink?: { token: string; sentAt: number }
  /** Issue times in seconds: of the newest token, and of the newest that no longer counts. */
  lastIssued: number
  revokedUpTo: number
}

interface Conversations {
  /** Of all threads, by rising `seq`. */
  entries: Entry[]
  lastSeq: number
  removed: RemovedEntry[]
  resetEpochs: Table<number>
  /** The ids of all inputs ever taken; they outlive their entries, so that a late repeat is still known. */
  takenIds: Set<string>
  /** The id of each request for a new conversation → the epoch that it began. */
  epochsByRequest: Map<string, number>
  /** How many entries a connecting device gets. */
  historyWindow: number
}

interface Settings {
  lang: string
  langChosen: boolean
  speechLang?: string
  activeThread: ThreadId
  /** The agent that thinks for the cloud assistant. */
  assistantAgentId?: string
  /** Names given by the user; the rows keep the computer's own. */
  agentNames: Table<string>
  mutedThreads: Set<ThreadId>
  /** The voice that speaks in a thread, where one was chosen. */
  voices: Table<string>
  statusVoiceOff: boolean
  /** The depth that was chosen for an agent's thread. */
  depths: Table<string>
  assistantEffort: AssistantEffort
  byoKey: ByoKey
  /** Provider → the mask of its saved key. */
  keyMasks: Table<string>
  /** Of the local mode: the members by their ids, and the engine of each thread. */
  members: Map<ThreadId, MemberConfig>
  backends: Table<MemberBackend>
}

/** What a restart of the process would lose. */
interface Running {
  instances: Map<string, Instance>
  desks: Map<ThreadId, Desk>
  heldGroups: Map<string, HeldGroup>
  /** The words of the next segments of speech; with null the recogniser fails. */
  toHear: (string | null)[]
  /** A test's own, which goes by the sound and takes no time. */
  recogniser?(pcm: Buffer): string
  lastTurn: number
  lastTask: number
  work: Work
  /** Work ended while no device was there to see it. */
  missedWork: boolean
  /** Ends the agents' own life; absent while they have none. */
  life?: AbortController
  /** Who answers a line. */
  scriptFor: (account: Account, thread: ThreadId, text: string) => Script
}

export type Entry = WireEntry & { brain: ThreadId }
export type EntryDraft = Omit<Partial<WireEntry>, 'seq' | 'brain'>

export const ASSISTANT = 'assistant'
export const DEMO = { uid: 'demo', email: 'demo@uvra.test', password: 'demodemo' }

const ASSISTANT_ALIASES = ['', 'master', 'orlavo']
/** As many as a device keeps. */
const HISTORY_WINDOW = 600

export function createAccount(service: Service, known: Partial<Identity> = {}): Account {
  const account: Account = {
    uid: randomUUID(),
    email: '',
    password: '',
    verified: false,
    lastIssued: 0,
    revokedUpTo: 0,
    ...known,
    clock: service.clock,
    scriptFor: service.scriptFor,
    computers: [],
    feed: [],
    projects: [],
    gmail: '',
    files: new Map(),
    agentRuns: [],
    dashboardExtras: {},
    entries: [],
    lastSeq: 0,
    removed: [],
    resetEpochs: table(),
    takenIds: new Set(),
    epochsByRequest: new Map(),
    historyWindow: HISTORY_WINDOW,
    lang: 'en',
    langChosen: false,
    activeThread: ASSISTANT,
    agentNames: table(),
    mutedThreads: new Set(),
    voices: table(),
    statusVoiceOff: false,
    depths: table(),
    assistantEffort: { supported: ['low', 'high'], default: 'low', choice: 'auto', revision: 1, actual: 'low' },
    byoKey: { set: false },
    keyMasks: table(),
    members: new Map(),
    backends: table(),
    instances: new Map(),
    desks: new Map(),
    heldGroups: new Map(),
    toHear: [],
    lastTurn: 0,
    lastTask: 0,
    work: noWork(),
    missedWork: false,
  }
  service.accounts.set(account.uid, account)
  if (account.email) service.furnish?.(account)
  return account
}

export function noWork(): Work {
  const maps = { questions: new Map(), dispatches: new Map(), texts: new Map(), edits: new Map() }
  return { ended: new AbortController(), background: [], stopResults: new Set(), ...maps }
}

export function accountByEmail(service: Service, email: string): Account | undefined {
  return email ? [...service.accounts.values()].find((account) => account.email === email) : undefined
}

/** Always there: whoever deletes it finds a fresh one at the next sign-in. */
export function demoAccount(service: Service): Account {
  const uid = service.deletedUids.has(DEMO.uid) ? randomUUID() : DEMO.uid
  return accountByEmail(service, DEMO.email) ?? createAccount(service, { ...DEMO, uid, verified: true })
}

/** A reply unless the draft says otherwise. Nobody is told yet. */
export function addEntry(account: Account, brain: ThreadId, draft: EntryDraft): Entry {
  const seq = ++account.lastSeq
  const entry: Entry = { ts: account.clock.now(), r: 'cc', kind: 'text', ...draft, seq, brain }
  if (entry.r === 'cc') entry.rid ??= `r-${randomUUID()}`
  account.entries.push(entry)
  return entry
}

export function entriesOf(account: Account, thread: ThreadId): Entry[] {
  return account.entries.filter(({ brain }) => brain === thread)
}

export function epochOf(account: Account, thread: ThreadId): number {
  return account.resetEpochs[thread] ?? 0
}

/** The thread that a frame or a request names. */
export function threadNamed(name: unknown): ThreadId {
  const text = asText(name)
  return ASSISTANT_ALIASES.includes(text) ? ASSISTANT : text
}

export function threadOfAgent({ agentId }: Pick<AgentRow, 'agentId'>): ThreadId {
  return `agent:${agentId}`
}

export function agentsOf(account: Account): AgentRow[] {
  return account.computers.flatMap(({ agents }) => agents)
}

export function agentOfThread(account: Account, thread: ThreadId): AgentRow | undefined {
  return agentsOf(account).find((agent) => threadOfAgent(agent) === thread)
}

export function computerOf(account: Account, agent: AgentRow): ComputerRow | undefined {
  return account.computers.find(({ agents }) => agents.includes(agent))
}

export function threadsOf(account: Account): ThreadId[] {
  return [ASSISTANT, ...agentsOf(account).map(threadOfAgent), ...account.members.keys()]
}

export function nameOfAgent(account: Account, agent: AgentRow): string {
  return account.agentNames[agent.agentId] || agent.name
}
