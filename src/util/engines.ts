/** Every fact about the coding engines that a connector can run. The cloud and the connector hold the same table. */

export interface Engine {
  /** As the connector reports it. */
  kind: string
  /** Other spellings of the kind, in lower case. */
  aliases: readonly string[]
  /** Set when the engine has a model catalogue and its conversations can be continued. */
  family?: 'claude' | 'codex'
  /** A brand name: never translated. */
  displayName: string
  /** The platform may give it tasks. */
  runnable: boolean
  /** Its conversation outlives a restart of the connector. */
  diskSession: boolean
  /** The id of its picture among the page's drawings. */
  avatar?: string
}

export const ASSISTANT_AVATAR = 'av-assistant'

/** In the order of the list's filter. */
export const ENGINES: readonly Engine[] = [
  {
    kind: 'claude-code',
    aliases: ['claude', 'claude code'],
    family: 'claude',
    displayName: 'Claude Code',
    runnable: true,
    diskSession: true,
    avatar: 'av-claude',
  },
  {
    kind: 'codex',
    aliases: [],
    family: 'codex',
    displayName: 'Codex',
    runnable: true,
    diskSession: true,
    avatar: 'av-codex',
  },
  { kind: 'gemini-cli', aliases: ['gemini'], displayName: 'Gemini CLI', runnable: false, diskSession: false },
  { kind: 'aider', aliases: [], displayName: 'Aider', runnable: false, diskSession: false },
  { kind: 'opencode', aliases: [], displayName: 'OpenCode', runnable: false, diskSession: false },
  { kind: 'openclaw', aliases: [], displayName: 'OpenClaw', runnable: false, diskSession: true },
]

/** Only the canonical spelling counts. */
export function engineByKind(kind: string | undefined): Engine | undefined {
  return ENGINES.find((engine) => engine.kind === kind)
}

export function engineByAlias(kind: string): Engine | undefined {
  const word = kind.trim().toLowerCase()
  return ENGINES.find((engine) => engine.kind === word || engine.aliases.includes(word))
}

export function engineFamily(kind: string): Engine['family'] {
  return engineByAlias(kind)?.family
}

export function engineAvatar(kind: string): Engine['avatar'] {
  return engineByAlias(kind)?.avatar
}
