/** Puts files of other packages under `/vendor/`, unchanged. They are never committed. */

import { readdirSync, readFileSync } from 'node:fs'
import type { Plugin } from 'vite'

const PACKAGES = new URL('../node_modules/', import.meta.url)

/** What a PDF may ask for, but neither the engine that would run its scripts nor the fonts under the GPL. */
const PDF_FOLDERS = ['cmaps', 'standard_fonts', 'wasm']
const PDF_LEFT_OUT = /quickjs|liberation/i

/** Served name → file under `node_modules`. */
function vendorList(): Map<string, string> {
  const pdfParts = PDF_FOLDERS.flatMap((folder) =>
    readdirSync(new URL(`pdfjs-dist/${folder}`, PACKAGES)).map((file) => `${folder}/${file}`),
  ).filter((part) => !PDF_LEFT_OUT.test(part))
  return new Map([
    ['vendor/capacitor.js', '@capacitor/core/dist/capacitor.js'],
    ['vendor/pdf/pdf.js', 'pdfjs-dist/legacy/build/pdf.min.mjs'],
    ['vendor/pdf/worker.js', 'pdfjs-dist/legacy/build/pdf.worker.min.mjs'],
    ...pdfParts.map((part) => [`vendor/pdf/${part}`, `pdfjs-dist/${part}`] as const),
  ])
}

export function vendorFiles(): Plugin {
  const files = vendorList()
  const read = (file: string) => readFileSync(new URL(file, PACKAGES))
  return {
    name: 'vendor-files',
    applyToEnvironment: ({ name }) => name === 'client',
    configureServer({ middlewares }) {
      middlewares.use(({ url = '' }, response, next) => {
        const file = files.get(url.replace(/^\/|\?.*/g, ''))
        if (!file) return next()
        response.setHeader('content-type', /js$/.test(file) ? 'text/javascript' : 'application/octet-stream')
        response.end(read(file))
      })
    },
    generateBundle() {
      for (const [fileName, file] of files) this.emitFile({ type: 'asset', fileName, source: read(file) })
    },
  }
}
