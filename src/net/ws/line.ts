/** What the rooms of the transport share: the socket, who owns the transport, and whom to tell. */

import { attempt } from '@/util/attempt'
import type { DownFrame } from '@/wire/types'

/** An open socket is not yet `connected`: only the cloud's `ready` says that it accepted us. */
export type ConnectionState = 'onboarding' | 'connecting' | 'connected' | 'blip' | 'reauth' | 'offline'

export interface ConnectionDetail {
  /** Of a `blip`: the close code. A socket that we dropped as dead has none. */
  code?: number
  /** Of `offline`: the credentials were refused for good. */
  reselect?: boolean
}

export type TransportOwner = 'web' | 'native'

interface Line {
  /** Always null while a native call owns the transport. */
  socket: WebSocket | null
  /** The cloud has said `ready` on this socket. */
  accepted: boolean
  /** Rises with every attempt and every `disconnect`. */
  generation: number
  /** All bytes that sockets ever took. */
  written: number
  owner: TransportOwner
}

interface Listeners {
  /** `frame` is null for bytes and for text that is no frame. */
  message(event: MessageEvent, frame: DownFrame | null): void
  state(state: ConnectionState, detail?: ConnectionDetail): void
  /** Only while a connection is wanted does the transport come back by itself. */
  wanted(): boolean
  /** A frame of a user's action did not go out. */
  sendFailed(): void
}

export const line: Line = { socket: null, accepted: false, generation: 0, written: 0, owner: 'web' }

export const listeners: Listeners = { message() {}, state() {}, wanted: () => false, sendFailed() {} }

export function setOnMessage(callback: Listeners['message']): void {
  listeners.message = callback
}

export function onStateChange(callback: Listeners['state']): void {
  listeners.state = callback
}

export function setActiveGetter(getter: Listeners['wanted']): void {
  listeners.wanted = getter
}

export function setSendFail(callback: Listeners['sendFailed']): void {
  listeners.sendFailed = callback
}

/** The listener may call straight back into the transport. */
export function report(state: ConnectionState, detail?: ConnectionDetail): void {
  attempt('conn-state', () => listeners.state(state, detail))
}

export function isOpen(): boolean {
  return getReadyState() === WebSocket.OPEN
}

export function getReadyState(): number {
  return line.socket?.readyState ?? WebSocket.CLOSED
}

/** Tells whether the socket changed under a message. */
export function getTransportGeneration(): number {
  return line.generation
}

export function getTransportOwner(): TransportOwner {
  return line.owner
}

/** Bytes that the socket took and that have not left the device; -1 without a socket. */
export function getBufferedAmount(): number {
  return line.socket?.bufferedAmount ?? -1
}
