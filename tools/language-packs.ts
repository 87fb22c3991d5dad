/**
 * Makes the language list and one pack per language from the source tables. Nothing is written to disk.
 * The built page carries the first screen's keys and English texts itself: every start needs them, and so they cannot
 * get lost. All other texts are in a later pack, which comes with the first room; none is ever left out.
 */

import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { type Plugin, runnerImport } from 'vite'
import { firstScreenFiles, SRC } from './imports.ts'

type Catalogue = Record<string, Record<string, string>>

const TABLES_DIR = fileURLToPath(new URL('../src/i18n/src/', import.meta.url))
const PACK_ID = /\/i18n\/lang\/(\w+)$/
const VIRTUAL = '\0i18n/lang/'
const LATER = 'later_'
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

/** A string that is a key, or the part of one that stands before the first `${`. */
const KEY_OR_BEGINNING = /(?<=['"`])(\w+\.[\w.-]*)(\$\{)?/g
/** Nobody can tell which texts such a key names. */
const KEY_WITHOUT_BEGINNING = /\b(?:t|lookUp)\(`\w*\$\{/

export function languagePacks(): Plugin {
  let building = false
  let loading: Promise<Catalogue> | undefined
  let splitting: Promise<{ first: Catalogue; later: Catalogue }> | undefined
  const catalogue = () => {
    loading ??= runnerImport<{ default: Catalogue }>(`${TABLES_DIR}index.ts`).then(({ module }) => module.default)
    return loading
  }
  const split = () => {
    splitting ??= catalogue().then(splitAtFirstScreen)
    return splitting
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
      const inPage = building && this.environment.name === 'client'
      const { first, later } = inPage ? await split() : { first: await catalogue(), later: {} }
      if (name.startsWith(LATER)) return `export default ${JSON.stringify(packOf(later, name.slice(LATER.length)))}`
      if (name !== 'langs') return `export default ${JSON.stringify(textsIn(first, name))}`
      return inPage
        ? languageList(`JSON.parse(document.getElementById('english').text)`, LANGS)
        : languageList(english(first), [])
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
        .filter((file) => file.type === 'chunk' && OTHER_LANGS.some((lang) => file.facadeModuleId === VIRTUAL + lang))
        .map(({ fileName }) => `/${fileName}`)
      const inPage = building ? english((await split()).first) : ''
      return html
        .replace(EMPTY_KEYED_ELEMENT, (_, tag: string, key: string) => tag + texts[key]?.[lang])
        .replace(PACK_LIST, PACK_LIST.replace('""', `"${packs.join(' ')}"`))
        .replace(ENGLISH_SLOT, (slot) => slot.split('><').join(`>${inPage}<`))
    },
  }
}

/** The texts that the first screen's source names, and the others. */
function splitAtFirstScreen(catalogue: Catalogue) {
  const keys = new Set<string>()
  const beginnings = new Set<string>()
  for (const file of firstScreenFiles()) {
    const source = readFileSync(SRC + file, 'utf8')
    if (KEY_WITHOUT_BEGINNING.test(source)) throw new Error(`${file} builds a text's key without a literal beginning`)
    for (const [, name = '', goesOn] of source.matchAll(KEY_OR_BEGINNING)) {
      const named = goesOn || !catalogue[name] ? beginnings : keys
      named.add(name)
    }
  }
  const halves: Record<'first' | 'later', Catalogue> = { first: {}, later: {} }
  for (const [key, texts] of Object.entries(catalogue)) {
    const isFirst = keys.has(key) || [...beginnings].some((name) => key.startsWith(name))
    halves[isFirst ? 'first' : 'later'][key] = texts
  }
  return halves
}

function packOf(catalogue: Catalogue, lang: string) {
  return Object.fromEntries(keysOf(catalogue).map((key) => [key, catalogue[key]?.[lang]]))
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

function languageList(keysAndEnglish: string, withLater: string[]): string {
  const later = withLater.map((lang) => `${lang}: () => import('@/i18n/lang/${LATER}${lang}')`)
  const others = OTHER_LANGS.map((lang) => `${lang}: async () => packOf((await import('@/i18n/lang/${lang}')).default)`)
  return `
    export const LANGS = ${JSON.stringify(LANGS)}
    export const RTL_LANGS = ${JSON.stringify(RTL_LANGS)}
    export const LANG_NAMES = ${JSON.stringify(NAMES)}
    export const PACKS = { en: async () => packOf(ENGLISH), ${others.join(', ')} }
    export const LATER_PACKS = { ${later.join(', ')} }
    const [KEYS, ENGLISH] = ${keysAndEnglish}
    function packOf(texts) {
      // Without a prototype it is a hash table from the start, which fills several times faster.
      const L = Object.create(null)
      for (let at = 0; at < KEYS.length; at++) L[KEYS[at]] = texts[at]
      return { L }
    }`
}
