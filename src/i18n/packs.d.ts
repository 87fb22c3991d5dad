/** What the build makes from the source tables (`tools/language-packs.ts`). */

declare module '@/i18n/lang/langs' {
  export type Lang = 'ar' | 'en' | 'es' | 'ko' | 'ru' | 'zh'
  export type Pack = Readonly<Record<string, string>>

  /** Sorted by code. */
  export const LANGS: readonly Lang[]
  export const RTL_LANGS: readonly Lang[]
  /** Each language's name in its own script, in the order of the source tables. */
  export const LANG_NAMES: Readonly<Record<Lang, string>>
  export const PACKS: Readonly<Record<Lang, () => Promise<{ L: Pack }>>>
  /** What the first screen does not name. Only the built app has these; elsewhere the first pack holds all. */
  export const LATER_PACKS: Readonly<Partial<Record<Lang, () => Promise<{ default: Pack }>>>>
}
