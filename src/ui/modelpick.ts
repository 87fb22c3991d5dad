/** The model switch: a chip above the composer and a row in the settings sheet, which open the same menu. */

import './modelpick.css'
import { t } from '@/i18n'
import { onWipe } from '@/util/wipe'
import type { Down } from '@/wire/types'
import { h, setAttr, setText } from './dom'
import { icon } from './icon'
import { createModelMenu, type ModelMenu } from './modelpick/menu'
import {
  defaultLabel,
  forgetPicker,
  initModelState,
  type ModelStateDeps,
  modelDisplayName,
  picker,
  refreshModels,
  selectedModel,
  takeModelResult,
} from './modelpick/state'
import { floatAboveComposer } from './option-menu'
import { addSettingRow } from './setting-rows'

export {
  applyServerModelId,
  applyServerModels,
  followStoredModel,
  modelDisplayName,
  requestModels,
} from './modelpick/state'

export interface ModelPickDeps extends ModelStateDeps {
  /** The open thread's engine has models to choose from. */
  applies(): boolean
}

interface Opener {
  /** What goes out of sight with it. */
  home: HTMLElement
  key: HTMLElement
  /** Says that the model is the default one; a narrow chip leaves that out. */
  prefix: HTMLElement
  value: HTMLElement
  menu: ModelMenu
}

let deps: ModelPickDeps
let openers: { chip: Opener; row: Opener } | undefined

export function initModelPick(record: ModelPickDeps): void {
  deps = record
  initModelState(record)
}

/** Only for an account that the cloud lets switch; then for the rest of the page's life. */
export function mountModelSwitch(): void {
  if (openers) return
  const chip = createOpener('modelchip', 'modelmenu', h('div', { class: 'mdlbar' }))
  chip.key.className = 'mdlchip'
  chip.key.prepend(h('span', { class: 'mdlsign' }, '🧠 ', icon('chevrons-up-down')))
  floatAboveComposer(chip.home, chip.menu, () => chip.menu.show(false))

  const label = h('span', { class: 'lbl' })
  const row = createOpener('setmodelbtn', 'setmodelmenu', h('div', { id: 'mdlgrp', class: 'grp' }, label))
  row.home.append(row.menu.el)
  addSettingRow('model', row.home, () => setText(label, t('model.row')), closeMenus)
  openers = { chip, row }
}

export function modelSwitchShown(): boolean {
  return openers !== undefined && deps.applies()
}

/** By its name; "" when the connector has not said which its default is. */
export function modelInForce(): string {
  return modelDisplayName(selectedModel() || deps.getDefaultModel())
}

export function modelPickPending(): boolean {
  return picker.pending !== undefined
}

/** The chip never shows a model that is only asked for. */
export function renderChip(): void {
  if (!openers) return
  const shown = modelSwitchShown()
  const label = modelDisplayName(selectedModel()) || defaultLabel()
  const name = modelInForce() || label
  for (const opener of Object.values(openers)) {
    const { home, key, prefix, value, menu } = opener
    const switching = opener === openers.row && modelPickPending()
    const text = switching ? t('model.switching') : label
    home.toggleAttribute('hidden', !shown)
    setText(prefix, switching ? '' : label.slice(0, -name.length))
    setText(value, switching ? text : name)
    setAttr(key, 'aria-label', `${t('model.pick')} · ${text}`)
    if (!shown) menu.show(false)
    if (menu.isOpen()) menu.draw()
  }
}

export function applyServerModelResult(result: Down<'set_model_result'>): void {
  if (takeModelResult(result)) closeMenus()
}

export function resetForBrain(): void {
  forgetPicker()
  closeMenus()
}

onWipe('model picker', resetForBrain)

function createOpener(keyId: string, menuId: string, home: HTMLElement): Opener {
  const prefix = h('span', { class: 'mdldefault' })
  const value = h('bdi')
  const key = h('button', { type: 'button', id: keyId, 'aria-haspopup': 'listbox', onclick: toggle }, prefix, value)
  const menu = createModelMenu(menuId, key, closeMenus)
  menu.show(false)
  home.append(key)
  return { home, key, prefix, value, menu }

  function toggle(): void {
    const wasOpen = menu.isOpen()
    closeMenus()
    if (wasOpen) return
    menu.show(true)
    void refreshModels()
  }
}

function closeMenus(): void {
  for (const { menu } of Object.values(openers ?? {})) menu.show(false)
}
