/** Markup that several pages share is written once: `<!-- include auth/head.html -->` becomes that file. */

import { readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Plugin } from 'vite'

const INCLUDE = /<!-- include (\S+) -->/g

export function pageParts(): Plugin {
  return {
    name: 'page-parts',
    transformIndexHtml: {
      // Before Vite looks for a page's styles and scripts.
      order: 'pre',
      handler: (html, { filename }) =>
        html.replace(INCLUDE, (_, part: string) => readFileSync(join(dirname(filename), part), 'utf8')),
    },
  }
}
