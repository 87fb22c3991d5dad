/** The usage bar: how much of its limits the engine behind a thread has used. Old figures are dimmed, not dropped. */

import './quota.css'
import { t } from '@/i18n'
import { h, setAttr } from '@/ui/dom'
import { type BarView, bareView, blankView, quotaView, type WindowView } from '@/ui/quota-windows'
import { createRefill, type Refill } from '@/ui/refill'
import type { Surface } from '@/util/agent-surfaces'
import { isAgentThread } from '@/util/brain-id'
import { fmtTime } from '@/util/format'
import { asNumber } from '@/util/read'
import { onWipe } from '@/util/wipe'
import type { EngineQuota, ThreadId } from '@/wire/types'

export interface QuotaDeps {
  header: HTMLElement
  /** The thread that the bar speaks for. */
  topBarBrainKey(): ThreadId
  /** Of that thread: null when it has none, nothing while that is not known. */
  getQuota(): EngineQuota | null | undefined
  /** When the last dashboard came; 0 before the first. */
  getDashAt(): number
  agentUnavailNow(surface: Surface, thread: ThreadId): boolean
}

const QUOTA_STALE_MS = 120_000
const LOADING_MS = 8000
/** The two classic windows, by the digit in their cells' ids. */
const WINDOW_DIGITS = ['5', '7']

let deps: QuotaDeps
let bar: HTMLElement
let refill: Refill
/** The thread whose record the bar has been waiting for, and since when. */
let awaited = { thread: '', since: 0 }

/** Gives the bar, at whose end the usage ring has its place. */
export function initQuota(record: QuotaDeps): HTMLElement {
  deps = record
  const cells = h('span', { id: 'qcells' })
  bar = h('div', { id: 'quotabar' }, cells)
  refill = createRefill(cells)
  deps.header.append(bar)
  return bar
}

export function renderQuota(): void {
  const view = currentView()
  bar.toggleAttribute('hidden', !view)
  bar.toggleAttribute('data-blank', !deps.getQuota())
  if (!view) return
  const readAt = deps.getDashAt()
  const stale = readAt > 0 && Date.now() - readAt > QUOTA_STALE_MS
  setAttr(bar, 'class', stale ? `${view.form} qstale` : view.form)
  setAttr(bar, 'title', stale ? t('quota.stale', { t: fmtTime(readAt) }) : t('quota.bar_title'))
  refill(view, () => [
    h('span', { id: 'qkind' }, view.kind),
    ...view.windows.map((window, at) => segment(window, view.form === 'legacy' ? WINDOW_DIGITS[at] : undefined)),
  ])
}

onWipe('quota, depth, own key and push', () => {
  awaited = { thread: '', since: 0 }
})

/** Nothing for an agent that has no source for its quota. */
function currentView(): BarView | undefined {
  const thread = deps.topBarBrainKey()
  if (deps.agentUnavailNow('quota', thread)) return thread === 'assistant' ? bareView(t('quota.loading')) : undefined
  if (thread !== awaited.thread) awaited = { thread, since: Date.now() }
  const quota = deps.getQuota()
  if (quota) return quotaView(quota)
  if (!isAgentThread(thread)) return bareView()
  const graceMs = asNumber(Reflect.get(window, '__quotaLoadingMs')) || LOADING_MS
  return blankView(quota === undefined && Date.now() - awaited.since < graceMs)
}

function segment({ label, value, tone, tail }: WindowView, n: string | undefined): HTMLElement {
  return h(
    'span',
    { id: n && `qseg${n}`, class: 'qseg' },
    h('span', { id: n && `q${n}lbl`, class: 'qlab' }, label),
    h('b', { id: n && `q${n}val`, class: tone }, value),
    tail && h('span', { id: n && `q${n}rst`, class: 'qtail' }, tail),
  )
}
