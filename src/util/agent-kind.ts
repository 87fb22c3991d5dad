/** What an engine kind is called and how it is drawn. */

import { t } from '@/i18n'
import { engineByKind } from './engines'
import { table } from './table'

/** Says which model catalogue applies. */
export { engineFamily as agentKindFamily } from './engines'

export type KindIcon = 'square-terminal' | 'code-xml' | 'box' | 'sparkle' | 'monitor'

const AGENT_KIND_ICON = table<KindIcon>({
  'claude-code': 'square-terminal',
  codex: 'code-xml',
  aider: 'box',
  'gemini-cli': 'sparkle',
})

export function agentKindIcon(kind: string): KindIcon {
  return AGENT_KIND_ICON[kind] ?? 'monitor'
}

/** The brand name; just "computer" for a kind that we do not know. */
export function agentKindLabel(kind: string | undefined): string {
  return engineByKind(kind)?.displayName ?? t('agent.computer')
}
