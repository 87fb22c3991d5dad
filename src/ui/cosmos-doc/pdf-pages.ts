/**
 * A PDF, drawn by the app itself in every engine: their own viewers follow a link with the whole tab, let a document
 * open dialogs without end, and on an iPhone show one page. Every page has its place from the start, but only those near
 * the view are drawn: hundreds of them would end a phone's tab.
 */

import { fillSheet, type Library, type Sheet, sheetFor } from './pdf-sheet'
import { watchZoom } from './pdf-zoom'

/** More than a book has. Each costs a little, even undrawn. */
const PAGES_MAX = 2000

const VENDOR = '/vendor/pdf/'
/** A screen's height before and behind. */
const NEAR = '100% 0px'

let failedLoads = 0

/**
 * Fills `list` until `signal` ends it. Resolves once the first page is drawn, and says whether there are more pages than
 * it shows. A page that fails later goes to `onFailure`.
 */
export async function drawPages(
  list: HTMLElement,
  pdf: Blob,
  signal: AbortSignal,
  onFailure: (error: unknown) => void,
): Promise<boolean> {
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

  const sheets = pages.map((page) => sheetFor(page, doc.numPages))
  const near = new Set<Element>(sheets.slice(0, 1).map(({ el }) => el))
  list.replaceChildren(...sheets.map(({ el }) => el))
  list.scrollTo(0, 0)
  watchZoom(list, sheets, signal, redraw)
  let drawing = catchUp()
  await drawing
  signal.throwIfAborted()

  const watch = new IntersectionObserver(onScroll, { root: list, rootMargin: NEAR })
  for (const { el } of sheets) watch.observe(el)
  signal.addEventListener('abort', () => {
    watch.disconnect()
    sheets.forEach(blank)
  })
  return doc.numPages > count

  function onScroll(changes: IntersectionObserverEntry[]): void {
    for (const { target, isIntersecting } of changes) {
      if (isIntersecting) near.add(target)
      else near.delete(target)
    }
    redraw()
  }

  function redraw(): void {
    drawing = drawing.then(catchUp).catch(onFailure)
  }

  /** One page after another. Those that a quick scroll has passed meanwhile are never drawn. */
  async function catchUp(): Promise<void> {
    const selection = getSelection()
    for (const sheet of sheets) {
      if (signal.aborted) return
      if (near.has(sheet.el)) await fillSheet(library, sheet, sheetAt)
      // Without its words, a selection that goes on further down would lose its beginning.
      else if (!selection?.containsNode(sheet.el, true)) blank(sheet)
    }
  }

  async function sheetAt(place: string | unknown[]): Promise<HTMLElement | undefined> {
    const [page] = (typeof place === 'string' ? await doc.getDestination(place) : place) ?? []
    const at = typeof page === 'number' ? page : await doc.getPageIndex(page)
    return sheets[at]?.el
  }
}

/** A canvas that is only removed keeps its pixels until the collector comes. */
function blank(sheet: Sheet): void {
  if (sheet.canvas) sheet.canvas.width = sheet.canvas.height = 0
  sheet.canvas = undefined
  sheet.el.replaceChildren()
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
