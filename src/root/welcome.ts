/** Around the composer: the suggestions of an empty conversation, and the switch between talking and typing. */

import { onLangChange } from '@/app/on-lang'
import { sendPastDraft, sendText } from '@/app/text-send'
import { t } from '@/i18n'
import { applyComposeMode, initComposeMode } from '@/ui/compose-mode'
import { composerText, setComposerText } from '@/ui/composer'
import { byId } from '@/ui/dom'
import { getOrbState } from '@/ui/orb'
import { footer } from './footer'

export function wireWelcome(): void {
  const chips = [1, 2, 3] as const
  for (const chip of chips) {
    byId(`wchip${chip}`).onclick = () => {
      const [say, draft] = [t(`welcome.chip${chip}.say`), composerText().trim()]
      // A suggestion that has not been sent gives way to the next, the user's own words do not.
      if (draft && !chips.some((other) => t(`welcome.chip${other}.say`) === draft)) return sendPastDraft(say)
      setComposerText(say)
      void sendText()
    }
  }

  const log = byId('log')
  const welcome = byId('welcome')
  function updateWelcome(): void {
    const { classList } = document.body
    // Spoken words have their bubble from their beginning. The orb that swells with the first ones stays until they end.
    const firstWords = !classList.contains('haschat') && log.querySelectorAll('.bubble').length === 1
    welcome.classList.toggle('firstwords', firstWords && getOrbState() === 'listening')
    // The paging row stands in an empty thread too.
    classList.toggle('haschat', !!log.querySelector(':scope > :not(.histrow)'))
  }
  new MutationObserver(updateWelcome).observe(log, { childList: true })
  updateWelcome()

  initComposeMode({
    ...{ composeEl: footer.composeEl, ta: footer.ta },
    ...{ toggleBtn: byId('vtoggle'), toggleSign: byId('vtogglesign') },
  })
  onLangChange(applyComposeMode)
}
