/**
 * A PDF drawn page by page, where the engine has no viewer of its own. Every page has its place from the start, but
 * only those near the view hold a canvas: forty of them would end a phone's tab.
 */

import type { PDFPageProxy } from 'pdfjs-dist'
import { h } from '../dom'

type Library = typeof import('pdfjs-dist')

export const PAGES_MAX = 40

const VENDOR = '/vendor/pdf/'
const WIDTH_MIN_PX = 280
const WIDTH_MAX_PX = 1200
const PIXEL_RATIO_MAX = 2
/** Half of what an iPhone still draws; only a page like a till roll gets there. */
const CANVAS_MAX_PIXELS = 8_400_000
/** A screen's height before and behind. */
const NEAR = '100% 0px'

let failedLoads = 0

/**
 * Fills `list` until `signal` ends it. Resolves with the document's number of pages once the first is drawn; a page
 * that fails later goes to `onFailure`.
 */
export async function drawPages(
  list: HTMLElement,
  pdf: Blob,
  signal: AbortSignal,
  onFailure: (error: unknown) => void,
) {
  const [library, data] = await Promise.all([loadLibrary(), pdf.arrayBuffer()])
  signal.throwIfAborted()
  const folders = {
    cMapUrl: `${VENDOR}cmaps/`,
    standardFontDataUrl: `${VENDOR}standard_fonts/`,
    wasmUrl: `${VENDOR}wasm/`,
  }
  const task = library.getDocument({ data, ...folders, disableAutoFetch: true })
  signal.addEventListener('abort', () => void task.destroy().catch(() => {}))
  const doc = await task.promise
  const count = Math.min(doc.numPages, PAGES_MAX)
  const pages = await Promise.all(Array.from({ length: count }, (_, at) => doc.getPage(at + 1)))
  signal.throwIfAborted()

  const sheets = new Map(pages.map((page) => [sheetFor(page, doc.numPages), page]))
  const near = new Set<Element>([...sheets.keys()].slice(0, 1))
  list.replaceChildren(...sheets.keys())
  list.scrollTo(0, 0)
  let drawing = catchUp()
  await drawing
  signal.throwIfAborted()

  const watch = new IntersectionObserver(onScroll, { root: list, rootMargin: NEAR })
  for (const sheet of sheets.keys()) watch.observe(sheet)
  signal.addEventListener('abort', () => {
    watch.disconnect()
    for (const sheet of sheets.keys()) blank(sheet)
  })
  return doc.numPages

  function onScroll(changes: IntersectionObserverEntry[]): void {
    for (const { target, isIntersecting } of changes) {
      if (isIntersecting) near.add(target)
      else if (near.delete(target)) blank(target)
    }
    drawing = drawing.then(catchUp).catch(onFailure)
  }

  /** One page after another. Those that a quick scroll has passed meanwhile are never drawn. */
  async function catchUp(): Promise<void> {
    for (const [sheet, page] of sheets) {
      if (signal.aborted || !near.has(sheet) || sheet.firstChild) continue
      sheet.append(await draw(page, list.clientWidth))
      if (signal.aborted || !near.has(sheet)) blank(sheet)
    }
  }
}

function sheetFor(page: PDFPageProxy, count: number): HTMLElement {
  const { width, height } = page.getViewport({ scale: 1 })
  const style = `aspect-ratio: ${width} / ${height}`
  return h('div', { class: 'cosmosdoc-sheet', role: 'img', 'aria-label': `${page.pageNumber} / ${count}`, style })
}

async function draw(page: PDFPageProxy, listWidth: number): Promise<HTMLCanvasElement> {
  const { width, height } = page.getViewport({ scale: 1 })
  const cssWidth = Math.min(WIDTH_MAX_PX, Math.max(WIDTH_MIN_PX, listWidth))
  const sharp = (cssWidth / Math.max(1, width)) * Math.min(PIXEL_RATIO_MAX, devicePixelRatio || 1)
  const viewport = page.getViewport({ scale: Math.min(sharp, Math.sqrt(CANVAS_MAX_PIXELS / (width * height))) })
  // Text on a canvas would follow the direction of the app's language.
  const canvas = h('canvas', { class: 'cosmosdoc-page', dir: 'ltr' })
  canvas.width = Math.max(1, Math.floor(viewport.width))
  canvas.height = Math.max(1, Math.floor(viewport.height))
  await page.render({ canvas, viewport }).promise
  page.cleanup()
  return canvas
}

/** A canvas that is only removed keeps its pixels until the collector comes. */
function blank(sheet: Element): void {
  const canvas = sheet.querySelector('canvas')
  if (canvas) canvas.width = canvas.height = 0
  sheet.replaceChildren()
}

/** A browser remembers a failed import, so the next try asks under another address. */
async function loadLibrary(): Promise<Library> {
  try {
    const address = new URL(`${VENDOR}pdf.js${failedLoads > 0 ? `?try=${failedLoads}` : ''}`, location.href).href
    const library: Library = await import(/* @vite-ignore */ address)
    library.GlobalWorkerOptions.workerSrc = `${VENDOR}worker.js`
    return library
  } catch (error) {
    failedLoads++
    throw error
  }
}
