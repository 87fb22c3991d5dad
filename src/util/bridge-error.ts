/** What may be read out of a shell's refusal. Its message is never passed on: it may hold an address or a token. */

import { asRecord, asText, messageOf } from './read'
import { table } from './table'

const CODE = /^[a-z][a-z\d-]{0,60}(?::[\w.-]{1,60}){0,3}$/
const TELLING = /token|eyJ/i
const DETAIL_MAX = 40
const DOMAIN_SHORT = table({
  NSOSStatusErrorDomain: 'OSStatus',
  NSCocoaErrorDomain: 'Cocoa',
  NSPOSIXErrorDomain: 'POSIX',
  AVFoundationErrorDomain: 'AVF',
  'com.apple.coreaudio.avfaudio': 'avfaudio',
})

/** This shell has no such plugin or operation. */
export function isNotImplemented(error: unknown): boolean {
  return asRecord(error).code === 'UNIMPLEMENTED' || /not implemented|unimplemented/i.test(messageOf(error))
}

export function bridgeCodeReason(error: unknown): string {
  return partsOfCode(error)[0] ?? ''
}

/** Short enough for a diagnostic row. The error's number, which tells most, is never cut. */
export function startFailDetail({ error, timeout }: { error?: unknown; timeout?: boolean }): string {
  if (timeout) return 'timeout'
  const [reason, ...domains] = partsOfCode(error)
  if (!reason) return asText(asRecord(error).name) || (error ? 'error' : 'none')

  const tail = /^-?\d{1,12}$/.test(domains.at(-1) ?? '') ? `_${domains.pop()}` : ''
  const head = reason.slice(0, DETAIL_MAX - tail.length)
  const room = Math.max(0, DETAIL_MAX - head.length - tail.length - 1)
  const domain = domains.map(shortDomain).join('-').slice(0, room)
  return head + (domain && `_${domain}`) + tail
}

function partsOfCode(error: unknown): string[] {
  const code = asText(asRecord(error).code)
  return CODE.test(code) && !TELLING.test(code) ? code.split(':') : []
}

function shortDomain(domain: string): string {
  return DOMAIN_SHORT[domain] ?? domain.replace(/^.*\.|(?:Error)?Domain$|_/g, '')
}
