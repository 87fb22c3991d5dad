/** Who this device is to the cloud, and whether somebody is looking at it. */

import { randomHex } from '@/util/marks'
import { local } from './storage'

const DEVICE_KEY = 'ew_device_id'
const DEVICE_ID = /^[\w-]{8,64}$/
const ZONE_MAX = 64

let device = ''
let zone: { name: string; offset: number } | undefined

/** Random, tied to no account, and the same for the page's life even when it cannot be stored. */
export function deviceId(): string {
  device ||= local.get(DEVICE_KEY) ?? ''
  if (!DEVICE_ID.test(device)) {
    device = `d${randomHex()}`
    local.set(DEVICE_KEY, device)
  }
  return device
}

export function isForeground(): boolean {
  return document.visibilityState === 'visible'
}

/** Asking is slow, and every line sent needs it. But people travel: once the clock has moved, we ask anew. */
export function deviceTz(): string {
  const offset = new Date().getTimezoneOffset()
  if (zone?.offset !== offset) zone = { name: zoneName().slice(0, ZONE_MAX), offset }
  return zone.name
}

/** A page's first date format loads the tables of every language, which takes as long as the rest of the start. */
function zoneName(): string {
  return window.Temporal?.Now.timeZoneId() ?? Intl.DateTimeFormat().resolvedOptions().timeZone ?? ''
}
