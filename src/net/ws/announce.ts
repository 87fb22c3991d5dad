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
/** The next own-key frames: a provider key, which lives in memory only, and what was chosen after it. */
let pendingByo: Up<'byo_key'>[] = []
/** The provider key that a line took, until there is a sign that the cloud has it. */
let keyUnderWay: Up<'byo_key'> | null = null
let onKeySettled = () => {}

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

/** An empty key sends nothing, and takes back whatever waited. */
export function sendByoKeyOnce({ key, provider, model }: ProviderChoice & { key?: string }): void {
  sendOnce(...(key ? [{ type: FRAME.BYO_KEY, key, provider, model }] : []))
}

/** The cloud has the key, or need not have it any more. */
export function onByoKeySettled(listener: () => void): void {
  onKeySettled = listener
}

/** Back to the service's own models. */
export function sendByoClearOnce(): void {
  keyUnderWay = null
  sendOnce({ type: FRAME.BYO_KEY, key: '', intent: 'clear' })
}

/** A key that is on its way takes along the model that was picked for it; any other choice goes behind it. */
export function sendByoSwitchOnce({ provider = '', model = '' }: ProviderChoice): void {
  const waiting = pendingByo.filter(({ key }) => key)
  const key = waiting[0] ?? keyUnderWay
  if (key?.provider === provider) sendOnce({ ...key, model })
  else sendOnce(...waiting, { type: FRAME.BYO_KEY, key: '', intent: 'switch', provider, model })
}

/** Never waits here, where the next choice would take its place: whoever wants the key gone asks again. */
export function sendByoForget(provider: string): boolean {
  if (byoKeyWaits()) return false
  if (keyUnderWay?.provider === provider) settleKey()
  return wsSend({ type: FRAME.BYO_KEY, key: '', intent: 'forget', provider })
}

/** It exists nowhere else; it would be lost. */
export function byoKeyWaits(): boolean {
  return pendingByo.some(({ key }) => key)
}

/** Whose new key the cloud may not have yet. What it says of keys may still be about the one before. */
export function arrivingByoKey(): string | undefined {
  return (pendingByo.find(({ key }) => key) ?? keyUnderWay)?.provider
}

export function clearPendingByo(): void {
  pendingByo = []
  keyUnderWay = null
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

function sendOnce(...frames: Up<'byo_key'>[]): void {
  pendingByo = frames
  flushPendingByo()
}

function flushPendingByo(): void {
  if (!isOpen() || !line.accepted) return
  for (const frame of pendingByo.splice(0)) {
    wsSend(frame)
    if (frame.key) followKey(frame)
  }
}

/** A dead line takes a frame as well. The key then goes out again: its field is empty by now. */
function followKey(frame: Up<'byo_key'>): void {
  const isLast = () => keyUnderWay === frame
  keyUnderWay = frame
  askBehind(
    () => {
      if (isLast()) settleKey()
    },
    () => {
      if (!isLast()) return
      keyUnderWay = null
      pendingByo.unshift(frame)
    },
  )
  probeAlive()
}

function settleKey(): void {
  keyUnderWay = null
  onKeySettled()
}

/** Older versions kept the provider key on the device. */
function handOverStoredKey(): void {
  const stored = getBackend()
  if (stored?.mode !== 'byo' || !stored.key) return
  const { key, ...config } = stored
  wsSend({ type: FRAME.BYO_KEY, key, provider: config.provider, model: config.model })
  saveBackend(config)
}
