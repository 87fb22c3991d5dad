/** The call button before its block is here, and the composer's elements, which the native surface takes off the page. */

import { callUnderWay } from '@/app/call-state'
import { t } from '@/i18n'
import { byId } from '@/ui/dom'
import { call } from '../blocks'

export let footer: ReturnType<typeof findElements>

/** A tap waits for the block. */
let awaited = false

export function wireTalk(): void {
  footer = findElements()
  const { orb } = footer
  orb.onclick = () => (call.now ? call.now.toggleCall() : startOnArrival())

  // The press shows at once, before its click. It stays only if a start has come of it.
  const settle = () => awaited || callUnderWay() || orb.classList.remove('starting')
  orb.onpointerdown = () => orb.classList.toggle('starting', !orb.classList.contains('live'))
  orb.onpointerup = () => setTimeout(settle)
  orb.onpointercancel = orb.onpointerleave = settle
}

function startOnArrival(): void {
  if (awaited) return
  showAwaited(true)
  call.load().then(
    () => {
      awaited = false
    },
    () => showAwaited(false),
  )
  // Whoever has walked away meanwhile does not expect a microphone.
  const { screen } = document.body.dataset
  call.use((block) => screen === document.body.dataset.screen && block.toggleCall())
}

function showAwaited(on: boolean): void {
  const { orb, orbLabel } = footer
  awaited = on
  orb.classList.toggle('starting', on)
  orb.ariaLabel = orbLabel.textContent = t(on ? 'talk.starting' : 'talk.start')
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
