/** The web road: in a browser, and in a shell that cannot switch bundles. */

import { APPVER } from '@/app-version'
import { reloadPage } from '@/net/reload'
import { local, session } from '@/net/storage'
import { cacheOf, verNum } from '@/util/version-cache'
import { within } from '@/util/wait'
import { readWebRelease, readWebVersion } from './records'
import { changeWorkers, fetchRelease, serveFrom, serveNewest } from './shelf'

/** Shorter than the time after which a switch counts as failed: it must not happen later, to somebody who writes again. */
const SWITCH_MS = 7000

let onItsWay = false

/** Each version is offered once in a tab, so that a reload that brings back the old one does not nag. */
export async function findWebUpdate(): Promise<boolean> {
  const app = await readWebVersion()
  if (!isAhead(app) || wasRolledBack(app) || app === session.get('ew_ota_web_tried')) return false
  session.set('ew_ota_web_tried', app)
  void fetchAhead()
  return true
}

/** A switch is only a reload once the release is here. */
export const isOnItsWay = () => onItsWay

async function fetchAhead(): Promise<void> {
  onItsWay = true
  await fetchRelease()
    .then(changeWorkers)
    .catch(() => {})
  onItsWay = false
}

export function isAhead(version: string): boolean {
  return window.ewAppVer !== undefined && verNum(version) > verNum(window.ewAppVer)
}

/** The release that runs stays stored, and so do a draft and what waits to be sent. */
export async function applyWeb(): Promise<void> {
  if (!(await within(SWITCH_MS, prepare(), false))) throw new Error('The release is still on its way')
  location.reload()
}

/** For a page that never started: there is nobody to ask, and nothing to interrupt, however long it takes. */
export async function takeNewer(): Promise<void> {
  if (verNum(await readWebVersion()) <= verNum(APPVER)) return
  await prepare()
  await reloadPage()
}

function wasRolledBack(version: string): boolean {
  return cacheOf(version) === local.get('ew_rollback_from')
}

async function prepare(): Promise<boolean> {
  const { app, build } = await readWebRelease()
  if (wasRolledBack(app)) throw new Error('This release did not start here')
  await fetchRelease()
  // A worker that holds on can serve the new release as well.
  const served = (await changeWorkers()) ? serveNewest() : serveFrom(cacheOf(app))
  // Where nothing can be stored there is no worker either, and the page comes from the host.
  await served.catch(() => {})
  const page = await (await fetch('/')).text()
  // The reload would bring back this one.
  if (!page.includes(build)) throw new Error('The host still has another page')
  return true
}
