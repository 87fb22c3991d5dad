/** Which release is in force, and where the app reports its crashes. The build being served is always the newest. */

import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { APPVER } from '@/app-version'
import { asRecord, parseJson } from '@/util/read'
import { LATEST_CONNECTOR } from '../dashboard'
import type { Fields, Service } from '../service'
import type { Endpoint, Endpoints } from './exchange'

export const releaseEndpoints: Endpoints = {
  'GET /version.json': ofRelease((release) => ({ ...release, connector: LATEST_CONNECTOR })),
  // No shell can fetch a bundle from here, so none is offered one.
  'GET /ota/latest.json': ofRelease(({ app }) => ({ bundleId: app, url: '', checksum: '', app, rolloutPercentage: 0 })),
  'GET /android/android.json': ofRelease(() => ({ versionCode: 1, version: '1.0', file: '' })),
  'POST /api/crash': ({ service, body }) => {
    service.onCrash(body)
    return { status: 204 }
  },
}

function ofRelease(answer: (release: Fields) => Fields): Endpoint {
  return ({ service }) => ({ status: 200, body: answer(releaseOf(service)) })
}

function releaseOf({ appDir, policy: { releaseDir } }: Service): Fields {
  const before = releaseDir ? recordIn(appDir) : { app: '', sw: '' }
  return { ...recordIn(releaseDir || appDir), app_prev: before.app, sw_prev: before.sw }
}

/** A build says what it is. The development server serves none. */
function recordIn(dir: string | undefined): Fields {
  const file = dir && join(dir, 'version.json')
  return file && existsSync(file) ? asRecord(parseJson(readFileSync(file, 'utf8'))) : { app: APPVER, sw: APPVER }
}
