/** The face of a thread, in the chat header and on its row. */

import { type Avatar, agentAvatar } from '@/util/agent-avatar'
import { h } from './dom'
import { icon, symbol } from './icon'

const drawn = new WeakMap<HTMLElement, { kind: string; custom?: string; face: HTMLElement }>()

/** Puts the face first into `host`, unless it is there. */
export function syncHeadAvatar(host: HTMLElement, kind: string, custom?: string): void {
  const before = drawn.get(host)
  if (before?.kind === kind && before.custom === custom) return
  const avatar = agentAvatar(kind, custom)
  const face = h('span', { class: `av-pic av-${avatar.src}` }, drawingOf(avatar))
  before?.face.remove()
  host.prepend(face)
  host.dataset.av = avatar.src
  drawn.set(host, { kind, custom, face })
}

function drawingOf(avatar: Avatar): Element {
  if (avatar.src === 'custom') return h('img', { src: avatar.address, alt: '' })
  return avatar.src === 'generic' ? icon(avatar.icon) : symbol(avatar.picture)
}
