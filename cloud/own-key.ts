/** A person's own provider keys. Of each the service keeps a mask and nothing more. */

import { asText } from '@/util/read'
import { FRAME } from '@/wire/frames'
import { announceDashboard, PROVIDERS } from './dashboard'
import type { Fields } from './service'
import { announce, type Line } from './socket/line'
import { type Account, ASSISTANT } from './store'

const MODEL_MAX = 80

export function takeOwnKey({ account, send }: Line, frame: Fields): void {
  if (!frame.key && !frame.intent) return
  const msg = change(account, frame)
  if (msg) send({ type: FRAME.ERROR, where: FRAME.BYO_KEY, msg })
  else announceDashboard(account)
}

/** Says which model answered the assistant's turn. */
export function reportOwnKeyUsage(account: Account): void {
  const { set, model } = account.byoKey
  if (set) announce(account, { type: FRAME.USAGE, brain: ASSISTANT, model })
}

export function maskOf(secret: string): string {
  return secret.length < 12 ? '…' : `…${secret.slice(-4)}`
}

/** Gives the reason when it refuses. */
function change(account: Account, frame: Fields): string | undefined {
  const { keyMasks, byoKey } = account
  const [key, provider] = [asText(frame.key), asText(frame.provider)]
  const offered = PROVIDERS.find(({ id }) => id === provider)
  let inUse = byoKey.set ? byoKey : undefined

  if (key || frame.intent === 'switch') {
    if (!offered) return 'There is no such provider.'
    if (key.includes('bad')) return `${offered.label} did not accept this key.`
    const mask = key ? maskOf(key) : keyMasks[provider]
    if (!mask) return `No key is saved for ${offered.label}.`
    keyMasks[provider] = mask
    inUse = {
      set: true,
      provider,
      mask,
      model: asText(frame.model).trim().slice(0, MODEL_MAX) || offered.models[0]?.id,
    }
  } else if (frame.intent === 'clear') inUse = undefined
  else if (frame.intent === 'forget') {
    delete keyMasks[provider]
    if (inUse?.provider === provider) inUse = undefined
  }

  // From the first key on there is a list, also an empty one: it is the proof that the last key went.
  const saved = Object.keys(keyMasks)
  account.byoKey = { set: false, ...inUse, ...((saved.length > 0 || byoKey.saved) && { saved }) }
  return undefined
}
