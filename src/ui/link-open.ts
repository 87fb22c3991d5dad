/** Inside the phone shells a reply's link opens over the app, in the system's browser view, instead of leaving it. */

import { mayFail } from '@/util/attempt'
import { hasShellPlugin, shellPlugin } from '@/util/native-shell'
import { closestTo } from './dom'
import { safeHttpUrl } from './mdrender'

export function initLinkOpen(el: HTMLElement): void {
  el.addEventListener('click', openInApp, { capture: true })
}

function openInApp(click: Event): void {
  const url = safeHttpUrl(closestTo(click, 'a.md-link')?.getAttribute('href') ?? '')
  // An older shell has no such plugin. There, as in a browser, the link does what links do.
  const browser = url && hasShellPlugin('Browser') ? shellPlugin('Browser') : undefined
  if (!browser?.open) return
  click.preventDefault()
  click.stopPropagation()
  void mayFail('link-open', () => browser.open?.({ url }))
}
