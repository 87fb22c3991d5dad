/** A room that `root/rooms` has not fetched ahead comes at first use, and that can fail on a bad line. */

import { t } from '@/i18n'
import { watchIdentity } from '@/util/identity'
import { sayLoading, toast } from './notify'

const addedStyles = new Set<string>()

/**
 * Fetches a room and hands it to `use`, unless the person changed meanwhile. When it does not come, says so.
 * One that is already here is used within the tap itself, where alone a focus raises an iPhone's keyboard: put no timer
 * or frame in between.
 *
 *     withRoom(import('./hist-tools/search'), (room) => room.openSearch())
 */
export function withRoom<Room>(loading: Promise<Room>, use: (room: Room) => void): void {
  const samePerson = watchIdentity()
  const loaded = sayLoading()
  void loading.then(
    (room) => {
      loaded()
      if (samePerson()) use(room)
    },
    (error) => {
      loaded()
      console.warn('[room]', error)
      toast(t('auth.err.network'))
    },
  )
}

/** How a room's style sheet reaches the built page. The build writes the calls: see `tools/rooms.ts`. */
export function addStyles(css: string): void {
  if (addedStyles.has(css)) return
  addedStyles.add(css)
  document.head.appendChild(document.createElement('style')).textContent = css
}
