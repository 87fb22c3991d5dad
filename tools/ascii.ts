/**
 * Writes the page and the scripts in plain ASCII. A browser reads such a file several times faster, and keeps it in half
 * the memory. A script in another alphabet would only grow, and stays as it is.
 */

import type { Plugin } from 'vite'

const BEYOND_ASCII = /[\u0080-\uffff]/g
const SCRIPT_OR_STYLE = /(<(script|style)\b[^>]*>)(.*?)(?=<\/\2>)/gs
/** A script with more than one such character in so many is mostly text. */
const RARE = 30

export function ascii(): Plugin {
  return {
    name: 'ascii',
    apply: 'build',
    transformIndexHtml: { order: 'post', handler: asciiPage },
    generateBundle(_, bundle) {
      for (const file of Object.values(bundle)) {
        if (file.type === 'chunk' && isNearlyAscii(file.code)) file.code = asciiScript(file.code)
      }
    },
  }
}

function asciiPage(html: string): string {
  const escaped = html.replace(SCRIPT_OR_STYLE, (_, tag: string, kind: string, text: string) => {
    return tag + (kind === 'style' ? replaceWide(text, (code) => `\\${code.toString(16)} `) : asciiScript(text))
  })
  return replaceWide(escaped, (code) => `&#${code};`)
}

/** Strings, templates and patterns all read this form. */
function asciiScript(code: string): string {
  return code.replace(BEYOND_ASCII, (char) => `\\u${char.charCodeAt(0).toString(16).padStart(4, '0')}`)
}

function isNearlyAscii(code: string): boolean {
  return (code.match(BEYOND_ASCII)?.length ?? 0) * RARE < code.length
}

function replaceWide(text: string, written: (code: number) => string): string {
  return text.replace(/[^\0-\x7f]/gu, (char) => written(char.codePointAt(0) ?? 0))
}
