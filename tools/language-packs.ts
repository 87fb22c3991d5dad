/** Makes the language list and one pack per language from the source tables. Nothing is written to disk. */

import { fileURLToPath } from 'node:url'
import { type Plugin, runnerImport } from 'vite'

type Catalogue = Record<string, Record<string, string>>

const TABLES_DIR = fileURLToPath(new URL('../src/i18n/src/', import.meta.url))
const PACK_ID = /\/i18n\/lang\/(\w+)$/
const VIRTUAL = '\0i18n/lang/'
const NAMES = { zh: '简体中文', en: 'English', ko: '한국어', ru: 'Русский', es: 'Español', ar: 'العربية' }
const LANGS = Object.keys(NAMES).sort()
const RTL_LANGS = ['ar']

/** A page's static texts are written in the language that it declares; the app refills its own at start. */
const PAGE_LANG = /<html lang="(\w+)"/
const EMPTY_KEYED_ELEMENT = /(\sdata-i18n(?:-html)?="([^"]+)"[^<>]*>)(?=\s*<\/)/g
const ANY_KEY = /\sdata-i18n[\w-]*="([^"]+)"/g
/** In the app's page. Filled with the addresses of the other packs, so that its head can ask for the one it needs. */
const PACK_LIST = '<meta name="language-packs" content="">'

export function languagePacks(): Plugin {
  let loading: Promise<Catalogue> | undefined
  const catalogue = () => {
    loading ??= runnerImport<{ default: Catalogue }>(`${TABLES_DIR}index.ts`).then(({ module }) => module.default)
    return loading
  }

  return {
    name: 'language-packs',
    resolveId(id) {
      const name = PACK_ID.exec(id)?.[1]
      return name && VIRTUAL + name
    },
    async load(id) {
      if (!id.startsWith(VIRTUAL)) return
      const name = id.slice(VIRTUAL.length)
      if (name === 'langs') return languageList()
      return name === 'keys' ? keyList(await catalogue()) : pack(await catalogue(), name)
    },
    hotUpdate({ file }) {
      if (!file.startsWith(TABLES_DIR)) return
      loading = undefined
      return ['keys', ...LANGS].flatMap((name) => this.environment.moduleGraph.getModuleById(VIRTUAL + name) ?? [])
    },
    async transformIndexHtml(html, { bundle = {} }) {
      const texts = await catalogue()
      const keys = Array.from(html.matchAll(ANY_KEY), ([, key = '']) => key)
      if (keys.length === 0) return
      const unknown = keys.filter((key) => !texts[key])
      if (unknown.length > 0) throw new Error(`The page names texts that no table has: ${unknown.join(', ')}`)

      const lang = PAGE_LANG.exec(html)?.[1] ?? 'en'
      const chunks = html.includes(PACK_LIST) ? Object.values(bundle).filter((it) => it.type === 'chunk') : []
      const filesOf = (names: string[]) =>
        names.flatMap((name) => chunks.filter(({ moduleIds }) => moduleIds.includes(VIRTUAL + name)))
      const others = filesOf(LANGS.filter((code) => code !== 'en')).map(({ fileName }) => `/${fileName}`)
      return {
        html: html
          .replace(EMPTY_KEYED_ELEMENT, (_, tag: string, key: string) => tag + texts[key]?.[lang])
          .replace(PACK_LIST, PACK_LIST.replace('""', `"${others.join(' ')}"`)),
        // Every start needs the English pack: asking for it beside the app's script saves a round trip.
        tags: filesOf(['keys', 'en']).map(({ fileName }) => ({
          tag: 'link',
          attrs: { rel: 'modulepreload', crossorigin: true, href: `/${fileName}` },
          injectTo: 'head' as const,
        })),
      }
    },
  }
}

function languageList(): string {
  return `
    export const LANGS = ${JSON.stringify(LANGS)}
    export const RTL_LANGS = ${JSON.stringify(RTL_LANGS)}
    export const LANG_NAMES = ${JSON.stringify(NAMES)}
    export const PACKS = { ${LANGS.map((lang) => `${lang}: () => import('@/i18n/lang/${lang}')`).join(', ')} }`
}

/** A start loads two packs, and the keys would be a quarter of each: they come once, in a file of their own. */
function keyList(catalogue: Catalogue): string {
  return `
    const KEYS = ${JSON.stringify(Object.keys(catalogue).sort().join(' '))}.split(' ')
    export function packOf(texts) {
      // Without a prototype it is a hash table from the start, which fills several times faster.
      const pack = Object.create(null)
      for (let at = 0; at < KEYS.length; at++) pack[KEYS[at]] = texts[at]
      return pack
    }`
}

function pack(catalogue: Catalogue, lang: string): string {
  const keys = Object.keys(catalogue).sort()
  return `
    import { packOf } from '@/i18n/lang/keys'
    export const L = packOf(${JSON.stringify(keys.map((key) => catalogue[key]?.[lang]))})`
}
