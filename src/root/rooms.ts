/** The first screen loads only what it shows. Once it stands, the rest is fetched, so that it opens without a line too. */

import { connEpoch } from '@/net/conn-epoch'

/** The start, and the lines that waited for the connection, have the network to themselves for this long. */
const PREFETCH_AFTER_MS = 1000

/** Whatever a tap can open. Rooms that are of no use without a line are left to their first use. */
const ROOMS = [
  () => import('@/ui/settings-page'),
  () => import('@/app/account/gate-room'),
  () => import('@/app/account/deletion'),
  () => import('@/ui/my-computers/sheet'),
  () => import('@/ui/msg-menu/row'),
  () => import('@/ui/hist-tools/search'),
  () => import('@/ui/viewer'),
  () => import('@/ui/filepreview/host'),
  () => import('@/ui/mdrender/rehearse').then((room) => room.rehearseMarkdown()),
]

let fetchedOnEpoch = 0

/** A dashboard proves that the line carries. What has come costs nothing to ask for again; what has not gets a new try. */
export function fetchRoomsAhead(): void {
  if (fetchedOnEpoch === connEpoch) return
  if (fetchedOnEpoch === 0) setTimeout(loadDateTables, PREFETCH_AFTER_MS)
  fetchedOnEpoch = connEpoch
  setTimeout(() => void Promise.allSettled(ROOMS.map((load) => load())), PREFETCH_AFTER_MS)
}

/**
 * A page's first date format would hold up the tap that needs it. The tables that it loads belong to the process, so a
 * worker can load them. Without `Temporal` the greeting has done so already.
 */
function loadDateTables(): void {
  if (window.Temporal) new Worker('data:text/javascript,Intl.DateTimeFormat();close()')
}
