/** One build makes the app (`dist/`) and the local service (`dist-cloud/`). Our own steps live in `tools/`. */

import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { defineConfig } from 'vite'
import { ascii } from './tools/ascii.ts'
import { backstage } from './tools/backstage.ts'
import { classicScripts } from './tools/classic-scripts.ts'
import { devCloud } from './tools/dev-cloud.ts'
import { frameNames } from './tools/frame-names.ts'
import { icons } from './tools/icons.ts'
import { inlineStyles } from './tools/inline-styles.ts'
import { languagePacks } from './tools/language-packs.ts'
import { notices } from './tools/notices.ts'
import { pageParts } from './tools/page-parts.ts'
import { release } from './tools/release.ts'
import { releaseNumber } from './tools/release-number.ts'
import { rooms } from './tools/rooms.ts'
import { vendorFiles } from './tools/vendor-files.ts'
import { voiceDetector } from './tools/voice-detector.ts'

const home = fileURLToPath(new URL('.', import.meta.url))
const src = join(home, 'src')
const pages = readdirSync(src).filter((file) => file.endsWith('.html'))

/** Where `dist/` and `dist-cloud/` go. Test runs build into a folder of their own. */
const out = process.env.UVRA_OUT ?? home

/** Script and styles are written out for these; the README names them too. */
const OLDEST_ENGINES = ['safari16.4', 'ios16.4', 'chrome111', 'firefox121']

export default defineConfig({
  root: src,
  appType: 'mpa',
  cacheDir: join(home, 'node_modules/.vite'),
  resolve: { alias: { '@': src } },
  plugins: [
    releaseNumber(),
    pageParts(),
    languagePacks(),
    icons(),
    inlineStyles('/index.html'),
    ascii(),
    frameNames(),
    classicScripts(src, ['auth', 'staged-rollout', 'mobile-ota', 'ota', 'cosmos-surface', 'vendor/three']),
    vendorFiles(),
    voiceDetector(),
    rooms(),
    backstage(),
    notices(),
    release(src),
    devCloud(),
  ],
  server: { host: '127.0.0.1', port: Number(process.env.PORT ?? 3000) },
  builder: {},
  build: { emptyOutDir: true, reportCompressedSize: false },
  environments: {
    client: {
      build: {
        outDir: join(out, 'dist'),
        target: OLDEST_ENGINES,
        // A room fetches what it stands on by itself, in a way that can be tried again.
        modulePreload: {
          polyfill: false,
          resolveDependencies: (_, files, { hostType }) => (hostType === 'html' ? files : []),
        },
        rolldownOptions: {
          input: pages.map((page) => join(src, page)),
          checks: { bundlerTimings: false },
          optimization: { inlineConst: { mode: 'all' } },
          // What the first screen needs comes as one file, and so does all that the later blocks and rooms share.
          output: {
            codeSplitting: {
              groups: [
                { name: 'app', tags: ['$initial'], test: /\/src\/.*\.ts$|i18n\/lang\/langs/ },
                // For somebody who is signed out the form is the first screen: it does not wait for the blocks.
                { name: 'sign-in', test: /\/account\/gate-room\.ts$/ },
                // What only the shells' rooms share stays with them.
                {
                  name: 'shared',
                  minShareCount: 2,
                  test: /\/src\/(?!net\/native-media|ui\/cosmos-save|app\/native-).*\.(ts|css\?inline)$/,
                },
              ],
            },
          },
        },
      },
    },
    ssr: {
      build: {
        outDir: join(out, 'dist-cloud'),
        sourcemap: true,
        copyPublicDir: false,
        rolldownOptions: { input: join(home, 'cloud/start.ts') },
      },
    },
  },
})
