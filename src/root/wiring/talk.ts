/** The call button before its block is here, and the composer's elements, which the native surface takes off the page. */

import { callUnderWay } from '@/app/call-state'
import { byId } from '@/ui/dom'
import { call } from '../blocks'

export let footer: ReturnType<typeof findElements>

export function wireTalk(): void {
  footer = findElements()
  const { orb } = footer
  orb.onclick = () => call.use((block) => block.toggleCall())

  // The press shows at once, before its click. It stays only if a start has come of it.
  const settle = () => callUnderWay() || orb.classList.remove('starting')
  orb.onpointerdown = () => orb.classList.toggle('starting', !orb.classList.contains('live'))
  orb.onpointerup = () => setTimeout(settle)
  orb.onpointercancel = orb.onpointerleave = settle
}

function findElements() {
  return {
    composeEl: byId('compose'),
    ta: byId('ta', HTMLTextAreaElement),
    orb: byId('talkbar'),
    orbLabel: byId('talklabel'),
    wave: byId('wave'),
    micSel: byId('mic', HTMLSelectElement),
  }
}
