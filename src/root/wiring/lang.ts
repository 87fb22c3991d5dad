/** The display language. Every block that writes texts of its own registers its redraw with `onLangChange`. */

import { applyLang, initLang } from '@/app/lang'
import { onLangLoaded } from '@/i18n'

export function wireLang(): void {
  initLang()
  onLangLoaded(applyLang)
}
