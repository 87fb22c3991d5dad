/** The two records in which the service announces a release. Reading either fails when it is late or makes no sense. */

import { requestJson } from '@/net/request'
import { serviceOrigin } from '@/net/service-origin'
import { local } from '@/net/storage'
import { asText } from '@/util/read'
import type { OtaManifest } from './bundles'

const READ_MS = 6000
const APPLYING_READ_MS = 12_000

/** The version that the web channel serves. A broken record never means that ours is current. */
export async function readWebVersion(timeoutMs = READ_MS): Promise<string> {
  return (await readWebRelease(timeoutMs)).app
}

/** Its page carries `build`; "" where the service does not say. */
export async function readWebRelease(timeoutMs = READ_MS): Promise<{ app: string; build: string }> {
  const { app, build } = await read('/version.json', timeoutMs)
  if (!asText(app).trim()) throw new Error('The version record names no version')
  return { app: asText(app), build: asText(build) }
}

export async function readManifest(applying = false): Promise<OtaManifest> {
  const manifest = await read('/ota/latest.json', applying ? APPLYING_READ_MS : READ_MS)
  const bundleId = asText(manifest.bundleId)
  if (!bundleId) throw new Error('The manifest names no bundle')
  return { ...manifest, bundleId }
}

async function read(path: string, timeoutMs: number): Promise<Record<string, unknown>> {
  const { status, j } = await requestJson(serviceOrigin() + path, { method: 'GET', timeoutMs, cache: 'no-store' })
  if (status < 200 || status > 299) throw new Error(`${path} answered ${status}`)
  if (j.app_prev != null) local.set('ew_ota_prev_app', String(j.app_prev))
  if (j.sw_prev != null) local.set('ew_ota_prev_sw', String(j.sw_prev))
  return j
}
