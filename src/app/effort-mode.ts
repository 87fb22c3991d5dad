/** The thinking-depth row of the settings sheet: a menu where the levels are known, else a key that cycles. */

import { t } from '@/i18n'
import { h, setAttr, setText } from '@/ui/dom'
import { createOptionMenu, optionRow } from '@/ui/option-menu'
import { createRefill } from '@/ui/refill'
import { addSettingRow } from '@/ui/setting-rows'
import type { Surface } from '@/util/agent-surfaces'
import { dashReceived } from '@/util/brain-name'
import {
  assistantEffortState,
  effortDefault,
  effortDesc,
  effortLabel,
  effortPending,
  effortShownAs,
  hasEffortCaps,
  nextEffort,
  onAssistantThread,
  setEffort,
  shownEffort,
  supportedEfforts,
} from '@/util/effort'

export interface EffortModeDeps {
  agentUnavailNow(surface: Surface): boolean
}

let deps: EffortModeDeps

export function initEffortMode(record: EffortModeDeps): void {
  deps = record
  const label = h('span', { id: 'modelbl', class: 'lbl' })
  const prefix = h('span', { class: 'sr-only' })
  const value = h('span')
  const key = h('button', { type: 'button', id: 'mode', onclick: onTap }, prefix, value)
  const menu = createOptionMenu('modemenu', key, () => menu.show(false))
  const refill = createRefill(menu.list)
  const row = h('div', { id: 'modegrp', class: 'grp' }, label, key, menu.el)
  addSettingRow('depth', row, renderMode, () => menu.show(false))

  function renderMode(name: string): void {
    const level = shownEffort()
    const isMenu = hasEffortCaps()
    const offered = depthOffered()
    row.toggleAttribute('hidden', !offered)
    setAttr(key, 'aria-haspopup', isMenu ? 'listbox' : null)
    menu.show(offered && isMenu && menu.isOpen())
    if (!offered) return

    setText(label, name + t('mode.label_suffix'))
    setText(prefix, `${t('effort.btn')} · `)
    setText(value, isKnown() ? depthInForce() + (isMenu ? '\u00a0▾' : '') : '…')
    setAttr(key, 'title', effortDesc(level))
    key.classList.toggle('on', level !== (onAssistantThread() ? 'auto' : effortDefault()))
    // Not `disabled`, which would drop the focus for as long as the receipt takes.
    setAttr(key, 'aria-busy', effortPending() ? 'true' : null)
    setAttr(key, 'aria-disabled', isKnown() && !effortPending() ? null : 'true')
    setAttr(menu.list, 'aria-label', t('effort.btn'))
    refill([onAssistantThread(), supportedEfforts(), effortDefault(), level], () => supportedEfforts().map(levelRow))
  }

  function levelRow(level: string): HTMLElement {
    const selected = level === effortShownAs(shownEffort())
    return optionRow(
      { value: level, label: effortLabel(level), hint: effortDesc(level), selected },
      pick,
      level === effortDefault() && h('span', { class: 'mdlbadge' }, t('effort.badge_default')),
      selected && h('span', { class: 'mdlbadge cur', 'aria-hidden': 'true' }, '✓'),
    )
  }

  function onTap(): void {
    if (effortPending() || !isKnown()) return
    if (hasEffortCaps()) menu.show(!menu.isOpen())
    else void setEffort(nextEffort())
  }

  function pick(level: string): void {
    menu.show(false)
    void setEffort(level)
  }
}

/** Whether the open thread has a depth that can be set. */
export function depthOffered(): boolean {
  return supportedEfforts().length > 0 && !deps.agentUnavailNow('effortInjectable')
}

/** An agent's levels and its default come with its row. */
function isKnown(): boolean {
  return onAssistantThread() || dashReceived()
}

/** For the cloud assistant also what it really used, when that is not what was chosen. */
function depthInForce(): string {
  const level = shownEffort()
  const actual = onAssistantThread() ? assistantEffortState()?.actual : undefined
  const differs = actual && effortShownAs(actual) !== effortShownAs(level)
  return differs ? `${effortLabel(level)} (${effortLabel(actual)})` : effortLabel(level)
}
