/** One page of a PDF: its picture, its words, which can be selected, and its links, which open as a message's do. */

import type { PDFPageProxy } from 'pdfjs-dist'
import { mayFail } from '@/util/attempt'
import { h } from '../dom'
import { safeHttpUrl } from '../mdrender'
import { inReadingOrder } from './reading-order'

export type Library = typeof import('pdfjs-dist')

export interface Sheet {
  page: PDFPageProxy
  el: HTMLElement
  /** CSS pixels for each of the page's own units. */
  scale: number
  canvas?: HTMLCanvasElement
  /** The scale at which the canvas was drawn. */
  drawnAt?: number
  hasWords?: boolean
}

export interface Place {
  sheet: Sheet
  /** In the page's own units, from its bottom. */
  height?: number
}

/** Takes a place's name, or what that stands for. */
type FindPlace = (dest: string | unknown[]) => Promise<Place | undefined>

const PIXEL_RATIO_MAX = 2
/** Half of what an iPhone still draws. */
const CANVAS_MAX_PIXELS = 8_400_000
const LINKS_MAX = 1000

export function sheetFor(page: PDFPageProxy, count: number): Sheet {
  const label = `${page.pageNumber} / ${count}`
  return { page, scale: 1, el: h('div', { class: 'cosmosdoc-sheet', role: 'group', 'aria-label': label }) }
}

/** Draws what is missing, and what was drawn for another size. The old picture stays until the new one is there. */
export async function fillSheet(library: Library, sheet: Sheet, placeOf: FindPlace): Promise<void> {
  const { page, el, scale } = sheet
  const sharp = scale * Math.min(PIXEL_RATIO_MAX, devicePixelRatio || 1)
  if (!sheet.canvas || sheet.drawnAt !== sharp) {
    const canvas = await draw(page, sharp)
    dropPicture(sheet)
    el.prepend(canvas)
    sheet.canvas = canvas
    sheet.drawnAt = sharp
  }
  await wordSheet(library, sheet, placeOf)
  page.cleanup()
}

/** Adds the words and the links, which need no picture. */
export async function wordSheet(library: Library, sheet: Sheet, placeOf: FindPlace): Promise<void> {
  const { page, el } = sheet
  if (sheet.hasWords) return
  sheet.hasWords = true
  await mayFail('pdf-words', async () => el.append(await wordsOf(library, page)))
  await mayFail('pdf-links', async () => el.append(...(await linksOf(page, placeOf))))
}

/** A canvas that is only removed keeps its pixels until the collector comes. */
export function dropPicture(sheet: Sheet): void {
  if (!sheet.canvas) return
  sheet.canvas.width = sheet.canvas.height = 0
  sheet.canvas.remove()
  sheet.canvas = undefined
}

export function blankSheet(sheet: Sheet): void {
  dropPicture(sheet)
  sheet.hasWords = false
  sheet.el.replaceChildren()
}

async function draw(page: PDFPageProxy, sharp: number): Promise<HTMLCanvasElement> {
  const { width, height } = page.getViewport({ scale: 1 })
  const viewport = page.getViewport({ scale: Math.min(sharp, Math.sqrt(CANVAS_MAX_PIXELS / (width * height))) })
  const canvas = h('canvas', { class: 'cosmosdoc-page' })
  canvas.width = Math.max(1, Math.round(viewport.width))
  canvas.height = Math.max(1, Math.round(viewport.height))
  await page.render({ canvas, viewport }).promise
  return canvas
}

async function wordsOf({ TextLayer }: Library, page: PDFPageProxy): Promise<HTMLElement> {
  const container = h('div', { class: 'cosmosdoc-words' })
  const viewport = page.getViewport({ scale: 1 })
  const content = await page.getTextContent()
  const items = inReadingOrder(content.items.filter((item) => 'str' in item))
  await new TextLayer({ textContentSource: { ...content, items }, container, viewport }).render()
  container.append(h('div', { class: 'cosmosdoc-between' }))
  return container
}

async function linksOf(page: PDFPageProxy, placeOf: FindPlace): Promise<HTMLElement[]> {
  const viewport = page.getViewport({ scale: 1 })
  const found = (await page.getAnnotations()).filter(({ subtype }) => subtype === 'Link').slice(0, LINKS_MAX)
  const links = found.map(async ({ rect, url = '', dest }) => {
    const link = safeHttpUrl(url) ? linkTo(url) : dest && linkWithin(await placeOf(dest))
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
  return h('a', { ...link, title: href, 'aria-label': href, 'aria-describedby': 'untold' })
}

function linkWithin(place: Place | undefined): HTMLElement | undefined {
  if (!place) return undefined
  const { sheet, height } = place
  const { el, page } = sheet
  function go(): void {
    const [, top = 0] =
      height === undefined ? [] : page.getViewport({ scale: sheet.scale }).convertToViewportPoint(0, height)
    el.scrollIntoView()
    el.parentElement?.scrollBy(0, top)
  }
  return h('button', { class: 'cosmosdoc-link', 'aria-label': el.ariaLabel, onclick: go })
}
