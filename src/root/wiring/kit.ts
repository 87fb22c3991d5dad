/** The small things that every block leans on. */

import { setStatus } from '@/app/head-status'
import { wirePlatformLate } from '@/app/platform'
import { endDoubleTaps } from '@/ui/double-tap'
import { initNotify } from '@/ui/notify'
import { initPressFeedback } from '@/ui/press'
import { NCI } from '../shell'

export function wireKit(): void {
  initNotify(document.getElementById('toast'), document.getElementById('status-error'), setStatus)
  initPressFeedback(document)
  endDoubleTaps(document)
  wirePlatformLate({ NCI })
}
