/** `UVRA_RELEASE=v757` numbers a build otherwise than `app-version.ts` does. */

import type { Plugin } from 'vite'
import { APPVER } from '../src/app-version.ts'

export const RELEASE = process.env.UVRA_RELEASE ?? APPVER

export function releaseNumber(): Plugin {
  if (!/^v\d+$/.test(RELEASE)) throw new Error(`"${RELEASE}" is no version: write "v" and a number.`)
  return {
    name: 'release-number',
    transform: {
      filter: { id: /\/src\/app-version\.ts$/ },
      handler: (code) => ({ code: code.replace(APPVER, RELEASE), map: null }),
    },
  }
}
