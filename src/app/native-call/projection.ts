/**
 * The frames of one native call, handed on once and in order. Where the runtime lost some, nothing behind the gap
 * passes until the cloud has sent the thread's true state again.
 */

import { newClientMessageId } from '@/net/message-id'
import type { ReportFields } from '@/net/voice-report'
import { attempt } from '@/util/attempt'
import { asNumber } from '@/util/read'
import { after } from '@/util/wait'
import { FRAME } from '@/wire/frames'
import type { ThreadId } from '@/wire/types'
import { createAcks } from './acks'
import { type Ask, isAccepted } from './runtime'

type Projected = Record<string, unknown>

export interface ProjectionDeps {
  /** 0 until the call has one. */
  generation(): number
  thread(): ThreadId
  deliver(frame: Projected): void
  ask: Ask
  report(kind: string, fields: ReportFields): void
  /** The frames can no longer be trusted: the call must end. */
  giveUp(over: 'gap' | 'acks'): void
}

interface Reconcile {
  /** The highest missing sequence that is known, and the highest that the request covers. */
  through: number
  requestedThrough: number
  requestId: string
  frames: Projected[]
  attempts: number
  sending?: boolean
  stopTimer?(): void
}

const GAP_MARKER = 'native_projection_gap'
const FRAMES_MAX = 1200
const ATTEMPTS_MAX = 5
const FIRST_RETRY_MS = 500
const RECEIPT_WAIT_MS = 8000

const sequenceOf = (frame: Projected) => asNumber(frame._nativeSeq) ?? 0
const inOrder = (frames: Projected[]) => frames.toSorted((one, other) => sequenceOf(one) - sequenceOf(other))

/** It begins by holding. */
export function createProjection({ generation, thread, deliver, ask, report, giveUp }: ProjectionDeps) {
  let held: Projected[] | undefined = []
  let high = 0
  let reconciledThrough = 0
  let reconcile: Reconcile | undefined
  let closed = false

  const acks = createAcks(
    async (sequence) => (await ask('ackEvents', { generation: generation(), sequence })).ok,
    () => {
      report('native_projection_ack_exhausted', { generation: generation() })
      giveUp('acks')
    },
  )

  function take(frame: Projected): void {
    if (!held) process(frame)
    else if (held.length < FRAMES_MAX) held.push(frame)
  }

  /** Ends the hold. `drained` are the frames that the runtime had kept. */
  function hydrate(drained: Projected[] = []): void {
    const frames = [...drained, ...(held ?? [])]
    held = undefined
    for (const frame of inOrder(frames)) process(frame)
  }

  function process(frame: Projected): void {
    if (closed || generation() === 0 || frame._nativeGeneration !== generation()) return
    const sequence = sequenceOf(frame)
    if (sequence > 0 && sequence <= high) {
      acks.queue(high)
      return
    }
    if (frame.type === GAP_MARKER || (!reconcile && high > 0 && sequence > high + 1)) {
      noteGap(Math.max(asNumber(frame.droppedThrough) || sequence - 1, 0))
    }
    if (reconcile) buffer(reconcile, frame)
    // A frame that failed is not counted, so the next one opens a gap.
    else if (handOn(frame) && sequence > 0) {
      high = sequence
      acks.queue(high)
    }
  }

  function handOn(frame: Projected): boolean | undefined {
    return attempt('native-frame', () => {
      deliver(frame)
      return true
    })
  }

  function noteGap(through: number): void {
    if (through <= reconciledThrough) return
    if (reconcile) {
      reconcile.through = Math.max(reconcile.through, through)
      return
    }
    report('native_projection_gap', { generation: generation(), after: high, through })
    openReconcile(through, [])
  }

  function openReconcile(through: number, frames: Projected[]): void {
    reconcile = { through, requestedThrough: through, requestId: newClientMessageId(), frames, attempts: 0 }
    void request()
  }

  /** Repeated until its receipt comes, whether or not the runtime took it. */
  async function request(): Promise<void> {
    const open = reconcile
    if (!open || open.sending) return
    if (open.attempts >= ATTEMPTS_MAX) return fail('retry-budget')
    open.stopTimer?.()
    open.sending = true
    const attempt = ++open.attempts
    const frame = { type: FRAME.RECONCILE_STATE, brain: thread(), clientMessageId: open.requestId }
    const answer = await ask('sendControl', { frame })
    if (open !== reconcile) return
    open.sending = false

    const accepted = answer.ok && isAccepted(answer.value)
    const timeout = !answer.ok && answer.timeout === true
    if (!accepted) report('native_projection_reconcile_rejected', { generation: generation(), attempt, timeout })
    if (attempt < ATTEMPTS_MAX) open.stopTimer = after(FIRST_RETRY_MS * 2 ** (attempt - 1), () => void request())
    else if (accepted) open.stopTimer = after(RECEIPT_WAIT_MS, () => fail('receipt-timeout'))
    else fail('rejected')
  }

  function buffer(open: Reconcile, frame: Projected): void {
    if (open.frames.push(frame) > FRAMES_MAX) fail('buffer-limit')
    if (closed || frame.type !== FRAME.RECONCILE_COMPLETE || frame.clientMessageId !== open.requestId) return
    open.stopTimer?.()
    if (open.through > open.requestedThrough) openReconcile(open.through, open.frames)
    else complete(open)
  }

  function complete({ through, frames }: Reconcile): void {
    reconcile = undefined
    reconciledThrough = through
    for (const frame of inOrder(frames)) {
      const sequence = sequenceOf(frame)
      if (closed || (sequence > 0 && sequence <= high)) continue
      if (frame.type !== GAP_MARKER && frame.type !== FRAME.RECONCILE_COMPLETE) handOn(frame)
      high = Math.max(high, sequence)
    }
    acks.queue(high)
  }

  function fail(reason: string): void {
    const attempts = reconcile?.attempts ?? 0
    report('native_projection_reconcile_exhausted', { generation: generation(), reason, attempts })
    close()
    giveUp('gap')
  }

  function close(): void {
    closed = true
    reconcile?.stopTimer?.()
    reconcile = held = undefined
    acks.close()
  }

  return {
    take,
    hydrate,
    close,
    hold(): void {
      held ??= []
    },
    /** Ends the hold, and forgets what came during it. */
    discard(): void {
      held = undefined
    },
    /** The runtime's socket is back. */
    askAgain: () => void request(),
  }
}
