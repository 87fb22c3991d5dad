/** What this device remembers of voice messages, by the path of their first file: which were heard, and their lengths. */

import { urlTail } from '@/util/hist-entry'
import { trimSet } from '@/util/misc'
import { asNumber, asRecord } from '@/util/read'
import { serverSkew } from '@/util/server-clock'
import { after } from '@/util/wait'
import { onWipe } from '@/util/wipe'
import { local } from './storage'

interface VoiceMeta {
  /** Heard. */
  r?: 1
  /** Whole seconds. */
  d?: number
}

const KEY = 'tamsel_vmeta'
const ARRIVAL_KEY = 'tamsel_vsince'
const PATHS_MAX = 1200
const SAVE_DELAY_MS = 400

/** In the order in which they were first written. Read at first use. */
let known: Map<string, VoiceMeta> | undefined
let cancelSave: (() => void) | undefined
let arrival: number | undefined
/** To this page. */
let cameAt = performance.timeOrigin

onWipe('voice marks', () => {
  clearVoiceMeta()
  arrival = undefined
  cameAt = Date.now()
})

export function getVoiceMeta(url: string | undefined): Readonly<VoiceMeta> | undefined {
  return store().get(voicePathKey(url))
}

/** When the person came to this device. It cannot know which older replies they have heard on another. */
export function arrivedAt(): number {
  arrival ??= asNumber(local.getJson(ARRIVAL_KEY))
  if (arrival === undefined) {
    // A device that remembers messages was here before this note was.
    arrival = store().size > 0 ? 0 : cameAt + serverSkew()
    local.setJson(ARRIVAL_KEY, arrival)
  }
  return arrival
}

/** Written at once: the app may be closed right after listening. */
export function markVoiceRead(url: string | undefined): void {
  if (!getVoiceMeta(url)?.r && note(url, { r: 1 })) saveVoiceMetaNow()
}

export function recVoiceDur(url: string | undefined, sec: number): void {
  const d = wholeSeconds(sec)
  if (sec > 0 && getVoiceMeta(url)?.d !== d && note(url, { d })) cancelSave ??= after(SAVE_DELAY_MS, saveVoiceMetaNow)
}

export function wholeSeconds(sec: number): number {
  return Math.max(1, Math.round(sec))
}

function clearVoiceMeta(): void {
  callOffSave()
  known?.clear()
}

function voicePathKey(url: string | undefined): string {
  return urlTail(url).replace(/[?#].*/s, '')
}

function note(url: string | undefined, news: VoiceMeta): boolean {
  const path = voicePathKey(url)
  if (path) store().set(path, { ...store().get(path), ...news })
  return path !== ''
}

function store(): Map<string, VoiceMeta> {
  if (known) return known
  known = new Map()
  for (const [path, stored] of Object.entries(asRecord(local.getJson(KEY)))) {
    const { r, d } = asRecord(stored)
    known.set(path, { r: r ? 1 : undefined, d: asNumber(d) })
  }
  const saveWhatWaits = () => cancelSave && saveVoiceMetaNow()
  document.addEventListener('visibilitychange', saveWhatWaits)
  addEventListener('pagehide', saveWhatWaits)
  return known
}

function saveVoiceMetaNow(): void {
  callOffSave()
  trimSet(store(), PATHS_MAX)
  local.setJson(KEY, Object.fromEntries(store()))
}

function callOffSave(): void {
  cancelSave?.()
  cancelSave = undefined
}
