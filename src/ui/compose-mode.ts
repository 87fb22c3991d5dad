/** The composer shows the call button or the text field. Every page starts with the voice. */

import { t } from '@/i18n'

interface ComposeModeDeps {
  composeEl: HTMLElement
  toggleBtn: HTMLElement
  /** The button's own text, under its icon. */
  toggleSign: HTMLElement
  ta: HTMLElement
}

let deps: ComposeModeDeps | undefined
let voiceIn = true

export function initComposeMode(given: ComposeModeDeps): void {
  deps = given
  // The key also works while the app is on its way.
  voiceIn = given.composeEl.matches('.voicein')
  given.toggleBtn.onclick = () => {
    setVoiceIn(!voiceIn)
    // Only this tap moves the focus; a redraw never does.
    if (voiceIn) given.ta.blur()
    else given.ta.focus()
  }
}

/** Words that are put into the field for the user to see must not lie hidden behind the call button. */
export function showTextField(): void {
  if (voiceIn) setVoiceIn(false)
}

/** The toggle shows the mode that it leads to. */
export function applyComposeMode(): void {
  if (!deps) return
  const { composeEl, toggleBtn, toggleSign } = deps
  composeEl.classList.toggle('voicein', voiceIn)
  toggleSign.textContent = voiceIn ? '⌨️' : '🎤'
  toggleBtn.title = t(voiceIn ? 'compose.to_type' : 'compose.to_voice')
  toggleBtn.ariaLabel = t('compose.toggle_aria')
}

function setVoiceIn(on: boolean): void {
  voiceIn = on
  applyComposeMode()
}
