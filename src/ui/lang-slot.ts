/** The two language rows of the settings page, each with the list that unfolds below it. */

import { availableLangs, LANG_NAMES, type Lang, pickLang, t } from '@/i18n'
import { createSignature } from '@/util/signature'
import { h } from './dom'
import { icon } from './icon'

export interface LangPicker<Code extends string> {
  value: string
  open: boolean
  toggle(): void
  choose(code: Code): void
}

/** The spoken language that is left to the cloud's detection. */
const AUTO = ''

const signature = createSignature()

export function renderLangSlot(slot: HTMLElement, display: LangPicker<Lang>, speech: LangPicker<string>): void {
  const displayName = t('slot.lang.name')
  const speechName = t('slot.speech.name')
  // The labels count too: a language's texts arrive a moment after the switch to it.
  const shown = [displayName, display.value, display.open, speechName, nameOf(speech.value), speech.open]
  if (!signature.changed(shown) && slot.firstChild) return

  const focused = slot.contains(document.activeElement) ? document.activeElement : null
  const focusedPicker = focused?.closest('.langpicker')?.id
  slot.replaceChildren(
    picker('langDisplay', displayName, availableLangs(), display),
    picker('langSpeech', speechName, [AUTO, ...availableLangs()], speech),
  )
  if (focusedPicker) slot.querySelector<HTMLElement>(`#${focusedPicker} .slot`)?.focus({ preventScroll: true })
}

function picker<Code extends string>(
  id: string,
  name: string,
  codes: Code[],
  { value, open, toggle, choose }: LangPicker<Code>,
): HTMLElement {
  const row = h(
    'button',
    { class: 'slot setpg-row', 'aria-expanded': String(open), onclick: toggle },
    h('span', { class: 'metab-rt' }, name),
    h('span', { class: 'setpg-val' }, label(value)),
    h('span', { class: 'metab-chev' }, icon('chevron-down')),
  )
  const option = (code: Code) => {
    const on = code === value
    const props = { class: on ? 'langopt on' : 'langopt', 'aria-pressed': String(on), onclick: () => choose(code) }
    return h('button', props, label(code), on && icon('check'))
  }
  const list = open && h('div', { class: 'langlist', role: 'group', 'aria-label': name }, ...codes.map(option))
  const onkeydown = ({ key }: KeyboardEvent) => key === 'Escape' && open && toggle()
  return h('div', { id, class: 'langpicker', onkeydown }, row, list)
}

/** Marked with its language, a name gets that language's letter forms and screen-reader voice. */
function label(code: string): HTMLElement {
  return h('bdi', { lang: pickLang(code) || null }, nameOf(code))
}

/** The cloud understands more languages than the app speaks; those go by their code. */
function nameOf(code: string): string {
  if (code === AUTO) return t('slot.speech.auto')
  const lang = pickLang(code)
  return lang ? LANG_NAMES[lang] : code
}
