/** The form in which texts are written: every key with its text in all six display languages. */

export interface Entry {
  zh: string
  en: string
  ko: string
  ru: string
  es: string
  ar: string
}

export type Table = Record<string, Entry>
