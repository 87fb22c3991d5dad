/**
 * A name edited where it stands. The editor sends nothing: it hands the cleaned name to its caller.
 * It is not fetched at first use, because an iPhone raises its keyboard only for a focus given within the tap.
 */

import { t } from '@/i18n'
import { AGENT_NAME_MAX, sanAgentName } from '@/util/agent-label'
import { closestTo, h, isComposing } from './dom'

/** Without `typed` the user is asked for the name. */
export type OnRename = (agentId: string, current: string, typed?: string) => void

export interface InlineRename {
  /** Shows the name. It is only hidden, so that an update of it never overwrites what is being typed. */
  label: HTMLElement
  /** Where the input goes. */
  host: HTMLElement
  agentId: string
  name: string
  onRename: OnRename
  onFinish(): void
}

export interface InlineEditor {
  cancel(): void
}

export function beginInlineRename({ label, host, agentId, name, onRename, onFinish }: InlineRename): InlineEditor {
  const opener = document.activeElement
  const open = new AbortController()
  const input = h('input', {
    class: 'inline-rename',
    value: name,
    maxlength: AGENT_NAME_MAX,
    dir: 'auto',
    autocomplete: 'off',
    autocapitalize: 'off',
    spellcheck: 'false',
    enterkeyhint: 'done',
    'aria-label': t('rename.inline_aria'),
    onkeydown: onKey,
    onblur: () => close('save'),
    onclick: (event) => event.stopPropagation(),
  })
  // On a phone a tap on something that takes no focus does not always end it here. To answer an agent is no end.
  const onPress = (press: Event) => press.target === input || closestTo(press, '#askhuman') || close('save')
  document.addEventListener('pointerdown', onPress, { capture: true, signal: open.signal })

  label.hidden = true
  host.classList.add('renaming')
  host.append(input)
  input.focus()
  input.select()
  // A name that the computer reports may be longer than one that can be typed; untouched, it is not cut.
  const untouched = input.value
  return { cancel: () => close('cancel') }

  function onKey(event: KeyboardEvent): void {
    event.stopPropagation()
    if (isComposing(event) || (event.key !== 'Enter' && event.key !== 'Escape')) return
    event.preventDefault()
    close(event.key === 'Enter' ? 'save' : 'cancel')
    if (opener instanceof HTMLElement) opener.focus()
  }

  function close(how: 'save' | 'cancel'): void {
    if (open.signal.aborted) return
    open.abort()
    const typed = sanAgentName(input.value)
    input.remove()
    label.hidden = false
    host.classList.remove('renaming')
    onFinish()
    if (how === 'save' && input.value !== untouched && typed && typed !== name) onRename(agentId, name, typed)
  }
}
