/** `/ws`: lets a device in, tells it how things stand, and passes its frames on. */

import type { IncomingMessage } from 'node:http'
import type { Duplex } from 'node:stream'
import { type WebSocket, WebSocketServer } from 'ws'
import { asText, isRecord, parseJson } from '@/util/read'
import { FRAME } from '@/wire/frames'
import { dashboardOf } from './dashboard'
import { SLASH_COMMANDS } from './demo/skills'
import { sendFullHistory } from './history'
import { addressOf, isLoopback, isOwnOrigin } from './http/exchange'
import { welcomeLocalDevice } from './members'
import type { Fields, Service } from './service'
import { threadSettings } from './settings'
import { handleFrame } from './socket/handlers'
import { hangUp, type Line, linesOf } from './socket/line'
import { cleanDownlink, cleanUplink } from './socket/lists'
import { attach, instanceFor, replayMissed } from './socket/resume'
import { type Account, ASSISTANT, agentsOf, threadsOf } from './store'
import { bearerOf } from './tokens'
import { takeAudio } from './voice-in'
import { tellOfWork } from './work'

export const CLOSE_REFUSED = 1008
export const CLOSE_RESTARTING = 1012

const DASHBOARD_EVERY_MS = 3000
const MEDIA_COOKIE_SEC = 30 * 24 * 3600

export function handleUpgrade(service: Service, request: IncomingMessage, stream: Duplex, head: Buffer): void {
  const { pathname, searchParams } = addressOf(request)
  const { host, origin } = request.headers
  // Browsers open a socket to any address for any page. What is no browser names no origin.
  const isForeign = origin !== undefined && !isOwnOrigin(origin)
  if (!isLoopback(host) || isForeign || pathname !== '/ws') {
    stream.on('error', () => stream.destroy())
    stream.end(`HTTP/1.1 ${pathname === '/ws' ? '403 Forbidden' : '404 Not Found'}\r\nConnection: close\r\n\r\n`)
    return
  }
  const token = searchParams.get('t') ?? ''
  const bearer = bearerOf(service, token)
  const door = new WebSocketServer({ noServer: true, clientTracking: false })
  door.on('headers', (headers) => {
    if (!bearer || bearer.verifyOnly) return
    headers.push(`Set-Cookie: ew_media=${token}; HttpOnly; SameSite=Lax; Path=/; Max-Age=${MEDIA_COOKIE_SEC}`)
  })
  // A refused handshake looks like a lost line from the page, so everybody gets in and hears the reason as a code.
  door.handleUpgrade(request, stream, head, (socket) => {
    socket.on('error', () => socket.terminate())
    if (!bearer) socket.close(CLOSE_REFUSED, 'auth')
    else if (bearer.verifyOnly) socket.close(CLOSE_REFUSED, 'verify_required')
    else openLine(service, bearer.account, socket, request)
  })
}

export function allLines({ accounts }: Service): Line[] {
  return [...accounts.values()].flatMap(linesOf)
}

function openLine(service: Service, account: Account, socket: WebSocket, request: IncomingMessage): void {
  const query = addressOf(request).searchParams
  const line: Line = {
    socket,
    request,
    account,
    instance: instanceFor(account, query),
    ended: new AbortController(),
    wantsWork: query.get('work') === '1',
    // Until it says what it shows.
    visible: false,
    justPulled: false,
    noteMixed: (how) => service.tap?.noteMixed(how),
    send: (frame) => carry(service, 'down', line, cleanDownlink(frame), (sent) => socket.send(JSON.stringify(sent))),
  }
  if (service.tap && !service.tap.admits(line)) {
    hangUp(line)
    return
  }
  attach(line, query)
  socket.on('close', () => line.ended.abort())
  socket.on('message', (data, isBytes) => {
    const frame = isBytes ? undefined : parseJson(String(data))
    if (isRecord(frame)) carry(service, 'up', line, frame, (raw) => receive(service, line, raw))
    else if (isBytes && Buffer.isBuffer(data) && account.email) {
      // Sound passes a test's faults and journal in order with the frames, as a stand-in that names its size.
      carry(service, 'up', line, { type: 'bytes', length: data.length }, () => takeAudio(line, data))
    }
  })

  line.send({ type: FRAME.READY, uid: account.uid })
  replayMissed(line, query)
  welcomeLocalDevice(line)
  tellHowThingsStand(line)
  account.clock.every(DASHBOARD_EVERY_MS, () => line.send(dashboardOf(account)), line.ended.signal)
  service.onConnect?.(account)
}

function tellHowThingsStand(line: Line): void {
  const { account, send } = line
  sendFullHistory(line, ASSISTANT)
  send({ type: FRAME.HISTORY_REMOVED, removed: account.removed })
  send(dashboardOf(account))
  for (const thread of threadsOf(account)) send(threadSettings(account, thread))
  for (const { agentId } of agentsOf(account)) {
    send({ type: FRAME.SLASH_COMMANDS, agentId, items: SLASH_COMMANDS, source: 'connector' })
  }
  send({ type: FRAME.FEED_INIT, items: account.feed })
  tellOfWork(line)
  if (account.missedWork) send({ type: FRAME.CATCHUP })
  account.missedWork = false
}

function receive(service: Service, line: Line, raw: Fields): void {
  const { frame, extra } = cleanUplink(raw)
  // A voice report may say more than its receiver keeps.
  if (extra.length > 0 && raw.type !== FRAME.CLIENT_VOICE_ERROR) service.tap?.noteExtra(asText(raw.type), extra)
  handleFrame(line, frame)
}

function carry({ tap }: Service, way: 'up' | 'down', line: Line, frame: Fields, deliver: (frame: Fields) => void) {
  if (line.ended.signal.aborted) return
  if (tap) tap.carry(way, line, frame, deliver)
  else deliver(frame)
}
