/** What the cloud is told without being asked: the language, what this device shows, and a waiting provider key. */

import { getCurLang } from '@/i18n'
import { FRAME } from '@/wire/frames'
import type { ThreadId, Up } from '@/wire/types'
import { getBackend, saveBackend } from '../backend'
import { deviceId, deviceTz, isForeground } from '../presence'
import { isOpen, line } from './line'
import { askBehind, probeAlive } from './liveness'
import { wsSend } from './send'

interface ProviderChoice {
  provider?: string
  model?: string
}

let presenceThread: ThreadId = 'assistant'
let presenceSent = ''
let onPresence = () => {}
let screenWatch: MutationObserver | undefined
/**
 * The next own-key frames: new provider keys, each until there is a sign that the cloud has it, and what was chosen
 * after them. A key lives in memory only.
 */
let pendingByo: Up<'byo_key'>[] = []
/** The keys that a line took. */
const taken = new WeakSet<Up<'byo_key'>>()
let onKeySettled: (forgotten?: string) => void = () => {}

/** The first frames of every connection. */
export function greet(): void {
  // With `auto` the cloud takes the language only while the user has never chosen one.
  wsSend({ type: FRAME.SET_LANG, lang: getCurLang(), auto: true, tz: deviceTz() })
  presenceSent = ''
  syncPresence()
}

/** Only now: a socket opens also when it is about to be refused, and would take them along. */
export function handOverKeys(): void {
  flushPendingByo()
  handOverStoredKey()
}

/** From presence the cloud knows which devices need a push notice, and which an agent's work in progress. */
export function watchPresence(): void {
  if (screenWatch) return
  screenWatch = new MutationObserver(syncPresence)
  screenWatch.observe(document.body, { attributeFilter: ['data-tab', 'data-screen'] })
  document.addEventListener('visibilitychange', syncPresence)
}

export function setPresenceThread(thread: ThreadId): void {
  presenceThread = thread
  syncPresence()
}

/** An agent's work in progress comes only while it is looked at: the past of what comes after a change is not known. */
export function onPresenceChange(listener: () => void): void {
  onPresence = listener
}

/** An empty key sends nothing, and takes back whatever waited. Keys of other providers are still to be saved. */
export function sendByoKeyOnce({ key, provider, model }: ProviderChoice & { key?: string }): void {
  if (key) sendOnce(...keysBut(provider), { type: FRAME.BYO_KEY, key, provider, model })
  else clearPendingByo()
}

/** The cloud has a key, or need not have it any more: then its provider is named. */
export function onByoKeySettled(listener: (forgotten?: string) => void): void {
  onKeySettled = listener
}

/** Back to the service's own models. */
export function sendByoClearOnce(): void {
  sendOnce({ type: FRAME.BYO_KEY, key: '', intent: 'clear' })
}

/** A key that is on its way takes along the model that was picked for it; any other choice goes behind it. */
export function sendByoSwitchOnce({ provider = '', model = '' }: ProviderChoice): void {
  const key = pendingByo.find((frame) => frame.key && frame.provider === provider)
  sendOnce(
    ...keysBut(provider),
    key ? { ...key, model } : { type: FRAME.BYO_KEY, key: '', intent: 'switch', provider, model },
  )
}

/**
 * Takes a new key of that provider along, or it would come back. Never waits here, where the next choice would take its
 * place: whoever wants the key gone asks again, as also when `mayGo` is false.
 */
export function sendByoForget(provider: string, mayGo: boolean): boolean {
  if (isByoKeyArriving(provider)) {
    pendingByo = pendingByo.filter((frame) => !frame.key || frame.provider !== provider)
    onKeySettled(provider)
  }
  return mayGo && wsSend({ type: FRAME.BYO_KEY, key: '', intent: 'forget', provider })
}

/** A new key that the cloud may not have yet. What it says of keys may still be about the one before. */
export function isByoKeyArriving(of?: string): boolean {
  return pendingByo.some(({ key, provider }) => key && (of === undefined || provider === of))
}

export function clearPendingByo(): void {
  pendingByo = []
}

function syncPresence(): void {
  if (!isOpen()) return
  const { tab, screen } = document.body.dataset
  const view = tab === 'chat' && screen === 'chat' ? presenceThread : ''
  const visible = isForeground()
  const presence = `${visible} ${view}`
  if (presence === presenceSent) return
  presenceSent = presence
  wsSend({ type: FRAME.CLIENT_PRESENCE, device: deviceId(), visible, view })
  onPresence()
}

function keysBut(provider: string | undefined): Up<'byo_key'>[] {
  return pendingByo.filter((frame) => frame.key && frame.provider !== provider)
}

function sendOnce(...frames: Up<'byo_key'>[]): void {
  pendingByo = frames
  flushPendingByo()
}

function flushPendingByo(): void {
  if (!isOpen() || !line.accepted) return
  const waiting = pendingByo.filter((frame) => !taken.has(frame))
  pendingByo = pendingByo.filter(({ key }) => key)
  for (const frame of waiting) {
    wsSend(frame)
    if (frame.key) followKey(frame)
  }
}

/** A dead line takes a frame as well. The key then goes out again: its field is empty by now. */
function followKey(frame: Up<'byo_key'>): void {
  taken.add(frame)
  askBehind(
    () => {
      if (!pendingByo.includes(frame)) return
      pendingByo = pendingByo.filter((other) => other !== frame)
      onKeySettled()
    },
    () => taken.delete(frame),
  )
  probeAlive()
}

/** Older versions kept the provider key on the device. */
function handOverStoredKey(): void {
  const stored = getBackend()
  if (stored?.mode !== 'byo' || !stored.key) return
  const { key, ...config } = stored
  wsSend({ type: FRAME.BYO_KEY, key, provider: config.provider, model: config.model })
  saveBackend(config)
}
