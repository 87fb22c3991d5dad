/** A room that `root/rooms` has not fetched ahead comes at first use, and that can fail on a bad line. */

import { t } from '@/i18n'
import { activeBrain } from '@/net/active-brain'
import { watchIdentity } from '@/util/identity'
import { sayLoading, toast } from './notify'

const addedStyles = new Set<string>()

/** How often something was tapped that opens a room or asks a late block. */
export let taps = 0

/**
 * Fetches a room and hands it to `use`, unless the person changed meanwhile. When it does not come, says so.
 * What a tap opens must not come up over another screen either, nor over what was tapped since. Whatever else waits
 * for a room says in `isWanted` how long it holds.
 * One that is already here is used within the tap itself, where alone a focus raises an iPhone's keyboard: put no timer
 * or frame in between.
 *
 *     withRoom(import('./hist-tools/search'), (room) => room.openSearch())
 */
export function withRoom<Room>(loading: Promise<Room>, use: (room: Room) => void, isWanted = watchTap()): void {
  const samePerson = watchIdentity()
  const loaded = sayLoading()
  void loading.then(
    (room) => {
      loaded()
      if (samePerson() && isWanted()) use(room)
    },
    (error) => {
      loaded()
      console.warn('[room]', error)
      toast(t('auth.err.network'))
    },
  )
}

/** Remembers the screen and its thread; the result tells whether the user is still there. */
export function watchPlace(): () => boolean {
  const started = place()
  return () => started === place()
}

/** The same for a tap, which a later one replaces. */
export function watchTap(): () => boolean {
  const tap = ++taps
  const samePlace = watchPlace()
  return () => tap === taps && samePlace()
}

/** How a room's style sheet reaches the built page. The build writes the calls: see `tools/rooms.ts`. */
export function addStyles(css: string): void {
  if (addedStyles.has(css)) return
  addedStyles.add(css)
  document.head.appendChild(document.createElement('style')).textContent = css
}

function place(): string {
  const { tab, screen } = document.body.dataset
  return `${tab} ${screen} ${screen === 'chat' && activeBrain}`
}
