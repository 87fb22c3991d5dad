/**
 * Brings the line icons in from their package: `<svg data-icons></svg>` in a page becomes the sprite of
 * `ICON_NAMES`, and `url("icon:clock")` in a style sheet becomes that icon's picture.
 */

import { readFileSync } from 'node:fs'
import type { Plugin } from 'vite'
import { ICON_NAMES } from '../src/ui/icon-names.ts'

const SPRITE_TAG = /<svg data-icons[^>]*><\/svg>/
const ICON_URL = /url\("icon:([\w-]+)"\)/g
/**
 * Only the pictures in style sheets carry this: an image in a data address gets no styles from the
 * page. The sprite's symbols take their stroke from where they are used.
 */
const PEN = "fill='none' stroke='#000' stroke-width='1.75' stroke-linecap='round' stroke-linejoin='round'"

export function icons(): Plugin {
  return {
    name: 'icons',
    config: () => ({
      css: {
        postcss: {
          plugins: [
            {
              postcssPlugin: 'icons',
              Once(sheet) {
                sheet.walkDecls((declaration) => {
                  // Runs on every declaration; a value without an `icon:` address stays as it is.
                  declaration.value = declaration.value.replace(ICON_URL, (_, name: string) => pictureUrl(name))
                })
              },
            },
          ],
        },
      },
    }),
    transformIndexHtml(html) {
      const symbols = ICON_NAMES.map((name) => `<symbol id="i-${name}" viewBox="0 0 24 24">${shapes(name)}</symbol>`)
      return html.replace(SPRITE_TAG, `<svg hidden>${symbols.join('')}</svg>`)
    },
  }
}

function shapes(name: string): string {
  // A name without a file in the package throws here, and so stops the page or the sheet that asks
  // for it.
  const file = readFileSync(new URL(`../node_modules/lucide-static/icons/${name}.svg`, import.meta.url), 'utf8')
  // Drops everything up to the end of the opening tag, the closing tag, and line breaks with their
  // indentation. No space takes their place, so each shape must stand on one line.
  return file.replace(/^[\s\S]*?<svg[^>]*>|<\/svg>|\n\s*/g, '')
}

function pictureUrl(name: string): string {
  const svg = `<svg xmlns='http://www.w3.org/2000/svg' viewBox='0 0 24 24' ${PEN}>${shapes(name)}</svg>`
  // The address stands in double quotes, so those inside become single ones. `#` would begin a
  // fragment and cut the picture off: `#000` becomes `%23000`.
  return `url("data:image/svg+xml,${svg.replaceAll('"', "'").replace(/[<>#]/g, encodeURIComponent)}")`
}
