/** Deletes a saved provider key. It takes two taps, and the key is gone only when a dashboard proves it. */

import { t } from '@/i18n'
import { sendByoForgetOnce } from '@/net/ws'
import { onWipe } from '@/util/wipe'
import {
  byoProvSay,
  canForget,
  type ForgetPhase,
  forgetLanded,
  forgetTap,
  type KeyRecord,
  savedProviders,
} from './byo-connect'
import { lineEl, showLine } from './byo-line'
import { h, setAttr, setText } from './dom'

/** The provider on which a first tap fell. */
let armed = ''
/** The last deletion. Its answer shows only under its own provider. */
let last: { provider: string; phase: ForgetPhase; refusal?: string } | undefined

onWipe('quota, depth, own key and push', () => {
  armed = ''
  last = undefined
})

/** The key and the line under the provider select. Both speak of the provider that it shows. */
export function createByoForget(getByoKey: () => KeyRecord, getProvider: () => string) {
  const key = h('button', { type: 'button', id: 'brainforget', class: 'byoforget', onclick: onForgetTap })
  const line = lineEl('brainprovsay')
  return { el: h('div', { id: 'brainprovrow' }, key, line), draw }

  function onForgetTap(): void {
    const provider = getProvider()
    const tap = forgetTap(armed, provider)
    armed = tap.armed
    if (tap.send && sendByoForgetOnce({ provider })) last = { provider, phase: 'sending' }
    draw()
  }

  function draw(): void {
    const provider = getProvider()
    const offered = canForget(getByoKey(), provider)
    const answer = last?.provider === provider ? last : undefined
    key.toggleAttribute('hidden', !offered)
    setAttr(key, 'data-kind', armed === provider ? 'armed' : 'idle')
    setText(key, t(armed === provider ? 'byoforget.sure' : 'byoforget.btn'))
    showLine(line, byoProvSay(getByoKey(), provider, answer?.phase, answer?.refusal))
  }
}

/** A refusal that came first is never painted over as a deletion. */
export function noteByoForgetDash(byoKey: KeyRecord): void {
  if (last?.phase === 'sending' && forgetLanded(byoKey, last.provider)) last.phase = 'done'
  else if (last?.phase === 'done' && savedProviders(byoKey)?.includes(last.provider)) last = undefined
}

/** The same refusal can answer a deletion that was asked for elsewhere. */
export function noteByoForgetKept(refusal: string): void {
  if (last && last.phase !== 'done') last = { provider: last.provider, phase: 'kept', refusal }
}
