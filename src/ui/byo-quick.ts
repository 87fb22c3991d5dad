/** The chip above the cloud assistant's composer that switches between the models of the person's own provider. */

import './modelpick.css'
import { t } from '@/i18n'
import { activeBrain } from '@/net/active-brain'
import { getBackend } from '@/net/backend'
import { armPending, clearPending } from '@/util/pending'
import type { ByoModel } from '@/wire/types'
import { type ByoPhase, type Choice, canSwitchNow, cloudKeySet, type KeyRecord, normByoModel } from './byo-connect'
import { h, setAttr, setText } from './dom'
import { icon } from './icon'
import { createCustomRow } from './modelpick/custom'
import { toast } from './notify'
import { createOptionMenu, floatAboveComposer, optionRow } from './option-menu'
import { createRefill } from './refill'

export interface ByoQuickDeps {
  getByoKey(): KeyRecord
  /** Those that the key can call. */
  getModels(provider: string): ByoModel[]
  labelOf(provider: string, model: string): string
  /** True when the switch was handed over. */
  pick(choice: Choice): boolean
  /** `sent` is there from the request on, unless it came to nothing. */
  getState(): { phase: ByoPhase; sent?: Choice; liveModel: string }
}

export const BYOQ_TIMEOUT_MS = 25_000
const TIMEOUT_TOAST_MS = 6000
const SWITCHED_TOAST_MS = 4000
/**
 * Arming and clearing must name the same key, or the timeout would still be announced after the
 * switch has landed.
 */
const TIMER_KEY = 'own-key-switch'

/** Mounts the chip, and gives the operation that redraws it. */
export function initByoQuick(deps: ByoQuickDeps): () => void {
  const label = h('bdi', { id: 'byoqlbl' })
  const chip = h(
    'button',
    { type: 'button', id: 'byoqchip', class: 'mdlchip', 'aria-haspopup': 'listbox', onclick: toggle },
    h('span', { class: 'mdlsign' }, icon('chevrons-up-down')),
    label,
  )
  const bar = h('div', { id: 'byoqbar', hidden: true }, chip)
  const menu = createOptionMenu('byoqmenu', chip, closeMenu)
  const custom = createCustomRow(['byoqcustom', 'byoqgo'], 'byoprov.model_ph', pickModel)
  const refill = createRefill(menu.list)
  // Whether the previous draw showed a switch under way. Only the step from there to a landed one
  // is announced; without it every later redraw would repeat the toast.
  let wasSending = false
  /** A pick is out, and its time is not up: the same pick again would only repeat it. */
  let waiting = false

  menu.el.append(custom.el)
  floatAboveComposer(bar, menu, closeMenu)
  return renderByoQuick

  function context() {
    const byoKey = deps.getByoKey()
    const provider = byoKey?.provider ?? ''
    const models = deps.getModels(provider)
    const { phase, sent, liveModel } = deps.getState()
    const stored = getBackend()
    // A stored choice counts only for the provider now in use, so that a model of another one is
    // never shown as its own.
    const wished = stored?.provider === provider ? stored.model : ''
    // A saved key is not enough: with `set: false` and `saved: ['a']`, `canSwitchNow` gives true
    // for 'a', yet the chip stays away. An unknown `set` does not hide it by itself.
    const inUse = cloudKeySet(byoKey) !== false && canSwitchNow(byoKey, provider)
    return {
      provider,
      models,
      phase,
      hasSwitched: phase === '' && sent !== undefined,
      show: activeBrain === 'assistant' && inUse && models.length > 0,
      // The person's pick shows while its receipt is awaited; else the cloud's word holds.
      sel: normByoModel(phase === 'sending' ? wished || byoKey?.model : byoKey?.model || wished),
      live: normByoModel(liveModel),
    }
  }

  function renderByoQuick(): void {
    const { provider, models, phase, hasSwitched, show, sel, live } = context()
    // The draw that hides the bar still runs to its end, since it must close the menu and stop the
    // timer. Later ones have nothing left to do.
    if (!show && bar.hidden) return
    const name = show ? deps.labelOf(provider, sel) || t('model.pick') : ''
    // Must come before `wasSending` is overwritten below, as it compares the last draw with this
    // one.
    if (show && wasSending && hasSwitched) toast(t('model.switched', { name }), SWITCHED_TOAST_MS)
    wasSending = show && phase === 'sending'
    // Any draw outside the sending phase ends the wait, so a refusal disarms the timeout just as a
    // landed switch does.
    if (!wasSending) stopWaiting()

    bar.toggleAttribute('hidden', !show)
    setText(label, name)
    setAttr(chip, 'aria-label', `${t('model.pick')} · ${name}`)
    setAttr(chip, 'data-kind', phase || (live && live === sel ? 'inuse' : 'set'))
    if (!show) closeMenu()
    if (!menu.isOpen()) return

    setAttr(menu.list, 'aria-label', t('model.menu_aria'))
    refill([models, sel, live], () => models.map((model) => modelRow(model, sel, live)))
    custom.draw()
  }

  // The tick and the badge can sit on different rows: after a switch from 'm' to 'n', 'n' is
  // ticked while 'm' keeps the badge until 'n' has answered a turn.
  function modelRow({ id, label }: ByoModel, sel: string, live: string): HTMLElement {
    return optionRow(
      { value: id, label: label || id, selected: id === sel },
      pickModel,
      id === live && h('span', { class: 'mdlbadge cur' }, t('byoprov.inuse')),
      id === sel && h('span', { 'aria-hidden': 'true' }, '✓'),
    )
  }

  function toggle(): void {
    if (menu.isOpen()) closeMenu()
    else menu.show(true)
    // Runs after the menu is shown, because the rows are filled in only while it is open.
    renderByoQuick()
  }

  function closeMenu(): void {
    menu.show(false)
    custom.erase()
    refill(null, () => [])
  }

  function pickModel(id: string): void {
    const { provider, phase, show, sel } = context()
    const model = normByoModel(id)
    // Picking the selected model again is ignored while it stands or is still awaited. After a
    // failure, or once 25 seconds have passed without an answer, the same pick goes out again.
    const nothingToDo = model === sel && (phase === '' || waiting)
    closeMenu()
    // `pick` is asked last, so nothing is sent unless the other checks pass, and a switch that was
    // not handed over starts no timer.
    if (!show || !model || nothingToDo || !deps.pick({ provider, model })) return
    waiting = true
    armPending(TIMER_KEY, BYOQ_TIMEOUT_MS, () => {
      waiting = false
      toast(t('byoq.timeout'), TIMEOUT_TOAST_MS)
    })
  }

  function stopWaiting(): void {
    waiting = false
    clearPending(TIMER_KEY)
  }
}
