/** Which phone shell is installed, and whether the Android feed has a newer one to offer. */

import { t } from '@/i18n'
import { asRecord, asText, parseJson } from './read'

export interface ShellInfo {
  /** Empty on the web. */
  kind: 'android' | 'ios' | ''
  /** 0 when it cannot be read, which is older than any published version. */
  code: number
  name: string
}

export interface ShellFeed {
  code: number
  name: string
  url: string
}

export const ANDROID_DIR = '/android/'
export const ANDROID_FEED = `${ANDROID_DIR}android.json`

const INSTALLER = /^UVRA-[\w.-]+\.apk$/
const NAME_MAX = 24

export function codeOf(value: unknown): number {
  const code = typeof value === 'number' ? value : Number.parseInt(String(value), 10)
  return Number.isFinite(code) && code > 0 ? Math.floor(code) : 0
}

export function nameOf(value: unknown): string {
  return asText(value).slice(0, NAME_MAX)
}

/** Whatever the feed says, the installer lies directly in the service's own folder. */
export function parseFeed(data: unknown, origin: string): ShellFeed | undefined {
  const { versionCode, version, file } = asRecord(typeof data === 'string' ? parseJson(data) : data)
  const code = codeOf(versionCode)
  const installer = INSTALLER.test(asText(file)) ? file : 'UVRA.apk'
  return code ? { code, name: nameOf(version), url: origin + ANDROID_DIR + installer } : undefined
}

/** "Later" silences that version and every older one. */
export function shouldOffer(installed: unknown, feed: ShellFeed | undefined, postponed: unknown): boolean {
  return feed !== undefined && feed.code > Math.max(codeOf(installed), codeOf(postponed))
}

/** What follows the front end's own version; no shell version is ever made up. */
export function shellSuffix({ kind, name }: ShellInfo): string {
  const v = name.trim()
  return kind && v ? ` · ${t(`shell.ver.${kind}`, { v })}` : ''
}
