/** The display language. Every block that writes texts of its own registers its redraw with `onLangChange`. */

import { applyLang, initLang, sendUnsentLang } from '@/app/lang'
import { onDash } from '@/app/on-dash'
import { getCurLang, onLangLoaded, setCurLang } from '@/i18n'

export function wireLang(): void {
  initLang()
  onLangLoaded(applyLang)
  // A dashboard proves that a connection stands and that the cloud knows who we are.
  onDash(sendUnsentLang)
  // This asks again for texts that did not come, and does nothing once they have.
  onDash(() => setCurLang(getCurLang()))
}
