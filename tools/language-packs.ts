/**
 * Makes the language list and one pack per language from the source tables. Nothing is written to disk.
 * The built page carries the keys and the English texts itself: every start needs them, and so they cannot get lost.
 */

import { readdirSync, readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { type Plugin, runnerImport } from 'vite'

type Catalogue = Record<string, Record<string, string>>

const SRC_DIR = fileURLToPath(new URL('../src/', import.meta.url))
const TABLES_DIR = fileURLToPath(new URL('../src/i18n/src/', import.meta.url))
const PACK_ID = /\/i18n\/lang\/(\w+)$/
const VIRTUAL = '\0i18n/lang/'
const NAMES = { zh: '简体中文', en: 'English', ko: '한국어', ru: 'Русский', es: 'Español', ar: 'العربية' }
const LANGS = Object.keys(NAMES).sort()
const OTHER_LANGS = LANGS.filter((lang) => lang !== 'en')
const RTL_LANGS = ['ar']

/** A page's static texts are written in the language that it declares; the app refills its own at start. */
const PAGE_LANG = /<html lang="(\w+)"/
const EMPTY_KEYED_ELEMENT = /(\sdata-i18n(?:-html)?="([^"]+)"[^<>]*>)(?=\s*<\/)/g
const ANY_KEY = /\sdata-i18n[\w-]*="([^"]+)"/g
/** In the app's page. Filled with the addresses of the other packs, so that its head can ask for the one it needs. */
const PACK_LIST = '<meta name="language-packs" content="">'
const ENGLISH_SLOT = '<script type="application/json" id="english"></script>'

const SOURCE_FILE = /(?<!\.test)\.(ts|html)$/
/** A string that is a key, or the part of one that stands before the first `${`. */
const KEY_OR_BEGINNING = /(?<=['"`])\w+\.[\w.-]*/g

export function languagePacks(): Plugin {
  let building = false
  let loading: Promise<Catalogue> | undefined
  const catalogue = () => {
    loading ??= runnerImport<{ default: Catalogue }>(`${TABLES_DIR}index.ts`).then(({ module }) =>
      building ? textsInUse(module.default) : module.default,
    )
    return loading
  }

  return {
    name: 'language-packs',
    configResolved({ command }) {
      building = command === 'build'
    },
    resolveId(id) {
      const name = PACK_ID.exec(id)?.[1]
      return name && VIRTUAL + name
    },
    async load(id) {
      if (!id.startsWith(VIRTUAL)) return
      const name = id.slice(VIRTUAL.length)
      if (name !== 'langs') return `export default ${JSON.stringify(textsIn(await catalogue(), name))}`
      const inPage = building && this.environment.name === 'client'
      return languageList(inPage ? `JSON.parse(document.getElementById('english').text)` : english(await catalogue()))
    },
    hotUpdate({ file }) {
      if (!file.startsWith(TABLES_DIR)) return
      loading = undefined
      return ['langs', ...LANGS].flatMap((name) => this.environment.moduleGraph.getModuleById(VIRTUAL + name) ?? [])
    },
    async transformIndexHtml(html, { bundle = {} }) {
      const texts = await catalogue()
      const keys = Array.from(html.matchAll(ANY_KEY), ([, key = '']) => key)
      const unknown = keys.filter((key) => !texts[key])
      if (unknown.length > 0) throw new Error(`The page names texts that no table has: ${unknown.join(', ')}`)

      const lang = PAGE_LANG.exec(html)?.[1] ?? 'en'
      const packs = Object.values(bundle)
        .filter((file) => file.type === 'chunk' && file.facadeModuleId?.startsWith(VIRTUAL))
        .map(({ fileName }) => `/${fileName}`)
      return html
        .replace(EMPTY_KEYED_ELEMENT, (_, tag: string, key: string) => tag + texts[key]?.[lang])
        .replace(PACK_LIST, PACK_LIST.replace('""', `"${packs.join(' ')}"`))
        .replace(ENGLISH_SLOT, (slot) => (building ? slot.split('><').join(`>${english(texts)}<`) : slot))
    },
  }
}

/** Like code that nothing imports, a text that nothing names is left out of the build. */
function textsInUse(catalogue: Catalogue): Catalogue {
  const named = readdirSync(SRC_DIR, { recursive: true, encoding: 'utf8' })
    .filter((file) => SOURCE_FILE.test(file) && !file.startsWith('i18n'))
    .flatMap((file) => readFileSync(SRC_DIR + file, 'utf8').match(KEY_OR_BEGINNING) ?? [])
  return Object.fromEntries(Object.entries(catalogue).filter(([key]) => named.some((name) => key.startsWith(name))))
}

/** The keys would be a quarter of each pack. They come once, and a pack is the list of its texts in their order. */
function textsIn(catalogue: Catalogue, lang: string) {
  return keysOf(catalogue).map((key) => catalogue[key]?.[lang])
}

function keysOf(catalogue: Catalogue): string[] {
  return Object.keys(catalogue).sort()
}

/** As JSON that may stand inside a script element. */
function english(catalogue: Catalogue): string {
  return JSON.stringify([keysOf(catalogue), textsIn(catalogue, 'en')]).replaceAll('<', '\\u003c')
}

function languageList(keysAndEnglish: string): string {
  const others = OTHER_LANGS.map((lang) => `${lang}: async () => packOf((await import('@/i18n/lang/${lang}')).default)`)
  return `
    export const LANGS = ${JSON.stringify(LANGS)}
    export const RTL_LANGS = ${JSON.stringify(RTL_LANGS)}
    export const LANG_NAMES = ${JSON.stringify(NAMES)}
    export const PACKS = { en: async () => packOf(ENGLISH), ${others.join(', ')} }
    const [KEYS, ENGLISH] = ${keysAndEnglish}
    function packOf(texts) {
      // Without a prototype it is a hash table from the start, which fills several times faster.
      const L = Object.create(null)
      for (let at = 0; at < KEYS.length; at++) L[KEYS[at]] = texts[at]
      return { L }
    }`
}
