/** What the user calls an agent. */

import { t } from '@/i18n'
import { thisConn } from '@/net/conn-epoch'
import { uiPrompt } from '@/ui/confirm'
import { renderMyComputersEntry } from '@/ui/my-computers'
import { toast } from '@/ui/notify'
import { AGENT_NAME_MAX, sanAgentName } from '@/util/agent-label'
import { clearTable, type Table, table } from '@/util/table'
import { onWipe } from '@/util/wipe'
import { FRAME } from '@/wire/frames'
import type { AgentRow } from '@/wire/types'
import { blockIfNotLoggedIn, wsSendForCurrentIdentity } from './account'

interface AgentRenameDeps {
  agentNameOverrides: Table<string>
  updateBrainName(): void
}

/** A rename that is on its way: the name before it, the connection that took it, and when. */
interface SentRename {
  name: string
  before: string
  line: object
  at: number
}

/** For this long a dashboard with another name may have been made before the rename arrived. */
const RENAME_CROSSING_MS = 30_000

const sentRenames = table<SentRename>()
let deps: AgentRenameDeps

export function initAgentRename(record: AgentRenameDeps): void {
  deps = record
}

/**
 * The one road of every rename. Without `typed` it asks; an empty name brings back the one that the computer reports.
 * The new name shows once the frame is on its way, and is called done when a dashboard carries it.
 */
export async function renameAgent(agentId: string, current: string, typed?: string): Promise<void> {
  if (blockIfNotLoggedIn()) return
  const raw = typed ?? (await askForName(current))
  if (raw === null || raw === current) return
  const name = sanAgentName(raw)
  if (name === current) return
  if (!(await wsSendForCurrentIdentity({ type: FRAME.SET_AGENT_NAME, agentId, name }))) return toast(t('rename.failed'))

  sentRenames[agentId] = { name, before: current, line: thisConn(), at: Date.now() }
  if (name) deps.agentNameOverrides[agentId] = name
  else delete deps.agentNameOverrides[agentId]
  deps.updateBrainName()
  renderMyComputersEntry()
}

/** A socket can take a frame and never deliver it, so the dashboard has the last word on every rename. */
export function reconcileAgentNameOverrides(rows: AgentRow[]): void {
  for (const [agentId, { name, before, line, at }] of Object.entries(sentRenames)) {
    const row = rows.findLast((one) => one.agentId === agentId)
    // A roster without the agent says nothing about its name.
    if (!row) continue
    const reported = row.name || before
    const sameLine = line === thisConn()
    const done = name ? reported === name : reported !== before
    if (!done && sameLine && Date.now() - at < RENAME_CROSSING_MS) continue
    delete sentRenames[agentId]
    delete deps.agentNameOverrides[agentId]
    if (done) toast(name ? t('rename.done', { name }) : t('rename.cleared'))
    // A cleared name may give way to the same one, so on a line that held there is nothing to tell either way.
    else if (reported === before && (name || !sameLine)) toast(t('rename.failed'))
  }
}

function forgetSentRenames(): void {
  clearTable(sentRenames)
}
onWipe('caches by thread and agent', forgetSentRenames)

function askForName(current: string): Promise<string | null> {
  return uiPrompt({
    title: t('rename.prompt', { name: current }),
    value: current,
    maxLength: AGENT_NAME_MAX,
    placeholder: t('rename.placeholder'),
    okLabel: t('rename.save'),
  })
}
