/** The language of a standalone page. These pages load nothing of the app, so each carries its own texts. */

export const SUPPORTED = ['ar', 'en', 'es', 'ko', 'ru', 'zh'] as const
export type PageLang = (typeof SUPPORTED)[number]

const RTL_LANGS: PageLang[] = ['ar']

/** Sets the document's language and direction. A wish decides, also when we do not have what it asks for. */
export function adoptLang(wish?: string | null): PageLang {
  const tag = (wish || navigator.language).toLowerCase()
  const lang = SUPPORTED.find((code) => tag.startsWith(code)) ?? 'en'
  document.documentElement.lang = lang
  document.documentElement.dir = RTL_LANGS.includes(lang) ? 'rtl' : 'ltr'
  return lang
}

export function askedLang(): string | null {
  return new URLSearchParams(location.search).get('lang')
}
