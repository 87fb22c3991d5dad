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
      return name === 'langs' ? languageList() : pack(await catalogue(), name)
    },
    hotUpdate({ file }) {
      if (!file.startsWith(TABLES_DIR)) return
      loading = undefined
      return LANGS.flatMap((lang) => this.environment.moduleGraph.getModuleById(VIRTUAL + lang) ?? [])
    },
    async transformIndexHtml(html, { bundle = {} }) {
      const texts = await catalogue()
      const keys = Array.from(html.matchAll(ANY_KEY), ([, key = '']) => key)
      if (keys.length === 0) return
      const unknown = keys.filter((key) => !texts[key])
      if (unknown.length > 0) throw new Error(`The page names texts that no table has: ${unknown.join(', ')}`)

      const lang = PAGE_LANG.exec(html)?.[1] ?? 'en'
      // Every start needs the English pack: asking for it beside the app's script saves a round trip.
      const chunks = html.includes('<script type="module"') ? Object.values(bundle) : []
      const english = chunks.filter((it) => it.type === 'chunk' && it.facadeModuleId === `${VIRTUAL}en`)
      return {
        html: html.replace(EMPTY_KEYED_ELEMENT, (_, tag: string, key: string) => tag + texts[key]?.[lang]),
        tags: english.map(({ fileName }) => ({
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

function pack(catalogue: Catalogue, lang: string): string {
  const keys = Object.keys(catalogue).sort()
  return `export const L = ${JSON.stringify(Object.fromEntries(keys.map((key) => [key, catalogue[key]?.[lang]])))}`
}
