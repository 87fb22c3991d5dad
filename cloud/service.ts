/** One life of the local service: its accounts, its clock, and the few ways in which a demo and a test differ. */

import type { IncomingMessage, ServerResponse } from 'node:http'
import { type Clock, createClock } from './clock'
import { scriptFor } from './scripts'
import type { Line } from './socket/line'
import type { Account } from './store'

export interface ServiceOptions {
  /** The built app. Without it, somebody else serves the pages. */
  appDir?: string
  /** Runs in every page before its own scripts. */
  pageScript?: string
  /** Signs the tokens. */
  secret: string
  /** The digits of the next verification code. */
  makeCode(): string
  /** Stands in for the post: no mail leaves the machine. */
  onMail(mail: Mail): void
  onCrash(report: Fields): void
  /** Moves into every account that signs up. */
  furnish?(account: Account): void
  /** A device of this account has connected. */
  onConnect?(account: Account): void
}

export interface Service extends ServiceOptions {
  /** Moves into every account. */
  scriptFor: Account['scriptFor']
  clock: Clock
  accounts: Map<string, Account>
  deletedUids: Set<string>
  policy: Policy
  /** Only a test has one. */
  tap?: Tap
}

export interface Policy {
  tokenLifeSec: number
  /** An account whose address is not verified gets a token that is good for nothing but verifying it. */
  demandsVerification: boolean
  renewsTokens: boolean
  mailWorks: boolean
  /** Without it only a bearer opens the media files, as for the shells. */
  takesMediaCookie: boolean
  /** Holds up so many bytes of an upload or a media file. */
  pace: ((bytes: number) => Promise<void>) | undefined
  /** Goes into the page, in the place of its token placeholder. */
  pageToken: string
  /** Goes into pages and scripts as the service's address, for pages that are served from elsewhere. */
  cloudOrigin: string
  /** Another build, served in the place of `appDir`. */
  releaseDir: string
  /** Files that are alike in date and size count as the same, and all have one date. */
  comparesSizes: boolean
  /** The root script throws before it does anything. */
  releaseBroken: boolean
}

export type Mail = { to: string; code: string; link?: undefined } | { to: string; link: string; code?: undefined }

/** A frame or a body as it came from outside: nothing in it is checked yet. */
export type Fields = Record<string, unknown>

/** Sits on the wire: sees everything that passes, and may tamper with it. */
export interface Tap {
  admits(line: Line): boolean
  carry(way: 'up' | 'down', line: Line, frame: Fields, deliver: (frame: Fields) => void): void
  /** True when the tap has dealt with the request itself. */
  intercepts(request: IncomingMessage, response: ServerResponse): Promise<boolean>
  /** Fields of an uplink frame that its list does not name. */
  noteExtra(type: string, fields: string[]): void
  /** The parts of voice messages came out of order. */
  noteMixed(how: string): void
}

export const USUAL_POLICY: Readonly<Policy> = {
  tokenLifeSec: 30 * 24 * 3600,
  demandsVerification: false,
  renewsTokens: false,
  mailWorks: true,
  takesMediaCookie: true,
  pace: undefined,
  pageToken: '',
  cloudOrigin: '',
  releaseDir: '',
  comparesSizes: false,
  releaseBroken: false,
}

export function createService(options: ServiceOptions): Service {
  return {
    ...options,
    scriptFor,
    clock: createClock(),
    accounts: new Map(),
    deletedUids: new Set(),
    policy: { ...USUAL_POLICY },
  }
}
