/** Finds an update, prepares it, and offers it once the person is idle. Only their tap takes the screen away. */

import { createBanner } from './banner'
import type { Bundles } from './bundles'

export type Answer = 'updating' | 'ready' | 'busy' | 'deferred' | 'latest' | 'behind' | 'web' | 'error'

export interface Roads {
  /** Present inside a shell that can switch bundles; the web road is then not used. */
  bundles?: Bundles
  markHealthy(): void
  nativeBehindWeb(): Promise<boolean>
  findWebUpdate(): Promise<boolean>
  /** What was found is still being fetched. */
  isOnItsWay(): boolean
  applyWeb(): Promise<void>
}

const GRACE_MS = 5000
/** Whoever taps before the release is here may wait in vain. But one that never comes must not go unsaid. */
const PATIENCE_MS = 30_000
const TICK_MS = 2500
const APPLY_WATCH_MS = 8000

export function createChecker(roads: Roads) {
  const { bundles } = roads
  const banner = createBanner(() => void onTap())
  /** An update is prepared and waits for a tap. */
  let pending = false
  let checking = false
  let idleSince = 0
  let touched = false
  let firstOpenTried = false
  let applyWatch: ReturnType<typeof setTimeout> | undefined
  let nextTick: ReturnType<typeof setTimeout> | undefined

  return { check, offerNow, noteTouch }

  /** `force` means that the person asked: what is found is applied at once. */
  async function check(force: boolean): Promise<Answer> {
    if (banner.state() === 'applying') return 'updating'
    if (pending && !force && !bundles) return offer()
    if (checking) return 'busy'
    checking = true
    try {
      return await (bundles ? checkNative(bundles, force) : checkWeb(force))
    } catch {
      if (bundles) roads.markHealthy()
      return 'error'
    } finally {
      checking = false
    }
  }

  async function checkNative(bundles: Bundles, force: boolean): Promise<Answer> {
    // Somebody who is signing in needs the line more than we do.
    if (!force && (!window.ewAppVer || (gateShows() && !isFirstOpen()))) return 'deferred'
    const found = await bundles.check()
    if (found === 'busy') return found
    if (found === 'latest') {
      withdraw()
      return (await roads.nativeBehindWeb()) ? 'behind' : 'latest'
    }
    pending = true
    if (force) return apply()
    return isFirstOpen() ? switchAtFirstOpen() : offer()
  }

  async function checkWeb(force: boolean): Promise<Answer> {
    if (force) {
      void apply()
      return 'web'
    }
    pending = await roads.findWebUpdate()
    return pending ? offer() : 'latest'
  }

  function offer(): Answer {
    tick()
    return 'ready'
  }

  /** Comes again by itself, while there is something to offer and somebody to see it. */
  function tick(): void {
    clearTimeout(nextTick)
    if (!pending) return
    if (bundles && isFirstOpen()) return void switchAtFirstOpen()
    if (banner.state()) return
    if (isBusy()) idleSince = 0
    else if (idleSince === 0) idleSince = Date.now()
    else if (Date.now() - idleSince >= (roads.isOnItsWay() ? PATIENCE_MS : GRACE_MS) && banner.show('ready')) return
    if (!document.hidden) nextTick = setTimeout(tick, TICK_MS)
  }

  /** A part of this release could not be had. When a newer one has replaced it, there is no reason to wait. */
  async function offerNow(): Promise<void> {
    if (!bundles && (await check(false)) === 'ready' && !banner.state()) banner.show('ready')
  }

  async function onTap(): Promise<void> {
    if (banner.state() === 'applying') return
    if (!pending) banner.hide()
    else if ((await mayReload()) && banner.show('applying')) void apply()
  }

  async function apply(mayReload?: () => boolean): Promise<Answer> {
    pending = false
    idleSince = 0
    banner.show('applying')
    try {
      if (bundles) return await applyNative(bundles, mayReload)
      watchApply()
      await roads.applyWeb()
      return 'updating'
    } catch (error) {
      console.warn('[ota] apply failed', error)
      applyFailed()
      return 'error'
    }
  }

  async function applyNative(bundles: Bundles, mayReload?: () => boolean): Promise<Answer> {
    const answer = await bundles.apply(mayReload)
    if (answer === 'updating' || answer === 'busy') {
      watchApply()
      return 'updating'
    }
    withdraw()
    pending = answer === 'ready'
    return pending ? offer() : 'latest'
  }

  /** Fires only on a page that the reload did not replace. */
  function watchApply(): void {
    clearTimeout(applyWatch)
    applyWatch = setTimeout(() => void examine(), APPLY_WATCH_MS)
  }

  async function examine(): Promise<void> {
    const runs = await bundles?.confirm().catch(() => console.warn('[ota] confirmation failed'))
    if (runs) withdraw()
    else applyFailed()
  }

  function applyFailed(): void {
    clearTimeout(applyWatch)
    bundles?.failed()
    pending = true
    idleSince = 0
    banner.show('failed')
  }

  function withdraw(): void {
    pending = false
    banner.hide()
  }

  /** A fresh install shows the newest version from its first screen: at an untouched gate nothing can be lost. */
  function switchAtFirstOpen(): Promise<Answer> {
    firstOpenTried = true
    return apply(() => !touched && gateShows())
  }

  function isFirstOpen(): boolean {
    return !touched && !firstOpenTried && gateShows()
  }

  function noteTouch(): void {
    touched = true
  }
}

function gateShows(): boolean {
  return document.querySelector('#authgate.show') !== null
}

/** The app asks the person when the reload would lose something. One that cannot ask must not be in the way. */
async function mayReload(): Promise<boolean> {
  try {
    return (await window.ewMayReload?.()) ?? true
  } catch {
    return true
  }
}

/** An app that cannot say counts as busy. */
function isBusy(): boolean {
  try {
    return window.ewBusy?.() ?? true
  } catch {
    return true
  }
}
