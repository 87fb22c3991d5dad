/**
 * Runs in the page: the iPhone shell's call runtime. It has a socket of its own and projects every frame to the page.
 * The call is kept in session storage, so a reload finds it running. It takes no microphone and makes no sound.
 */

import type { Fields } from '../service'
import type { Plugins, Shell, ShellOptions } from './bridge'

interface Call {
  url: string
  uid: unknown
  brain: unknown
  generation: number
  state: string
  reason: string
  sequence: number
  /** Projected, and not yet acknowledged. */
  frames: (Fields & { _nativeSeq: number })[]
  terminalRows: (Fields & { sequence: number })[]
  rideCount: number
}

export function callRuntime(shell: Shell, { platform, without = [] }: ShellOptions): Plugins {
  if (platform !== 'ios' || without.includes('AudioSession')) return {}
  const KEY = 'shell_call'
  const LEVEL_MS = 90
  const RECONNECT_MS = 300
  const STATE_AFTER: Record<string, string> = {
    ready: 'listening',
    reply_start: 'thinking',
    voice_pcm_begin: 'speaking',
    voice_chunk: 'speaking',
    reply_end: 'listening',
  }
  const idle = { url: '', uid: '', brain: '', state: 'stopped', reason: '', sequence: 0, frames: [], rideCount: 0 }
  const call: Call = { ...idle, generation: 0, terminalRows: [], ...JSON.parse(sessionStorage.getItem(KEY) ?? '{}') }
  let socket: WebSocket | undefined
  let starting: { ready(): void; fail(error: Error): void } | undefined
  let takeRideReply: ((reply: Fields) => void) | undefined
  let holding = false

  const emit = (event: string, data: Fields) => shell.emit('AudioSession', event, data)
  const active = () => call.state !== 'stopped'
  const connected = () => ['listening', 'thinking', 'speaking'].includes(call.state)
  const send = (frame: unknown) => socket?.send(JSON.stringify(frame))

  function snapshot(): Fields {
    const { state, brain, uid, reason, generation } = call
    const flags = { active: active(), connected: connected(), speaking: state === 'speaking', terminal: reason !== '' }
    const ids = { _nativeGeneration: generation, _nativeRuntimeID: 'stand-in' }
    return { state, brain, uid, reason, ...flags, ...ids, pickup: 'v1', voiceRide: 'v1', replay: 'v1' }
  }

  function setState(state: string): void {
    if ((call.state === 'speaking') !== (state === 'speaking')) emit('speech', { active: state === 'speaking' })
    call.state = state
    emit('state', snapshot())
  }

  function openSocket(): void {
    socket = new WebSocket(call.url)
    socket.onmessage = ({ data }) => project(JSON.parse(data))
    socket.onclose = ({ code }) => {
      if (code === 1008) return stop('auth')
      const lost = socket
      setState('reconnecting')
      setTimeout(() => socket === lost && openSocket(), RECONNECT_MS)
    }
  }

  function project(frame: Fields & { type: string }): void {
    const marks = { _nativeGeneration: call.generation, _nativeSeq: ++call.sequence }
    const projected = { ...frame, ...marks, ...(/^voice(_|$)/.test(frame.type) && { nativePlayback: true }) }
    call.frames.push(projected)
    emit('frame', projected)
    const state = STATE_AFTER[frame.type]
    if (state && state !== call.state) setState(state)
    if (frame.type === 'ready') starting?.ready()
  }

  function stop(reason: string): void {
    if (!active()) return
    if (socket) socket.onmessage = socket.onclose = null
    socket?.close()
    socket = undefined
    Object.assign(call, { url: '', reason, frames: [] })
    if (reason !== 'user') call.terminalRows.push({ terminal_reason: reason, sequence: call.generation })
    setState('stopped')
    starting?.fail(Object.assign(new Error('The call did not start'), { code: reason }))
  }

  async function say(): Promise<void> {
    const { brain, rideCount: count } = call
    const clientMessageId = crypto.randomUUID()
    const ride = new Promise<Fields>((reply) => {
      takeRideReply = reply
      if (count > 0) emit('voiceRideRequest', { reqId: clientMessageId, brain, count })
      else reply({})
    })
    const { reqId, ...files } = await ride
    const sent = connected()
    if (sent) {
      send({ type: 'audio_start', clientMessageId, brain, kind: 'audio', clientCreatedAt: Date.now(), ...files })
      socket?.send(Int16Array.from({ length: 8000 }, (_, at) => 9000 * Math.sin(at / 8)))
      send({ type: 'audio_end', clientMessageId })
    }
    if (reqId) emit('voiceRideConsumed', { reqId, clientMessageId, sent, reason: sent ? 'reply' : 'stopped' })
  }

  Object.assign(shell, { say, endCall: stop })
  addEventListener('pagehide', () => sessionStorage.setItem(KEY, JSON.stringify(call)))
  setInterval(() => connected() && emit('level', { level: 0.05 }), LEVEL_MS)
  if (active()) {
    call.state = 'reconnecting'
    openSocket()
  }

  const done = () => ({})
  return {
    AudioSession: {
      getStatus: snapshot,
      drainEvents: () => ({ ...snapshot(), frames: call.frames, terminalDiagnostics: call.terminalRows }),
      async startCall({ url, brain, uid }) {
        stop('user')
        Object.assign(call, idle, { url, brain, uid, frames: [], generation: call.generation + 1 })
        setState('connecting')
        openSocket()
        await new Promise<void>((ready, fail) => {
          starting = { ready, fail }
        })
        emit('route', { output: 'speaker' })
        return { ...snapshot(), native: true, state: 'ready' }
      },
      stopCall: () => stop('user'),
      ackEvents({ generation, sequence }) {
        if (generation === call.generation) call.frames = call.frames.filter((it) => it._nativeSeq > Number(sequence))
      },
      ackTerminalDiagnostics({ sequence }) {
        call.terminalRows = call.terminalRows.filter((row) => row.sequence > Number(sequence))
      },
      sendControl({ frame }) {
        if (connected()) send(frame)
        return { accepted: connected() }
      },
      updateCall: (news) => void Object.assign(call, news),
      authRefreshFailed: () => stop('auth-refresh-failed'),
      setPickup(order) {
        const sent = holding && !order.holding && !order.cancel
        holding = order.holding === true
        if (sent) void say()
        return { ok: true, sent, verdict: '', queued: false }
      },
      stopPlayback() {
        emit('speech', { active: false })
        return { ok: true }
      },
      replayMedia() {
        emit('speech', { active: true })
        return { ok: true }
      },
      voiceRideReply(reply) {
        takeRideReply?.(reply)
        return { accepted: true }
      },
      begin: done,
      end: done,
    },
  }
}
