/**
 * A PDF, drawn by the app itself in every engine: their own viewers follow a link with the whole tab, let a document
 * open dialogs without end, and on an iPhone show one page. Every page has its place from the start, but only those near
 * the view are drawn: hundreds of them would end a phone's tab.
 */

import { asRecord } from '@/util/read'
import { blankSheet, dropPicture, fillSheet, type Library, type Place, sheetFor, wordSheet } from './pdf-sheet'
import { watchZoom } from './pdf-zoom'

/** More than a book has. Each costs a little, even undrawn. */
const PAGES_MAX = 2000

const VENDOR = '/vendor/pdf/'
/** A screen's height before and behind. */
const NEAR = '100% 0px'

let failedLoads = 0

/**
 * Fills `list` until `signal` ends it. Resolves once a page is drawn, and says whether the end is cut off, or
 * pages are missing because the file is damaged. A page that fails later goes to `onFailure`.
 */
export async function drawPages(
  list: HTMLElement,
  pdf: Blob,
  signal: AbortSignal,
  onFailure: (error: unknown) => void,
): Promise<'whole' | 'cut' | 'damaged'> {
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
  const found = await Promise.allSettled(Array.from({ length: count }, (_, at) => doc.getPage(at + 1)))
  signal.throwIfAborted()

  const sheets = found.flatMap((page) => (page.status === 'fulfilled' ? sheetFor(page.value, doc.numPages) : []))
  const near = new Set<Element>()
  list.replaceChildren(...sheets.map(({ el }) => el))
  list.scrollTo(0, 0)
  let isAsked = false
  watchZoom(list, sheets, signal, redraw)
  document.addEventListener('selectionchange', redraw, { signal })
  let drawing = begin()
  await drawing
  signal.throwIfAborted()

  const watch = new IntersectionObserver(onScroll, { root: list, rootMargin: NEAR })
  for (const { el } of sheets) watch.observe(el)
  signal.addEventListener('abort', () => {
    watch.disconnect()
    sheets.forEach(blankSheet)
  })
  if (sheets.length < count || !sheets[0]?.canvas) return 'damaged'
  return doc.numPages > count ? 'cut' : 'whole'

  /** A page that cannot be drawn hides none that can. */
  async function begin(): Promise<void> {
    let why: unknown
    for (const sheet of sheets) {
      near.add(sheet.el)
      try {
        return await fillSheet(library, sheet, placeOf)
      } catch (error) {
        signal.throwIfAborted()
        why = error
      }
    }
    list.replaceChildren()
    throw why ?? new Error('No page can be read')
  }

  function onScroll(changes: IntersectionObserverEntry[]): void {
    for (const { target, isIntersecting } of changes) {
      if (isIntersecting) near.add(target)
      else near.delete(target)
    }
    redraw()
  }

  function redraw(): void {
    if (isAsked) return
    isAsked = true
    drawing = drawing.then(catchUp).catch(onFailure)
  }

  /** One page after another, also past one that fails. Those that a quick scroll has passed meanwhile are never drawn. */
  async function catchUp(): Promise<void> {
    isAsked = false
    for (const sheet of sheets) {
      if (signal.aborted) return
      if (near.has(sheet.el)) await fillSheet(library, sheet, placeOf).catch(onFailure)
      else dropPicture(sheet)
    }
    // What is selected can be copied, also where it is out of sight.
    const selection = getSelection()
    for (const sheet of sheets) {
      if (signal.aborted || isAsked) return
      if (near.has(sheet.el)) continue
      if (selection?.containsNode(sheet.el, true)) await wordSheet(library, sheet, placeOf)
      else blankSheet(sheet)
    }
  }

  /** Many a document has links to places that it lacks. */
  async function placeOf(dest: string | unknown[]): Promise<Place | undefined> {
    const [ref, kind, ...numbers] = (typeof dest === 'string' ? await doc.getDestination(dest) : dest) ?? []
    const at = typeof ref === 'number' ? ref : await doc.getPageIndex(ref).catch(() => -1)
    const sheet = sheets.find(({ page }) => page.pageNumber === at + 1)
    const height = numbers[Number(asRecord(kind).name === 'XYZ')]
    return sheet && { sheet, height: typeof height === 'number' ? height : undefined }
  }
}

/** Browsers without HTML's pull request 10327 remember a failed import, so the next try asks under another address. */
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
