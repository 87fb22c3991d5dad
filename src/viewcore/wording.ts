/** How the shared rules come by their words: from the translator of whoever uses them, else from their own Chinese. */

import { asRecord } from '@/util/read'

export type Values = Readonly<Record<string, string | number>>
export type Translator = (key: string, values?: Values) => unknown

/** A translator, or a record whose `t` is one. Anything else means none. */
export type TranslatorOption = unknown

/** Control, zero-width and direction-control characters. They can only disguise a text. */
export const INVISIBLE = /[\p{Cc}\u061c\u200b-\u200f\u2028-\u202e\u2060-\u2064\u2066-\u2069\ufeff]/gu

/** The words of a rule object that is handed its translator once. The translator fills the placeholders itself. */
export function createWording<Key extends string>(builtIn: Readonly<Record<Key, string>>) {
  let translator: unknown
  return {
    useT(given: Translator | null | undefined): void {
      translator = typeof given === 'function' ? given : undefined
    },
    say: (key: Key, values?: Values): string =>
      answerOf(translator ?? asRecord(globalThis).t, key, values) ?? fill(builtIn[key], values),
  }
}

/** For rule objects that get their translator with every call. Never empty, and never the key. */
export function textOr(option: TranslatorOption, key: string, builtIn: string): string {
  return answerOf(typeof option === 'function' ? option : asRecord(option).t, key) ?? builtIn
}

/** In one pass, so that a value which looks like a placeholder stays as it is. */
export function fill(text: string, values: Values = {}): string {
  return text.replace(/\{(\w+)\}/g, (placeholder, name: string) => String(values[name] ?? placeholder))
}

export function cutAt(text: string, max: number): string {
  return text.length > max ? `${text.slice(0, max)}…` : text
}

/** What follows the last slash of either kind; slashes at the end do not count. */
export function baseName(path: string): string {
  return path.split(/[/\\]/).findLast(Boolean) ?? ''
}

/** A tool's name may be shown only when it is one word: a label in its place can be a whole command line. */
export function isIdentifier(name: string): boolean {
  return /^[A-Za-z_][\w.:-]{0,63}$/.test(name)
}

function answerOf(translator: unknown, key: string, values?: Values): string | undefined {
  if (typeof translator !== 'function') return undefined
  try {
    const answer: unknown = values ? translator(key, values) : translator(key)
    return typeof answer === 'string' && answer && answer !== key ? answer : undefined
  } catch {
    return undefined
  }
}
