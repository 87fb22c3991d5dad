/** The call button before its block is here. */

import { callUnderWay } from '@/app/call-state'
import { t } from '@/i18n'
import { watchPlace } from '@/ui/lazy'
import { call } from '../blocks'
import { footer } from '../footer'

/** A tap waits for the block. */
let awaited = false

export function wireTalk(): void {
  const { callBtn } = footer
  callBtn.onclick = () => (call.now ? call.now.toggleCall() : startOnArrival())

  // The press shows at once, before its click. It stays only if a start has come of it.
  const settle = () => awaited || callUnderWay() || callBtn.classList.remove('starting')
  callBtn.onpointerdown = () => callBtn.classList.toggle('starting', !callBtn.classList.contains('live'))
  callBtn.onpointerup = () => setTimeout(settle)
  callBtn.onpointercancel = callBtn.onpointerleave = settle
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
  call.use((block) => block.toggleCall(), watchPlace())
}

function showAwaited(on: boolean): void {
  const { callBtn, callLabel } = footer
  awaited = on
  callBtn.classList.toggle('starting', on)
  callBtn.ariaLabel = callLabel.textContent = t(on ? 'talk.starting' : 'talk.start')
}
