/**
 * Writes the app's style sheet into its page, behind the tag of its script. The line would stand idle for a round trip
 * while the script is asked for; the styles travel in that time, and the script then has the line to itself.
 */

import type { Plugin } from 'vite'

const SHEET_LINK = /<link rel="stylesheet"[^>]* href="\/([^"]+)">/

export function inlineStyles(page: string): Plugin {
  return {
    name: 'inline-styles',
    apply: 'build',
    transformIndexHtml(html, { path, bundle = {} }) {
      if (path !== page) return
      return html.replace(SHEET_LINK, (_, file: string) => {
        const sheet = bundle[file]
        if (sheet?.type !== 'asset') throw new Error(`The build has no ${file}`)
        delete bundle[file]
        return `<style>${sheet.source}</style>`
      })
    },
  }
}
