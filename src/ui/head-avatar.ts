/** The face of a thread, in the chat header and on its row: the cloud assistant's mark, an engine's picture, or a line icon. */

import { agentKindIcon } from '@/util/agent-kind'
import { ASSISTANT_AVATAR, engineByAlias } from '@/util/engines'
import { h } from './dom'
import { icon, symbol } from './icon'

const drawn = new WeakMap<HTMLElement, { kind: string; face: HTMLElement }>()

/** Puts the face of `kind` ("assistant", an engine's, or "" while unknown) first into `host`, unless it is there. */
export function syncHeadAvatar(host: HTMLElement, kind: string): void {
  const before = drawn.get(host)
  if (before?.kind === kind) return
  const { src, drawing } = agentAvatar(kind)
  const face = h('span', { class: `av-pic av-${src}` }, drawing)
  before?.face.remove()
  host.prepend(face)
  host.dataset.av = src
  drawn.set(host, { kind, face })
}

function agentAvatar(kind: string): { src: string; drawing: SVGSVGElement } {
  if (kind === 'assistant') return { src: 'assistant', drawing: symbol(ASSISTANT_AVATAR) }
  const picture = engineByAlias(kind)?.avatar
  return picture ? { src: 'engine', drawing: symbol(picture) } : { src: 'generic', drawing: icon(agentKindIcon(kind)) }
}
