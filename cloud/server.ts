/** The service for a test: on a free port, quiet until asked, with a journal, faults, and a hand in its store. */

import { randomInt, randomUUID } from 'node:crypto'
import { mediaKindOf } from '@/util/upload-rules'
import { FRAME } from '@/wire/frames'
import type { AgentRow, McpEndpoint, ThreadId } from '@/wire/types'
import { announceDashboard } from './dashboard'
import { demoComputers } from './demo/cast'
import { endLife, startLife } from './demo/life'
import { createFaults } from './faults'
import { createTap, type Rule } from './faults/tap'
import { type FileDraft, storeFile } from './files'
import { announceEntries } from './history'
import { listen } from './host'
import { createJournal } from './journal'
import { createService, type Mail, type ServiceOptions } from './service'
import { announce } from './socket/line'
import { type Account, addEntry, agentsOf, createAccount, type Entry, type EntryDraft, entriesOf } from './store'
import { issueToken } from './tokens'
import { type Script, startChore } from './turns'
import { startBackground, type TaskDraft } from './work/background'
import { ask } from './work/questions'

export type Cloud = Awaited<ReturnType<typeof createCloud>>

interface AccountOptions {
  email?: string
  password?: string
  verified?: boolean
  /** Whether it has Studio (Atlas, Nova, Iris) and Office (Juno, Otto), all idle. */
  computers?: boolean
}

export async function createCloud({ tls = false, ...options }: Partial<ServiceOptions> & { tls?: boolean } = {}) {
  const journal = createJournal()
  const rules = new Set<Rule>()
  const mail: Mail[] = []
  const service = createService({
    secret: randomUUID(),
    makeCode: () => String(randomInt(100_000, 1_000_000)),
    onMail: (sent) => mail.push(sent),
    onCrash: (report) => journal.note({ kind: 'crash', report }),
    ...options,
  })
  service.tap = createTap(rules, journal)
  const faults = createFaults(service, rules, journal)
  const host = await listen(service, 0, tls)
  const hosts = [host]

  function account({ computers = true, ...identity }: AccountOptions = {}): Account {
    const email = `person${service.accounts.size + service.deletedUids.size + 1}@uvra.test`
    const made = createAccount(service, { email, password: 'correct horse', verified: true, ...identity })
    made.computers = computers ? demoComputers(service.clock.now()) : []
    return made
  }

  const me = account({ email: 'me@uvra.test' })

  return {
    url: host.url,
    journal,
    faults,
    /** The codes and reset links that went out. */
    mail,
    /** The account that devices are signed in to, and that everything below means, unless told otherwise. */
    me,
    /** Makes one more. */
    account,
    token: (of = me) => issueToken(service, of),
    until: journal.until,
    /** Lets the service's time pass at once. The page's clock is the browser's business. */
    skip: service.clock.skip,
    /** Makes `skip` the only way for the service's time to pass: a turn stays where it is, however slow the test. */
    freeze: service.clock.freeze,

    /** Stores an entry that nobody asked for, a reply unless it says otherwise, and tells the devices. */
    say(thread: ThreadId, entry: string | EntryDraft, of = me): Entry {
      const stored = addEntry(of, thread, typeof entry === 'string' ? { text: entry } : entry)
      announceEntries(of, thread, [stored])
      return stored
    },

    /** The same for a picture, a video or any other file. */
    show(thread: ThreadId, file: FileDraft, of = me): Entry & { url: string } {
      const { url, name, mime } = storeFile(of, 'relay-files', file)
      const stored = addEntry(of, thread, { kind: mediaKindOf(mime), url, name, mime })
      announceEntries(of, thread, [stored])
      return Object.assign(stored, { url })
    },

    /** The texts of a thread as the store has them, oldest first. */
    texts: (thread: ThreadId, of = me) =>
      entriesOf(of, thread).flatMap(({ text, edited }) => edited?.text ?? (text || [])),

    /** What is understood of the next segments of speech, one text each. With null the recogniser fails. */
    hear: (...words: (string | null)[]) => void me.toHear.push(...words),

    /** From now on `script` answers every line, in any thread. */
    script(script: Script, of = me): void {
      of.scriptFor = () => script
    },

    /** Work of an agent that nobody asked for in the chat. */
    chore: (thread: ThreadId, task: string, script: Script) => startChore(me, thread, task, script),

    /** Iris asks all devices; gives whether she was allowed. */
    ask: (question: string, kind?: 'handoff') => ask(me, 'agent:iris', question, kind),

    /** A running background task, with the operation that moves it on. */
    background: (task: TaskDraft) => startBackground(me, task),

    /** Edits the store, then sends a dashboard. */
    change(edit: (account: Account) => void, of = me): void {
      edit(of)
      announceDashboard(of)
    },

    changeAgent(agentId: string, fields: Partial<AgentRow>, of = me): void {
      const agent = agentsOf(of).find((row) => row.agentId === agentId)
      if (!agent) throw new Error(`There is no agent "${agentId}".`)
      Object.assign(agent, { statusAt: service.clock.now() }, fields)
      announceDashboard(of)
    },

    /** As when they are changed in the desktop app. */
    setMcpEndpoints(endpoints: McpEndpoint[], of = me): void {
      of.dashboardExtras.mcpEndpoints = endpoints
      announce(of, { type: FRAME.MCP_ENDPOINTS, ok: true, endpoints })
    },

    /** The agents' own life, as in the demo. */
    life: (on: boolean, of = me) => (on ? startLife(of) : endLife(of)),

    /** Serves the pages on a second port too, from where they must reach the service across origins. */
    async secondOrigin(): Promise<string> {
      const second = await listen(service, 0, tls)
      hosts.push(second)
      faults.origin(host.url)
      return second.url
    },

    close(): void {
      faults.reset()
      for (const each of hosts) each.close()
    },
  }
}
