/** For page tests of the transport and what stands on it: sockets whose other end is the test. */

import { afterEach, beforeEach, vi } from 'vitest'
import { saveBackend } from '@/net/backend'
import { disconnect, forceReconnect, setActiveGetter } from '@/net/ws'

export const sockets: FakeSocket[] = []

export class FakeSocket {
  static readonly CONNECTING = 0
  static readonly OPEN = 1
  static readonly CLOSING = 2
  static readonly CLOSED = 3

  readonly query: URLSearchParams
  readonly sent: Record<string, unknown>[] = []
  readyState: number = FakeSocket.CONNECTING
  bufferedAmount = 0
  onopen?: () => void
  onmessage?: (event: MessageEvent) => void
  onclose?: (event: CloseEvent) => void

  constructor(url: string) {
    this.query = new URL(url).searchParams
    sockets.push(this)
  }

  send(text: string): void {
    this.sent.push(JSON.parse(text))
  }

  close(): void {
    this.readyState = FakeSocket.CLOSED
  }

  dispatchEvent(event: MessageEvent): void {
    if (event.type === 'open') this.onopen?.()
    else this.onmessage?.(event)
  }

  open(): void {
    this.readyState = FakeSocket.OPEN
    this.onopen?.()
  }

  say(frame: object): void {
    this.onmessage?.(new MessageEvent('message', { data: JSON.stringify(frame) }))
  }

  hangUp(code = 1006, reason = ''): void {
    this.close()
    this.onclose?.(new CloseEvent('close', { code, reason }))
  }

  framesOf(type: string): Record<string, unknown>[] {
    return this.sent.filter((frame) => frame.type === type)
  }
}

/** Each test starts on a fake clock, signed in as "ann", wanting a connection and having none. */
export function useFakeLine(): void {
  beforeEach(() => {
    vi.useFakeTimers()
    vi.stubGlobal('WebSocket', FakeSocket)
    vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(true)
    sockets.length = 0
    saveBackend({ mode: 'cloud', token: tokenOf('ann') })
    setActiveGetter(() => true)
  })
  afterEach(disconnect)
}

export function tokenOf(uid: string, signature = 'first'): string {
  return `${btoa(JSON.stringify({ uid })).replaceAll('=', '')}.${signature}`
}

/** The socket that the transport has made once `ms` have passed. */
export async function socketAfter(ms = 0): Promise<FakeSocket> {
  await vi.advanceTimersByTimeAsync(ms)
  const socket = sockets.at(-1)
  if (!socket) throw new Error('The transport has made no socket')
  return socket
}

/** A new connection, open and accepted, with its first history. */
export async function openLine(uid = 'ann'): Promise<FakeSocket> {
  const socket = await openWithoutHistory(uid)
  socket.say({ type: 'history', entries: [] })
  return socket
}

export async function openWithoutHistory(uid = 'ann'): Promise<FakeSocket> {
  forceReconnect({ resetAuth: true })
  const socket = await socketAfter()
  socket.open()
  socket.say({ type: 'ready', uid })
  return socket
}
