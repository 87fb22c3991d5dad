/** The small things that every block leans on. */

import { setStatus } from '@/app/head-status'
import { endDoubleTaps } from '@/ui/double-tap'
import { initNotify } from '@/ui/notify'
import { initPressFeedback } from '@/ui/press'

export function wireKit(): void {
  initNotify(document.getElementById('toast'), document.getElementById('status-error'), setStatus)
  initPressFeedback(document)
  endDoubleTaps(document)
}
