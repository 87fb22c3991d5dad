/** One page of a PDF: its picture, its words, which can be selected, and its links, which open as a message's do. */

import type { PDFPageProxy } from 'pdfjs-dist'
import { mayFail } from '@/util/attempt'
import { h } from '../dom'
import { safeHttpUrl } from '../mdrender'

export type Library = typeof import('pdfjs-dist')

export interface Sheet {
  page: PDFPageProxy
  el: HTMLElement
  /** CSS pixels for each of the page's own units. */
  scale: number
  canvas?: HTMLCanvasElement
  /** The scale at which the canvas was drawn. */
  drawnAt?: number
}

/** The page that a place in the document lies on: the place's name, or what that stands for. */
type FindSheet = (place: string | unknown[]) => Promise<HTMLElement | undefined>

const PIXEL_RATIO_MAX = 2
/** Half of what an iPhone still draws. */
const CANVAS_MAX_PIXELS = 8_400_000
const LINKS_MAX = 1000

export function sheetFor(page: PDFPageProxy, count: number): Sheet {
  const { width, height } = page.getViewport({ scale: 1 })
  const style = `aspect-ratio: ${width} / ${height}`
  const label = `${page.pageNumber} / ${count}`
  return { page, scale: 1, el: h('div', { class: 'cosmosdoc-sheet', role: 'group', 'aria-label': label, style }) }
}

/** Draws what is missing, and what was drawn for another size. The old picture stays until the new one is there. */
export async function fillSheet(library: Library, sheet: Sheet, sheetAt: FindSheet): Promise<void> {
  const { page, el, scale, canvas: old } = sheet
  const sharp = scale * Math.min(PIXEL_RATIO_MAX, devicePixelRatio || 1)
  if (old && sheet.drawnAt === sharp) return
  const canvas = await draw(page, sharp)
  sheet.canvas = canvas
  sheet.drawnAt = sharp
  if (old) return old.replaceWith(canvas)
  el.replaceChildren(canvas)
  await mayFail('pdf-words', async () => el.append(await wordsOf(library, page)))
  await mayFail('pdf-links', async () => el.append(...(await linksOf(page, sheetAt))))
  page.cleanup()
}

async function draw(page: PDFPageProxy, sharp: number): Promise<HTMLCanvasElement> {
  const { width, height } = page.getViewport({ scale: 1 })
  const viewport = page.getViewport({ scale: Math.min(sharp, Math.sqrt(CANVAS_MAX_PIXELS / (width * height))) })
  const canvas = h('canvas', { class: 'cosmosdoc-page' })
  canvas.width = Math.max(1, Math.floor(viewport.width))
  canvas.height = Math.max(1, Math.floor(viewport.height))
  await page.render({ canvas, viewport }).promise
  return canvas
}

async function wordsOf({ TextLayer }: Library, page: PDFPageProxy): Promise<HTMLElement> {
  const container = h('div', { class: 'cosmosdoc-words' })
  const viewport = page.getViewport({ scale: 1 })
  await new TextLayer({ textContentSource: page.streamTextContent(), container, viewport }).render()
  container.append(h('div', { class: 'cosmosdoc-between' }))
  return container
}

async function linksOf(page: PDFPageProxy, sheetAt: FindSheet): Promise<HTMLElement[]> {
  const viewport = page.getViewport({ scale: 1 })
  const found = (await page.getAnnotations()).filter(({ subtype }) => subtype === 'Link').slice(0, LINKS_MAX)
  const links = found.map(async ({ rect, url = '', dest }) => {
    const link = safeHttpUrl(url) ? linkTo(url) : dest && linkWithin(await sheetAt(dest))
    if (!link) return []
    const [x1, y1] = viewport.convertToViewportPoint(rect[0], rect[1])
    const [x2, y2] = viewport.convertToViewportPoint(rect[2], rect[3])
    const share = (length: number, whole: number) => `${(100 * Math.abs(length)) / whole}%`
    link.style.left = share(Math.min(x1, x2), viewport.width)
    link.style.top = share(Math.min(y1, y2), viewport.height)
    link.style.width = share(x2 - x1, viewport.width)
    link.style.height = share(y2 - y1, viewport.height)
    return [link]
  })
  return (await Promise.all(links)).flat()
}

function linkTo(href: string): HTMLElement {
  const link = { class: 'md-link cosmosdoc-link', href, target: '_blank', rel: 'noopener noreferrer' }
  return h('a', { ...link, title: href, 'aria-label': href })
}

function linkWithin(target: HTMLElement | undefined): HTMLElement | undefined {
  const key = { class: 'cosmosdoc-link', 'aria-label': target?.ariaLabel }
  return target && h('button', { ...key, onclick: () => target.scrollIntoView() })
}
