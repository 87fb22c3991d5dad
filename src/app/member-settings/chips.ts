/** What fills the member form at a tap: a template, or an agent that was found on the machine. */

import { t } from '@/i18n'
import { h } from '@/ui/dom'
import { toast } from '@/ui/notify'
import { isMasterId } from '@/util/brain-id'
import type { DiscoveredAgent } from '@/wire/types'

export interface Draft {
  /** The beginning of its id. */
  id: string
  name: string
  self: string
  remote: boolean
}

const MEMBER_TEMPLATES = [
  ['coder', '💻'],
  ['web', '🌐'],
  ['video', '🎬'],
  ['writer', '✍️'],
  ['research', '🔬'],
  ['assistant', '🤖'],
  ['remote', '🛰️'],
] as const

const TEMPLATE_TOAST_MS = 3000
const ALREADY_TOAST_MS = 2500
const HINT_TOAST_MS = 4500
const PREFILLED_TOAST_MS = 3500

/** A member under one of the cloud assistant's names would share its thread. */
export function uniqueMemberId(prefix: string, taken: string[]): string {
  let id = prefix
  for (let n = 2; taken.includes(id) || isMasterId(id); n++) id = prefix + n
  return id
}

export function templateChips(fill: (draft: Draft) => void): HTMLElement[] {
  return MEMBER_TEMPLATES.map(([id, emoji]) => {
    const name = t(`member.tpl.${id}.title`)
    function applyTemplate(): void {
      fill({ id, name, self: t(`member.tpl.${id}.self`), remote: id === 'remote' })
      toast(t('member.tpl.applied', { name }), TEMPLATE_TOAST_MS)
    }
    return h('button', { type: 'button', 'data-key': id, onclick: applyTemplate }, `${emoji} ${name}`)
  })
}

export function discoveredChip(agent: DiscoveredAgent, taken: string[], fill: (draft: Draft) => void): HTMLElement {
  const { id = '', name = id, emoji, version, support, self = '', hint } = agent
  const known = support === 'native' || support === 'sidecar' ? support : 'unsupported'
  const tag = agent.added || taken.includes(id) ? 'added' : known
  const words = `${[emoji, name, version].filter(Boolean).join(' ')} · ${t(`member.tag.${tag}`)}`
  return h('button', { type: 'button', 'data-key': id, 'data-tag': tag, onclick: applyDiscovered }, words)

  function applyDiscovered(): void {
    if (tag === 'added') toast(t('member.discover.added', { name }), ALREADY_TOAST_MS)
    else if (tag !== 'native') toast(hint || `${name}：${t('member.tag.unsupported')}`, HINT_TOAST_MS)
    else {
      fill({ id, name, self, remote: false })
      toast(t('member.discover.prefilled', { name }), PREFILLED_TOAST_MS)
    }
  }
}
