/** The line to the service, opened while the app's script is still on its way. The transport takes it over with all that came. */

import { local } from '@/net/storage'
import { cloudWs } from '@/net/url'
import { randomHex } from '@/util/marks'
import { asRecord, asText } from '@/util/read'
import { RESUME_QUERY } from '@/wire/fields-resume'

/** Whoever waits longer for the script gets a new line with it. */
const APP_WAIT_MS = 15_000

export function openFirstLine(): void {
  const { mode, token } = asRecord(local.getJson('ew_backend'))
  // Somebody's own server is for the app to find.
  if (mode === 'local' || !navigator.onLine) return
  const address = cloudWs(asText(token))
  const instance = `w${randomHex()}`
  const socket = openSocket(`${address}&${RESUME_QUERY.id}=${instance}`)
  if (!socket) return
  const events: Event[] = []
  socket.binaryType = 'arraybuffer'
  socket.onopen = socket.onmessage = (event: Event) => events.push(event)
  window.firstLine = { address, instance, socket, events }
  setTimeout(letGo, APP_WAIT_MS)
}

/** The browser's error quotes the address, and that holds the token. The app will find its own way. */
function openSocket(address: string): WebSocket | undefined {
  try {
    return new WebSocket(address)
  } catch {
    return undefined
  }
}

/** The app's script never came, and nobody reads what piles up here. */
function letGo(): void {
  if (!window.firstLine) return
  const { socket } = window.firstLine
  window.firstLine = undefined
  socket.onopen = socket.onmessage = null
  socket.close()
}
