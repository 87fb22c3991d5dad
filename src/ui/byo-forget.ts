/** Deletes a saved provider key. It takes two taps, and the key is gone only when a dashboard proves it. */

import { t } from '@/i18n'
import { thisConn } from '@/net/conn-epoch'
import { sendByoForget } from '@/net/ws'
import { onWipe } from '@/util/wipe'
import {
  byoProvSay,
  canForget,
  type ForgetPhase,
  forgetLanded,
  forgetTap,
  type KeyRecord,
  keyMask,
  savedProviders,
} from './byo-connect'
import { lineEl, showLine } from './byo-line'
import { h, setAttr, setText } from './dom'

interface Deletion {
  phase: ForgetPhase
  refusal?: string
  /** Of the key that is to go. */
  mask?: string
  /** The connection that took the request; none while there was no line. */
  takenBy?: object
}

/** The provider on which a first tap fell. */
let armed = ''
/** By provider, the latest last. Each answer shows only under its own provider. */
const deletions = new Map<string, Deletion>()
/** The connection of the latest dashboard. Before its first, another device may have put a new key in the old one's place. */
let toldOn: object | undefined

onWipe('quota, depth, own key and push', () => {
  armed = ''
  deletions.clear()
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
    if (tap.send) {
      deletions.delete(provider)
      deletions.set(provider, { phase: 'sending', mask: keyMask(getByoKey(), provider), takenBy: ask(provider) })
    }
    draw()
  }

  function draw(): void {
    const provider = getProvider()
    const offered = canForget(getByoKey(), provider)
    const answer = deletions.get(provider)
    key.toggleAttribute('hidden', !offered)
    setAttr(key, 'data-kind', armed === provider ? 'armed' : 'idle')
    setText(key, t(armed === provider ? 'byoforget.sure' : 'byoforget.btn'))
    showLine(line, byoProvSay(getByoKey(), provider, answer?.phase, answer?.refusal))
  }
}

/**
 * A refusal that came first is never painted over as a deletion. One that a line took along, or that found none, is
 * asked for again: the key must go, whatever was chosen meanwhile. A new one in its place stays.
 */
export function noteByoForgetDash(byoKey: KeyRecord): void {
  toldOn = thisConn()
  for (const [provider, deletion] of deletions) {
    const { phase, takenBy, mask } = deletion
    if (phase === 'sending' && forgetLanded(byoKey, provider)) deletion.phase = 'done'
    else if (phase === 'sending' && takenBy !== toldOn) {
      if ((keyMask(byoKey, provider) ?? mask) === mask) deletion.takenBy = ask(provider)
      else deletions.delete(provider)
    } else if (phase === 'done' && savedProviders(byoKey)?.includes(provider)) deletions.delete(provider)
  }
}

export function isForgotten(provider: string): boolean {
  return deletions.get(provider)?.phase === 'done'
}

/** Its next key is to stay. */
export function callOffForget(provider: string): void {
  deletions.delete(provider)
}

/** The same refusal can answer a deletion that was asked for elsewhere. */
export function noteByoForgetKept(refusal: string): void {
  const open = [...deletions.values()].findLast(({ phase }) => phase !== 'done')
  if (open) Object.assign(open, { phase: 'kept', refusal })
}

function ask(provider: string): object | undefined {
  return sendByoForget(provider, toldOn === thisConn()) ? toldOn : undefined
}
