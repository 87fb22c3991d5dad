/** Around the composer: the suggestions of an empty conversation, and the switch between talking and typing. */

import { onLangChange } from '@/app/on-lang'
import { sendText } from '@/app/text-send'
import { t } from '@/i18n'
import { setComposerText } from '@/ui/composer'
import { byId } from '@/ui/dom'

/** Until calls exist the composer starts, and stays, in typing mode: the page hides the toggle. */
let voiceIn = false

export function wireWelcome(): void {
  for (const chip of [1, 2, 3] as const) {
    byId(`wchip${chip}`).onclick = () => {
      setComposerText(t(`welcome.chip${chip}.say`))
      void sendText()
    }
  }

  const log = byId('log')
  // The paging row stands in an empty thread too.
  const updateWelcome = () => document.body.classList.toggle('haschat', !!log.querySelector(':scope > :not(.histrow)'))
  new MutationObserver(updateWelcome).observe(log, { childList: true })
  updateWelcome()

  byId('vtoggle').onclick = toggleComposeMode
  onLangChange(applyComposeMode)
}

/** Only this tap moves the focus; a redraw never does. */
function toggleComposeMode(): void {
  voiceIn = !voiceIn
  applyComposeMode()
  if (!voiceIn) byId('ta').focus()
}

/** The toggle shows the mode that it leads to. */
function applyComposeMode(): void {
  byId('compose').classList.toggle('voicein', voiceIn)
  const toggle = byId('vtoggle')
  toggle.textContent = voiceIn ? '⌨️' : '🎤'
  toggle.title = t(voiceIn ? 'compose.to_type' : 'compose.to_voice')
  toggle.ariaLabel = t('compose.toggle_aria')
}
