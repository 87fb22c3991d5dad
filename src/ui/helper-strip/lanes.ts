/** The lanes of a workflow, and the card of an order that the cloud assistant gave to one agent on a computer. */

import { t } from '@/i18n'
import { agentThread } from '@/util/brain-id'
import { agentRowOf } from '@/util/brain-name'
import { engineByKind } from '@/util/engines'
import { intlLocale } from '@/util/format'
import type { HelperLane, HelperPhase, HelperTask } from '@/wire/types'
import { type Child, h } from '../dom'
import { clockEl, dot, dotted, foldKey, isUnfolded, rawLogEl, said, stateText } from './kit'

/** The one lane of such an order; nothing for every other task. */
export function remoteLane({ agentId, kind, lanes }: HelperTask): HelperLane | undefined {
  return agentId === 'assistant' && kind === 'agent' && lanes?.[0]?.aid ? lanes[0] : undefined
}

/** Its name, and who does it where. The words that the agent was given never become the name. */
export function remoteTitle(task: HelperTask, { aid = '', t: taskName, who, k }: HelperLane) {
  const row = agentRowOf(agentThread(aid))
  const runners = [...new Set([row?.name?.trim(), who])].filter(Boolean)
  const name = taskName || runners[0] || task.name
  return { name, facts: [...runners.filter((runner) => runner !== name), kindName(k || row?.agentKind)] }
}

export function remoteBody(lane: HelperLane): HTMLElement {
  const asked = lane.l ? [h('p', { class: 'hs-cap' }, t('acw.hp.asked')), said(lane.l)] : []
  return h('div', { class: 'hs-rm' }, ...laneFacts(lane), ...asked, lane.r ? said(lane.r) : null, rawLogEl(lane))
}

export function laneRows({ hid, lanes = [] }: HelperTask, phase: HelperPhase): HTMLElement {
  const own = lanes.filter(({ p }) => p === phase.i)
  const el = h('div', { class: 'hs-lanes' }, ...own.flatMap((lane) => laneRow(`${hid}:${lane.i}`, lane)))
  el.style.setProperty('--lanes', String(own.length))
  return el
}

function laneRow(key: string, lane: HelperLane): Child[] {
  const { st, aid, r } = lane
  const cells = [
    dot(st),
    h('bdi', { class: 'hs-l-nm' }, lane.t || lane.l || t('acw.hp.noname_lane')),
    h('span', { class: `hs-pill st-${st}` }, stateText(st)),
    clockEl(lane, st) ?? h('span', { class: 'hs-l-none' }, '—'),
    ...laneFacts(lane, lane.who, kindName(lane.k)),
  ]
  if (st !== 'done' && !aid) return [h('div', { class: `hs-lane st-${st}` }, ...cells)]
  const body = isUnfolded('lane', key) ? [(Boolean(r) || !aid) && said(r), aid ? rawLogEl(lane) : null] : []
  return [foldKey(`hs-lane can st-${st}`, 'lane', key, ...cells), ...body]
}

function laneFacts({ tok, q, st, n: note }: HelperLane, ...runner: Child[]): Child[] {
  const facts = dotted(
    ...runner,
    tok && t('acw.hp.tokens', { n: tok.toLocaleString(intlLocale()) }),
    st === 'queued' && q && t('acw.hp.ahead', { n: q }),
  )
  return [
    facts.length > 0 && h('span', { class: 'hs-l-facts' }, ...facts),
    note ? h('span', { class: 'hs-l-note', dir: 'auto' }, note) : null,
  ]
}

function kindName(kind: string | undefined): string | undefined {
  return engineByKind(kind)?.displayName ?? kind
}
