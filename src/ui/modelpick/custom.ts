/** The last row of a model menu: a field for a model that is not listed. Typing alone never sends. */

import { type MessageKey, t } from '@/i18n'
import { eraseField, h, isEnter, setAttr, setText, VERBATIM } from '../dom'

/** Built once and never replaced, so nothing that arrives can disturb the typing. */
export function createCustomRow(
  [fieldId, goId]: [string, string],
  placeholder: MessageKey,
  pick: (model: string) => void,
) {
  const field = h('input', {
    ...VERBATIM,
    id: fieldId,
    class: 'field mdlcustomin',
    enterkeyhint: 'go',
    dir: 'auto',
    onkeydown: (event) => isEnter(event) && pickTyped(),
  })
  const go = h('button', { type: 'button', id: goId, class: 'mdlcustomgo', onclick: pickTyped })

  return {
    el: h('div', { class: 'mdlcustom' }, field, go),
    draw(): void {
      for (const name of ['placeholder', 'aria-label']) setAttr(field, name, t(placeholder))
      setText(go, t('model.custom_go'))
    },
    erase(): void {
      if (field.value) eraseField(field)
    },
  }

  function pickTyped(): void {
    const typed = field.value.trim()
    if (typed) pick(typed)
  }
}
