/** Texts that did not come are asked for again, ever more rarely: a new release may have taken their file away. */

import { getCurLang, setCurLang } from '@/i18n'
import { connEpoch } from '@/net/conn-epoch'

const EAGER_TRIES = 4

let wanted = ''
let dashboards = 0

/** With the first few dashboards of a connection or a language, then the 8th, the 16th … Does nothing once they are here. */
export function askAgainForTexts(): void {
  const now = `${connEpoch} ${getCurLang()}`
  dashboards = now === wanted ? dashboards + 1 : 1
  wanted = now
  if (dashboards <= EAGER_TRIES || Number.isInteger(Math.log2(dashboards))) setCurLang(getCurLang())
}
