/** The model menu: how the list stands, the default, the models, and a field for one that is not listed. */

import { t } from '@/i18n'
import { type Child, h, setAttr } from '../dom'
import { createOptionMenu, type OptionMenu, optionRow } from '../option-menu'
import { createRefill } from '../refill'
import { createCustomRow } from './custom'
import { defaultLabel, type Model, picker, pickModel, refreshModels, selectedModel } from './state'

export interface ModelMenu extends OptionMenu {
  draw(): void
}

/**
 * Wraps the plain option menu, replacing its `show` and adding `draw`. `close` has to end in this
 * `show`, not the inner one, or the typed text and the rows would outlive the closing.
 */
export function createModelMenu(id: string, key: HTMLElement, close: () => void): ModelMenu {
  const menu = createOptionMenu(id, key, close)
  const state = h('div', { role: 'status' })
  const custom = createCustomRow(['mdlcustominput', 'mdlcustomgo'], 'model.custom_ph', (typed) => void pickModel(typed))
  const refillState = createRefill(state)
  const refillList = createRefill(menu.list)
  menu.el.prepend(state)

  return {
    ...menu,
    show(open) {
      menu.show(open)
      // There are two such menus, and only the open one may hold the row's ids.
      if (open && !custom.el.parentNode) menu.el.append(custom.el)
      if (open) return
      custom.erase()
      custom.el.remove()
      refillList(null, () => [])
    },
    draw() {
      const line = stateOfList()
      refillState(line, () => (line ? stateLine(line) : []))
      // The array holds the state that modelRows reads; a new input to the rows belongs here too.
      refillList([picker.models, selectedModel(), picker.pending?.id, defaultLabel()], modelRows)
      setAttr(menu.list, 'aria-label', t('model.menu_aria'))
      custom.draw()
    },
  }
}

/**
 * The order decides: a list already held hides every notice, even when offline, and offline
 * outranks a wait that is over. Undefined means that no line is shown.
 */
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

/**
 * The default row has no id and so gets "", which is also what selectedModel gives when nothing is
 * chosen. With "own" selected but not listed, the rows are the default, "own" under its id as
 * name, then the models.
 */
function modelRows(): HTMLElement[] {
  const selected = selectedModel()
  const unlisted = selected && !picker.models.some(({ id }) => id === selected)
  const models: Partial<Model>[] = [{ name: defaultLabel() }, ...(unlisted ? [{ id: selected }] : []), ...picker.models]
  return models.map(({ id = '', name = id, configured }) => {
    // Without a pending pick this compares with undefined, so the default row's "" does not match
    // by accident.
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
