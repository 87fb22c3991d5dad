/** A line icon from the page's sprite. */

import type { IconName } from './icon-names'

const SVG = 'http://www.w3.org/2000/svg'

/** `flip` mirrors an icon that points or reads in a direction when the page runs right to left. */
export function icon(name: IconName, flip?: 'flip'): SVGSVGElement {
  return symbol(`i-${name}`, flip ? 'ic flip' : 'ic')
}

/** Any drawing of the page by its id, as decoration. */
export function symbol(id: string, className = ''): SVGSVGElement {
  const svg = document.createElementNS(SVG, 'svg')
  svg.setAttribute('class', className)
  svg.setAttribute('aria-hidden', 'true')
  svg.appendChild(document.createElementNS(SVG, 'use')).setAttribute('href', `#${id}`)
  return svg
}
