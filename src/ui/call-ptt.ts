/**
 * How a running call picks up the voice: always on, or only while a key is held. Between two holds the microphone is
 * really off. A web call lends its detector's frames to the hold; in a native call the shell records and sends.
 */

import { type MessageKey, t } from '@/i18n'
import { uplinkBrain } from '@/net/active-brain'
import { connAccepted } from '@/net/conn-epoch'
import { local } from '@/net/storage'
import { reportVoiceError } from '@/net/voice-report'
import { mayFail } from '@/util/attempt'
import type { HeadText } from '@/util/head-line'
import { judgeSegment } from '@/util/held-segment'
import { flatten } from '@/util/pcm'
import { asRecord, asText } from '@/util/read'
import type { ThreadId } from '@/wire/types'
import { createControls, type Pickup } from './call-ptt/controls'
import { acceptHeld, hideHold, refuseHeld, sentNotice, showHold } from './hold-feedback'
import { setError, toast } from './notify'
import { SFX } from './sfx'

export { type Pickup, pickupToggleAltKey } from './call-ptt/controls'

export interface PickupDeps {
  /** The pickup controls go into this row and above it. */
  composeEl: HTMLElement
  alive(): boolean
  /** The web call's microphone. Turning it off also ends one that is still coming up. */
  setMic(on: boolean): void
  /** Gives the message's id, or the empty text when nothing went out. */
  send(samples: Float32Array, thread: ThreadId): Promise<string>
  /** Shows it as a message that waits for a tap. */
  keep(samples: Float32Array, thread: ThreadId): void
  blocked(): boolean
  /** Silences the assistant, as speaking over it does. */
  interrupt(): void
  setStatus(text: HeadText): void
  /** What the open thread's assistant is doing, or else how the call stands. */
  showThreadStatus(): void
  showPhase(phase: 'thinking'): void
  riding(on: boolean): void
  /** The shell has sent a held message, perhaps without the attachments. */
  onShellSent(): void
  onPickup(mode: Pickup): void
  nativePickup(order: { mode: Pickup; holding: boolean; cancel: boolean }): Promise<unknown>
  syncNative(): void
}

export type CallPickup = ReturnType<typeof createCallPickup>

export const PICKUP_KEY = 'ew_call_pickup'
const FLASH_MS = 4000
const NO_ANSWER_MS = 6000

export function createCallPickup(deps: PickupDeps) {
  let mode: Pickup = local.get(PICKUP_KEY) === 'ptt' ? 'ptt' : 'live'
  let engaged = false
  let native = false
  /** The frames of the hold in progress. */
  let held: Float32Array[] | undefined
  /** To whom it is said, whatever is opened meanwhile. */
  let addressee: ThreadId = ''
  let flashTimer = 0
  let drawControls: ReturnType<typeof createControls> | undefined

  const inCall = () => engaged && deps.alive()
  const isPtt = () => inCall() && mode === 'ptt'
  const holding = () => held !== undefined
  const toggle = () => setMode(mode === 'ptt' ? 'live' : 'ptt')

  /** Anything but "ptt" means always on. */
  function setMode(next: string): Pickup {
    const wanted = next === 'ptt' ? 'ptt' : 'live'
    if (wanted === mode) return mode
    cancel()
    mode = wanted
    local.set(PICKUP_KEY, mode)
    deps.onPickup(mode)
    redraw()
    if (!inCall()) return mode
    if (native) void tellShell()
    else deps.setMic(mode === 'live')
    refreshStatus()
    // Not a toast: in the shell that would lie behind the native surface.
    deps.setStatus({ key: mode === 'ptt' ? 'pickup.to_ptt' : 'pickup.to_live' })
    clearTimeout(flashTimer)
    flashTimer = window.setTimeout(refreshStatus, FLASH_MS)
    return mode
  }

  /** For a native call `pickup` is the shell's receipt; an older shell gives none, and only listens. */
  function callStarted(call: { native?: boolean; pickup?: string } = {}): boolean {
    held = undefined
    engaged = !call.native || Boolean(call.pickup)
    native = engaged && call.native === true
    if (engaged && !native && mode === 'ptt') deps.setMic(false)
    redraw()
    return engaged
  }

  function callEnded(): void {
    dropHold()
    engaged = false
    clearTimeout(flashTimer)
    redraw()
    native = false
  }

  /** True when the frame is not for continuous listening. */
  function frame(samples: Float32Array): boolean {
    held?.push(samples)
    return isPtt()
  }

  function press(): boolean {
    // The shell uploads while the key is still held, so there the gates are asked first.
    if (!isPtt() || held || (native && deps.blocked())) return false
    held = []
    addressee = uplinkBrain()
    redraw()
    showHold()
    deps.riding(true)
    deps.interrupt()
    deps.showThreadStatus()
    if (native) void tellShell({ holding: true })
    else deps.setMic(true)
    return true
  }

  /** The message's id, "native" or "queued"; the empty text when nothing went out. */
  async function release(): Promise<string> {
    // Behind a closed gate the call ends, and what was held stays as at any other end.
    if (!held || (!native && deps.blocked())) return ''
    const samples = flatten(held)
    endHold()
    if (native) return takeShellAnswer(await tellShell())
    refreshStatus()
    const notice = acceptHeld(samples)
    if (!notice) return ''
    // Without a line it only waits to be sent, and its bubble says so.
    if (connAccepted()) deps.showPhase('thinking')
    const id = await deps.send(samples, addressee)
    // A hint that belongs to the next hold stays.
    if (id && !held) toast(t(notice))
    refreshStatus()
    return id
  }

  function cancel(): boolean {
    if (!dropHold()) return false
    refuseHeld('ptt.cancelled')
    refreshStatus()
    return true
  }

  /** The hold ends by itself, as for a phone call. Nobody has let go of the key, and the words must not be lost. */
  function setAside(): void {
    const samples = flatten(held ?? [])
    if (!dropHold()) return
    refreshStatus()
    if (!native && !judgeSegment(samples).refusal) deps.keep(samples, addressee)
  }

  /** Hold-to-talk has words of its own for the call's status. */
  function statusKey(): MessageKey | undefined {
    if (isPtt()) return held ? 'voicecall.listening' : 'voicecall.ptt_idle'
  }

  /** Between two holds nobody listens, but the assistant may be at work. */
  function refreshStatus(): void {
    if (inCall() && !held) deps.showThreadStatus()
  }

  function takeShellAnswer({ sent, queued, verdict }: Record<string, unknown>): string {
    refreshStatus()
    if (verdict) reportVoiceError(asText(verdict), { native: 1 })
    if (sent || queued === true) SFX.sendVoice()
    if (sent) {
      deps.onShellSent()
      deps.showPhase('thinking')
      toast(t(sentNotice(verdict)))
      return 'native'
    }
    if (queued === true) {
      toast(`🕓 ${t('outbox.waiting')}`)
      return 'queued'
    }
    if (verdict === 'too_short') refuseHeld('ptt.too_short')
    else if (verdict === 'call_ptt_not_ready') refuseHeld('ptt.not_ready')
    else {
      SFX.cancel()
      setError(t('err.not_connected_send'), NO_ANSWER_MS)
    }
    return ''
  }

  function dropHold(): boolean {
    if (!held) return false
    endHold()
    if (native) void tellShell({ cancel: true })
    return true
  }

  function endHold(): void {
    held = undefined
    hideHold()
    deps.riding(false)
    if (!native) deps.setMic(false)
    redraw()
  }

  /** The shell carries its orders out in the order in which they were given. */
  async function tellShell({ holding = false, cancel = false } = {}): Promise<Record<string, unknown>> {
    return asRecord(await mayFail('pickup', () => deps.nativePickup({ mode, holding, cancel })))
  }

  function redraw(): void {
    if (window.__uvraNativeSurfaceLive) {
      deps.syncNative()
      return
    }
    if (inCall()) drawControls ??= createControls(deps.composeEl, { toggle, press, release, cancel, setAside })
    drawControls?.({ inCall: inCall(), mode, holding: holding() })
  }

  return {
    mode: () => mode,
    inCall,
    isPtt,
    holding,
    setMode,
    toggle,
    callStarted,
    callEnded,
    frame,
    press,
    release,
    cancel,
    setAside,
    statusKey,
    relabel: redraw,
  }
}
