/** The line to the service, opened while the app's script is still on its way. The transport takes it over with all that came. */

import { local } from '@/net/storage'
import { cloudWs } from '@/net/url'
import { randomHex } from '@/util/marks'
import { asRecord, asText } from '@/util/read'
import { RESUME_QUERY } from '@/wire/fields-resume'

export function openFirstLine(): void {
  const { mode, token } = asRecord(local.getJson('ew_backend'))
  // Somebody's own server is for the app to find.
  if (mode === 'local' || !navigator.onLine) return
  const address = cloudWs(asText(token))
  const instance = `w${randomHex()}`
  const socket = new WebSocket(`${address}&${RESUME_QUERY.id}=${instance}`)
  const events: Event[] = []
  socket.binaryType = 'arraybuffer'
  socket.onopen = socket.onmessage = (event: Event) => events.push(event)
  window.firstLine = { address, instance, socket, events }
}
