/**
 * Lets journeys call into the built app, for what no screen opens. Each file of `tests/backstage/` becomes a room
 * under `window.__backstage`. Only a build with `UVRA_BACKSTAGE` has this; what is shipped knows nothing of it.
 */

import type { Plugin } from 'vite'

const ROOMS = "window.__backstage = import.meta.glob('./*.ts', { base: '../tests/backstage' })"

export function backstage(): Plugin {
  return {
    name: 'backstage',
    enforce: 'pre',
    apply: () => Boolean(process.env.UVRA_BACKSTAGE),
    transform: (code, id) => (id.endsWith('/src/app.ts') ? `${code};\n${ROOMS}` : undefined),
  }
}
