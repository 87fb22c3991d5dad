/** The texts that name an agent. The service cleans names with this very module, so it imports nothing. */

/** An agent under the name it is shown by. */
export interface NamedAgent {
  name: string
  cwd: string
}

/** In UTF-16 units, as an input's `maxlength` counts. */
export const AGENT_NAME_MAX = 40

/** Marks that reorder the text around them, and what is left of a character that was cut in two. */
const DECEPTIVE = /[\u202a-\u202e\u2066-\u2069\p{Cs}]/gu
const BLANKS = /[\s\p{Cc}]+/gu

/** A name from elsewhere, as it may stand within our own words: it cannot turn those around. */
export function plainName(raw: unknown): string {
  return typeof raw === 'string' ? raw.replace(DECEPTIVE, '') : ''
}

/** A name as the cloud stores it: one line, trimmed and cut. Cleaning it again changes nothing. */
export function sanAgentName(raw: unknown): string {
  const line = plainName(raw).replace(BLANKS, ' ').trim()
  return plainName(line.slice(0, AGENT_NAME_MAX)).trim()
}

/** The last part of a working directory, on any system. */
export function folderOf(cwd: string): string {
  return cwd.split(/[\\/]/).findLast(Boolean) ?? ''
}

/** "Web shop · northlight": the project tells agents of one name apart. */
export function agentTitle({ name, cwd }: NamedAgent): string {
  const folder = folderOf(cwd)
  return folder === name ? name : dotted(name, folder)
}

export function hasDupNames(agents: readonly NamedAgent[]): boolean {
  return new Set(agents.map((agent) => agent.name)).size < agents.length
}

/** Where an agent works, for rows whose names repeat. */
export function rowWhere(computerName: string, agent: NamedAgent): string {
  return dotted(computerName, folderOf(agent.cwd))
}

/** Joins the texts that say something. */
export function dotted(...texts: (string | undefined)[]): string {
  return texts.filter(Boolean).join(' · ')
}
