/** Provider, model and key. The key lives in its field until it is handed over, and nowhere else. */

import { t } from '@/i18n'
import { isByoKeyArriving } from '@/net/ws'
import { type Choice, canSwitchNow, provHint } from '@/ui/byo-connect'
import { createByoForget } from '@/ui/byo-forget'
import { lineEl, showLine } from '@/ui/byo-line'
import { eraseField, h, isEnter, setText } from '@/ui/dom'
import { labelled, secretField, textField } from '@/ui/fields'
import { setError } from '@/ui/notify'
import { createRefill } from '@/ui/refill'
import { detectProvFromKey } from '@/util/misc'
import { byoSwitchTo, connectKey, lastChoice, statusLine } from './connection'
import {
  byoProvList,
  CUSTOM_MODEL,
  type Entry,
  getByoKey,
  missingModelsNote,
  modelEntries,
  providerEntries,
} from './offers'

const KEY_MIN_CHARS = 20
const USUAL_PROVIDER = 'claude'

export function createForm() {
  const provider = createSelect('brainprov', onProviderPick)
  const model = createSelect('brainmodelsel', onModelPick)
  const custom = textField('byoprov.model_ph', { id: 'brainmodelcustom', dir: 'auto', onchange: switchAtOnce })
  const key = secretField('byo.ph', {
    id: 'brainkey',
    oninput: onKeyTyped,
    onkeydown: (event) => isEnter(event) && void connect(),
  })
  const forget = createByoForget(getByoKey, () => provider.el.value)
  const note = lineEl('brainmodelnote')
  const hint = lineEl('brainprovhint')
  const status = lineEl('brainbyostatus')
  const go = { type: 'button', id: 'brainkeysave', class: 'cfmbtn cfmok', 'data-i18n': 'byo.go' }
  const el = h(
    'div',
    { id: 'brainbyobox', class: 'form', hidden: true },
    labelled('byoprov.pick', provider.el),
    forget.el,
    labelled('byoprov.pickmodel', model.el),
    note,
    custom,
    labelled('eng.name.api', key),
    hint,
    h('button', { ...go, onclick: () => void connect() }, t('byo.go')),
    status,
  )
  /** An id and no flag: once the app itself moves the select, it no longer matches. */
  let pickedByHand = ''

  return { el, isOpen: () => !el.hidden, show, draw, erase }

  function show(open: boolean): void {
    el.toggleAttribute('hidden', !open)
    erase()
    if (!open) return
    const last = lastChoice()
    provider.fill(providerEntries(), last.provider || provider.el.value || USUAL_PROVIDER)
    fillModels(last.model)
    key.focus()
  }

  function erase(): void {
    if (key.value) eraseField(key)
  }

  /** Runs with every dashboard. A list of models that is there is never reset, nor is anything typed. */
  function draw(): void {
    if (el.hidden) return
    provider.fill(providerEntries(), provider.el.value || lastChoice().provider || USUAL_PROVIDER)
    if (model.el.length === 1 && modelEntries(provider.el.value).length > 1) fillModels(custom.value)
    setText(note, missingModelsNote())
    forget.draw()
    showLine(hint, hintLine())
    showLine(status, statusLine())
  }

  function hintLine() {
    const shown = provider.el.value
    return provHint({
      hasKey: typedKey() !== '',
      detected: shown !== '' && detectedProvider() === shown,
      picked: shown !== '' && pickedByHand === shown,
      name: provider.el.selectedOptions[0]?.text ?? shown,
    })
  }

  /** Without `wanted` the first is chosen; one that is not listed goes into the field. */
  function fillModels(wanted = ''): void {
    const entries = modelEntries(provider.el.value)
    const unlisted = wanted !== '' && !entries.some(([id]) => id === wanted)
    model.fill(entries, unlisted ? CUSTOM_MODEL : wanted)
    custom.value = unlisted ? wanted : ''
    custom.hidden = model.el.value !== CUSTOM_MODEL
  }

  /** Copied out of a mail or a terminal, it brings their line breaks along, which the field turns into blanks. */
  function typedKey(): string {
    return key.value.replace(/[\s\p{Cf}]/gu, '')
  }

  function detectedProvider(): string {
    return detectProvFromKey(typedKey(), byoProvList())
  }

  function onKeyTyped(): void {
    const detected = detectedProvider()
    if (detected && detected !== provider.el.value) {
      provider.el.value = detected
      fillModels()
    }
    draw()
  }

  function onProviderPick(): void {
    pickedByHand = provider.el.value
    fillModels()
    switchAtOnce()
    draw()
  }

  function onModelPick(): void {
    custom.hidden = model.el.value !== CUSTOM_MODEL
    if (!custom.hidden) custom.focus()
    switchAtOnce()
  }

  function chosen(): Choice {
    return { provider: provider.el.value, model: (custom.hidden ? model.el : custom).value.trim() }
  }

  /** An empty field must not take the place of the chosen model. */
  function switchAtOnce(): void {
    if (chosen().model) byoSwitchTo(chosen())
  }

  async function connect(): Promise<void> {
    const typed = typedKey()
    if (!typed && isByoKeyArriving()) return
    if (!typed && canSwitchNow(getByoKey(), provider.el.value)) {
      if (chosen().model) byoSwitchTo(chosen())
      else custom.focus()
      return
    }
    if (typed.length < KEY_MIN_CHARS) return setError(t('byo.badkey'))
    if (!provider.el.value || !(await connectKey(typed, chosen()))) return
    erase()
    draw()
  }
}

/** Its options are replaced only when they differ, so a list that is unfolded stays so. */
function createSelect(id: string, onchange: () => void) {
  const el = h('select', { id, class: 'field', onchange })
  const refill = createRefill(el)
  return {
    el,
    fill(entries: Entry[], wanted: string): void {
      refill(entries, () => entries.map(([value, text]) => h('option', { value }, text)))
      const at = Math.max(
        entries.findIndex(([value]) => value === wanted),
        0,
      )
      if (el.selectedIndex !== at) el.selectedIndex = at
    },
  }
}
