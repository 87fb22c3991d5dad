/**
 * Builds the scripts that stand outside the module graph, each on its own:
 * `<script data-inline="head/x.ts"></script>` is filled in place, and each named script is served as `/<name>.js`.
 */

import { join } from 'node:path'
import { build, type Plugin } from 'vite'
import { releaseNumber } from './release-number.ts'

const INLINE_TAG = /<script data-inline="([^"]+)"><\/script>/g

export function classicScripts(src: string, names: readonly string[]): Plugin {
  // The module ids of every script compiled so far, with all they import. `hotUpdate` looks a
  // changed file up here, so a script that was not yet asked for causes no reload.
  const sources = new Set<string>()

  async function compile(file: string): Promise<string> {
    const script = await compileScript(src, file)
    for (const id of script.moduleIds) sources.add(id)
    return script.code.trim()
  }

  return {
    name: 'classic-scripts',
    // The build and the hot update run once per environment; the scripts belong to the browser's
    // alone.
    applyToEnvironment: ({ name }) => name === 'client',
    transformIndexHtml: {
      order: 'pre',
      async handler(html) {
        let filled = html
        for (const [tag, file = ''] of html.matchAll(INLINE_TAG)) {
          const code = await compile(file)
          // The replacement is a function because in a plain string `$&` or `$'` has a meaning,
          // and script code may contain them.
          filled = filled.replace(tag, () => `<script>${code}</script>`)
        }
        return filled
      },
    },
    configureServer({ middlewares }) {
      for (const name of names) {
        middlewares.use(`/${name}.js`, (_request, response, next) => {
          // Compiled anew at each request, so a reload gets the current source. A failed build
          // goes to `next` as its error.
          compile(`${name}.ts`).then((code) => response.setHeader('content-type', 'text/javascript').end(code), next)
        })
      }
    },
    hotUpdate({ file }) {
      // These scripts are bundled apart from the server's module graph, so no single module can be
      // swapped; the whole page loads again.
      if (sources.has(file)) this.environment.hot.send({ type: 'full-reload' })
    },
    async generateBundle() {
      for (const name of names) {
        this.emitFile({ type: 'asset', fileName: `${name}.js`, source: await compile(`${name}.ts`) })
      }
    },
  }
}

/** `file` and all that it imports, as one script. */
export async function compileScript(src: string, file: string, define?: Record<string, string>) {
  // A build within the build. It reads no config file, so the alias and the plugin that the
  // scripts need are given here, and `write: false` keeps the result in memory.
  const result = await build({
    define,
    plugins: [releaseNumber()],
    configFile: false,
    logLevel: 'warn',
    publicDir: false,
    resolve: { alias: { '@': src } },
    build: {
      write: false,
      chunkSizeWarningLimit: 1000,
      rolldownOptions: { input: join(src, file), output: { format: 'iife' } },
    },
  })
  // Vite may also return a list of results or a watcher; only a single result has `output`.
  if (!('output' in result)) throw new Error(`${file} did not build into one script`)
  return result.output[0]
}
