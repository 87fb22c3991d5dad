/** What the slash menu lists: headings, one row for each entry, and a sentence where there are none. */

import { type MessageKey, t } from '@/i18n'
import { absUrl } from '@/net/backend'
import type { AgentSkills, SkillEntry } from '@/util/agent-skills'
import { h } from '../dom'

export type SkillView = 'skills' | 'plugins'

const PICTURE = /^(?:https?:\/\/|data:image\/(?:png|jpeg|webp);base64,|\/(?![/\\]))/

export function listOf(rows: SkillEntry[], state: AgentSkills, view: SkillView, query: string): HTMLElement[] {
  const notes = notesOf(rows, state, view, query).map((key) =>
    h('div', { class: 'composer-menu-empty', role: 'status' }, t(key)),
  )
  const headed = rows.flatMap((entry, at) => {
    const heading = h('div', { class: 'composer-menu-group', role: 'presentation' }, t(`skills.kind.${entry.kind}`))
    return entry.kind === rows[at - 1]?.kind ? rowOf(entry, at) : [heading, rowOf(entry, at)]
  })
  return [...notes, ...headed]
}

/** A supplied icon is a picture's address or plain text, never markup. The style sheet draws the built-in ones. */
export function menuIcon(kind: string, supplied = ''): HTMLElement {
  const src = supplied.startsWith('/') ? absUrl(supplied) : supplied
  const own = PICTURE.test(supplied) ? h('img', { src, alt: '', referrerpolicy: 'no-referrer' }) : supplied
  return h('span', { class: 'composer-menu-icon', 'aria-hidden': 'true', 'data-icon': !supplied && kind }, own)
}

function notesOf(
  rows: SkillEntry[],
  { available, loading }: AgentSkills,
  view: SkillView,
  query: string,
): MessageKey[] {
  const unknown: MessageKey[] = !available && view === 'skills' ? ['skills.unavailable'] : []
  if (rows.length > 0) return unknown
  if (loading) return [...unknown, 'slash.loading']
  if (unknown.length > 0) return unknown
  if (query) return ['skills.no_match']
  return [view === 'plugins' ? 'skills.no_plugins' : 'skills.empty']
}

function rowOf({ name, description, kind, icon, argHint, connector }: SkillEntry, at: number): HTMLElement {
  const choice = connector ? { 'aria-disabled': 'true' } : { 'data-cmd': name }
  const hint = argHint ? [' ', h('span', { class: 'slasharg' }, argHint)] : []
  return h(
    'div',
    { id: `composer-skill-${at}`, class: 'mdlrow slashrow', role: 'option', ...choice },
    menuIcon(kind, icon),
    h(
      'div',
      { class: 'composer-menu-copy' },
      h('div', { class: 'mdlname' }, h('bdi', null, connector ? name : `/${name}`, ...hint)),
      h('div', { class: 'slashdesc', title: description, dir: 'auto' }, description),
    ),
  )
}
