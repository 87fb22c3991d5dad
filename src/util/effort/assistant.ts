/** The cloud assistant's depth is the cloud's record. A pick is a request, and only its own receipt confirms it. */

import { FRAME } from '@/wire/frames'
import type { AssistantEffort, Down } from '@/wire/types'
import type { EffortDeps } from '../effort'
import { newReqId } from '../misc'
import { asList, asRecord, asText } from '../read'
import { after } from '../wait'

interface Request {
  reqId: string
  choice: string
  /** The revision that stood when it was made. */
  revision: number
  settle(confirmed: boolean): void
}

const RECEIPT_WAIT_MS = 8000
const ASSISTANT_LEVELS = ['low', 'high', 'max']

let record: AssistantEffort | undefined
/** Outlives a withdrawn record, so that an old one cannot come back. */
let revision = -1
let pending: Request | undefined
let deps: Pick<EffortDeps, 'sendControl' | 'renderMode'>

export function initAssistantEffort(given: typeof deps): void {
  deps = given
}

export function assistantEffortState(): Readonly<AssistantEffort> | undefined {
  return record
}

export function effortRequestPending(): boolean {
  return pending !== undefined
}

/** True when the record was adopted. Without a valid one the control goes away. */
export function syncAssistantEffort(reported: unknown): boolean {
  const next = cleanRecord(reported)
  if (next && contradictsTheNewer(next)) return false
  const differs = JSON.stringify(next) !== JSON.stringify(record)
  record = next
  if (next) revision = next.revision
  else pending?.settle(false)
  if (differs) deps.renderMode()
  return next !== undefined
}

export function requestAssistantEffort(choice: string): Promise<boolean> {
  if (!record || pending || !isChoice(choice, record.supported)) return Promise.resolve(false)
  return new Promise((resolve) => {
    const request = { reqId: newReqId(), choice, revision, settle }
    const stopWaiting = after(RECEIPT_WAIT_MS, () => settle(false))
    pending = request
    deps.renderMode()
    const sent = deps.sendControl({ type: FRAME.SET_MODE, brain: 'assistant', level: choice, reqId: request.reqId })
    void sent.then((accepted) => accepted || settle(false))

    function settle(confirmed: boolean): void {
      if (pending !== request) return
      pending = undefined
      stopWaiting()
      resolve(confirmed)
      deps.renderMode()
    }
  })
}

/** A receipt that does not add up is no answer: the request then fails when its time is over. */
export function takeEffortReceipt(frame: Down<'mode' | 'brain_settings'>): void {
  if (!frame.reqId) {
    if (typeof frame.effortOk !== 'boolean' && 'assistantEffort' in frame) syncAssistantEffort(frame.assistantEffort)
    return
  }
  const request = pending
  if (frame.reqId !== request?.reqId) return
  if (frame.effortOk === false) request.settle(false)
  else if (confirms(frame, request) && syncAssistantEffort(frame.assistantEffort)) request.settle(true)
}

export function resetAssistantEffort(): void {
  revision = -1
  syncAssistantEffort(undefined)
}

function confirms(receipt: Down<'mode' | 'brain_settings'>, request: Request): boolean {
  const next = cleanRecord(receipt.assistantEffort)
  if (receipt.effortOk !== true || receipt.effortChoice !== request.choice) return false
  return next?.choice === request.choice && next.revision === receipt.effortRevision && next.revision > request.revision
}

function contradictsTheNewer(next: AssistantEffort): boolean {
  return next.revision < revision || (next.revision === record?.revision && next.choice !== record.choice)
}

function cleanRecord(value: unknown): AssistantEffort | undefined {
  const fields = asRecord(value)
  const supported = asList(fields.supported).map(asText)
  const clean = {
    supported,
    default: asText(fields.default),
    choice: asText(fields.choice),
    revision: typeof fields.revision === 'number' ? fields.revision : -1,
    ...('actual' in fields && { actual: asText(fields.actual) }),
  }
  const valid =
    supported.every((level, at) => ASSISTANT_LEVELS.includes(level) && supported.indexOf(level) === at) &&
    supported.includes(clean.default) &&
    supported.includes(clean.actual ?? clean.default) &&
    isChoice(clean.choice, supported) &&
    Number.isSafeInteger(clean.revision) &&
    clean.revision >= 0
  return valid ? clean : undefined
}

function isChoice(choice: string, supported: string[]): boolean {
  return choice === 'auto' || supported.includes(choice)
}
