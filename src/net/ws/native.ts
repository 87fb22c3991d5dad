/**
 * During a native call the shell's runtime holds the connection, and the page has no socket. Confirmed sends then go
 * through the runtime, which may answer late or never; while a frame's fate is open it is not sent a second time.
 */

import { hashOf } from '@/util/marks'
import { asRecord } from '@/util/read'
import { sleep } from '@/util/wait'
import type { UpFrame } from '@/wire/types'
import { disconnect } from './connect'
import { line, type TransportOwner } from './line'

export interface SendOutcome {
  status: 'accepted' | 'rejected' | 'unknown'
  accepted: boolean
  /** The final outcome, when the runtime has not answered in time. */
  late?: Promise<SendOutcome>
}

/** Answers, at once or later: false or `{ accepted: false }`, `{ unknown: true }`, or anything else for "taken". */
type ControlSend = (frame: UpFrame) => unknown

interface PendingSend {
  outcome: Promise<SendOutcome>
  /** Tells the caller "unknown" now; the runtime's answer still arrives through `late`. */
  quarantine(): void
}

interface Breadcrumb {
  at: number
  kind: 'claim' | 'release'
  from: TransportOwner
  to: TransportOwner
}

const OUTCOME_MS = 3500
const QUARANTINE_MS = 30_000
const PENDING_MAX = 64
const CRUMBS_MAX = 5
const ID_IN_KEY_MAX = 120
const SECOND_HASH = [2246822507, 3266489917] as const

const pending = new Map<string, PendingSend>()
let crumbs: Breadcrumb[] = []
let controlSend: ControlSend | null = null

export function claimNativeTransport(sendControl: ControlSend): void {
  handOver('claim', 'native')
  controlSend = sendControl
  disconnect()
}

/** The caller connects, if a connection is wanted. */
export function releaseNativeTransport(): void {
  handOver('release', 'web')
  controlSend = null
}

/** The last changes of owner, for failure reports. */
export function getTransportBreadcrumbs(): Breadcrumb[] {
  return [...crumbs]
}

/** The outcome of `frame` when it is the runtime's business; nothing when it should go out on the page's socket. */
export function nativeOutcome(frame: UpFrame): Promise<SendOutcome> | undefined {
  if (!controlSend && pending.size === 0) return undefined
  const key = keyOf(frame)
  const open = pending.get(key)
  if (open || !controlSend) return open?.outcome
  if (pending.size >= PENDING_MAX) return Promise.resolve(outcomeOf('rejected'))

  const send = awaitAnswer(askRuntime(controlSend, frame), () => {
    if (pending.get(key) === send) pending.delete(key)
  })
  pending.set(key, send)
  return send.outcome
}

function quarantineNativeSends(): void {
  for (const send of pending.values()) send.quarantine()
}

/** The next person's frames are never taken for those of the last. */
export function forgetNativeSends(): void {
  quarantineNativeSends()
  pending.clear()
}

export function outcomeOf(status: SendOutcome['status']): SendOutcome {
  return { status, accepted: status === 'accepted' }
}

function handOver(kind: Breadcrumb['kind'], to: TransportOwner): void {
  crumbs = [...crumbs, { at: Date.now(), kind, from: line.owner, to }].slice(-CRUMBS_MAX)
  console.debug(`[transport] ${kind} ${line.owner} → ${to}`)
  quarantineNativeSends()
  line.owner = to
}

async function askRuntime(send: ControlSend, frame: UpFrame): Promise<SendOutcome> {
  try {
    const answer = await send(frame)
    const { unknown, accepted } = asRecord(answer)
    if (unknown === true) return outcomeOf('unknown')
    return outcomeOf(answer === false || accepted === false ? 'rejected' : 'accepted')
  } catch {
    return outcomeOf('rejected')
  }
}

function awaitAnswer(answer: Promise<SendOutcome>, forget: () => void): PendingSend {
  let quarantine = () => {}
  let timer = 0
  const quarantined = new Promise<void>((enter) => {
    quarantine = enter
    timer = window.setTimeout(enter, OUTCOME_MS)
  })
  const givenUp = quarantined.then(() => sleep(QUARANTINE_MS)).then(() => outcomeOf('unknown'))
  const late = Promise.race([answer, givenUp]).finally(() => {
    clearTimeout(timer)
    forget()
  })
  return { outcome: Promise.race([late, quarantined.then(() => ({ ...outcomeOf('unknown'), late }))]), quarantine }
}

/** Tells frames apart without keeping their content. */
function keyOf(frame: UpFrame): string {
  const prefix = `${frame.type}:`
  if ('clientMessageId' in frame && frame.clientMessageId) return prefix + frame.clientMessageId.slice(0, ID_IN_KEY_MAX)
  const text = JSON.stringify(frame)
  return `${prefix}${hashOf(text)}${hashOf(text, ...SECOND_HASH)}:${text.length}`
}
