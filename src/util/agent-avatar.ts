/** Which face a thread gets: a picture of the user's, the cloud assistant's mark, its engine's picture, or a line icon. */

import { agentKindIcon, type KindIcon } from './agent-kind'
import { ASSISTANT_AVATAR, engineAvatar } from './engines'
import { asText } from './read'

export type Avatar =
  | { src: 'custom'; address: string }
  | { src: 'assistant' | 'engine'; picture: string }
  | { src: 'generic'; icon: KindIcon }

const SAFE_SCHEME = /^(data:image\/|https:\/\/)/i
const OWN_ASSET = /^(\.?\/)?assets\//

/** `kind` is "assistant", an engine's, or "" while it is not known. */
export function agentAvatar(kind: string, custom?: unknown): Avatar {
  const address = customAvatarSrc(custom)
  if (address) return { src: 'custom', address }
  if (kind === 'assistant') return { src: 'assistant', picture: ASSISTANT_AVATAR }
  const picture = engineAvatar(kind)
  return picture ? { src: 'engine', picture } : { src: 'generic', icon: agentKindIcon(kind) }
}

function customAvatarSrc(value: unknown): string | null {
  const address = asText(value).trim()
  return SAFE_SCHEME.test(address) || OWN_ASSET.test(address) ? address : null
}
