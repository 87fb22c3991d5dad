/** Which release is in force, and where the app reports its crashes. The build being served is always the newest. */

import { APPVER } from '@/app-version'
import { LATEST_CONNECTOR } from '../dashboard'
import type { Fields } from '../service'
import type { Endpoint, Endpoints } from './exchange'

export const releaseEndpoints: Endpoints = {
  'GET /version.json': fixed({ app: APPVER, app_prev: '', sw: APPVER, sw_prev: '', connector: LATEST_CONNECTOR }),
  'GET /ota/latest.json': fixed({ bundleId: APPVER, url: '', checksum: '', app: APPVER, rolloutPercentage: 0 }),
  'GET /android/android.json': fixed({ versionCode: 1, version: '1.0', file: '' }),
  'POST /api/crash': ({ service, body }) => {
    service.onCrash(body)
    return { status: 204 }
  },
}

function fixed(body: Fields): Endpoint {
  return () => ({ status: 200, body })
}
