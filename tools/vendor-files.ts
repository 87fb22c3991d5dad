/** Puts scripts of other packages under `/vendor/`, unchanged. They are never committed. */

import { readFileSync } from 'node:fs'
import type { Plugin } from 'vite'

/** Served name → file under `node_modules`. */
const SCRIPTS = { 'vendor/capacitor.js': '@capacitor/core/dist/capacitor.js' }

export function vendorFiles(): Plugin {
  const read = (file: string) => readFileSync(new URL(`../node_modules/${file}`, import.meta.url))
  return {
    name: 'vendor-files',
    applyToEnvironment: ({ name }) => name === 'client',
    configureServer({ middlewares }) {
      for (const [name, file] of Object.entries(SCRIPTS)) {
        middlewares.use(`/${name}`, (_, response) =>
          response.setHeader('content-type', 'text/javascript').end(read(file)),
        )
      }
    },
    generateBundle() {
      for (const [fileName, file] of Object.entries(SCRIPTS))
        this.emitFile({ type: 'asset', fileName, source: read(file) })
    },
  }
}
