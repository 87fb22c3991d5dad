/** The model menu: how the list stands, the default, the models, and a field for one that is not listed. */

import { t } from '@/i18n'
import { type Child, eraseField, h, isEnter, setAttr, setText } from '../dom'
import { createOptionMenu, type OptionMenu, optionRow } from '../option-menu'
import { createRefill } from '../refill'
import { defaultLabel, type Model, picker, pickModel, refreshModels, selectedModel } from './state'

export interface ModelMenu extends OptionMenu {
  draw(): void
}

/** The field is built once and never replaced, so nothing that arrives can disturb the typing. */
export function createModelMenu(id: string, key: HTMLElement, close: () => void): ModelMenu {
  const menu = createOptionMenu(id, key, close)
  const state = h('div', { role: 'status' })
  const field = h('input', {
    class: 'field mdlcustomin',
    autocapitalize: 'off',
    autocomplete: 'off',
    autocorrect: 'off',
    spellcheck: 'false',
    enterkeyhint: 'go',
    dir: 'auto',
    onkeydown: (event) => isEnter(event) && pickTyped(),
  })
  const go = h('button', { type: 'button', class: 'mdlcustomgo', onclick: pickTyped })
  const refillState = createRefill(state)
  const refillList = createRefill(menu.list)
  menu.el.prepend(state)
  menu.el.append(h('div', { class: 'mdlcustom' }, field, go))

  return {
    ...menu,
    show(open) {
      menu.show(open)
      if (open) return
      if (field.value) eraseField(field)
      refillList(null, () => [])
    },
    draw() {
      const line = stateOfList()
      refillState(line, () => (line ? stateLine(line) : []))
      refillList([picker.models, selectedModel(), picker.pending?.id, defaultLabel()], modelRows)
      setAttr(menu.list, 'aria-label', t('model.menu_aria'))
      for (const name of ['placeholder', 'aria-label']) setAttr(field, name, t('model.custom_ph'))
      setText(go, t('model.custom_go'))
    },
  }

  function pickTyped(): void {
    const typed = field.value.trim()
    if (typed) void pickModel(typed)
  }
}

function stateOfList() {
  if (picker.models.length > 0) return undefined
  if (picker.offline) return 'model.offline'
  if (picker.wait === 'over') return 'model.no_catalog'
  return picker.loading || picker.refreshId ? 'model.detecting' : 'model.none_detected'
}

function stateLine(line: NonNullable<ReturnType<typeof stateOfList>>): Child[] {
  const retry = { type: 'button', id: 'mdlretrygo', class: 'mdlcustomgo', onclick: () => void refreshModels() }
  return [
    h('p', { class: line === 'model.detecting' ? 'mdlloading' : 'mdlempty' }, t(line)),
    line === 'model.no_catalog' && h('button', retry, t('model.retry')),
  ]
}

function modelRows(): HTMLElement[] {
  const selected = selectedModel()
  const unlisted = selected && !picker.models.some(({ id }) => id === selected)
  const models: Partial<Model>[] = [{ name: defaultLabel() }, ...(unlisted ? [{ id: selected }] : []), ...picker.models]
  return models.map(({ id = '', name = id, configured }) => {
    const pending = id === picker.pending?.id
    return optionRow(
      { value: id, label: name, selected: id === selected, pending },
      (picked) => void pickModel(picked),
      pending && h('span', { class: 'mdlpend' }, t('model.switching')),
      id === selected && h('span', { class: 'mdlbadge cur' }, t('model.badge_current')),
      configured && h('span', { class: 'mdlbadge cfg' }, t('model.badge_configured')),
    )
  })
}
