/** Large files on a slow phone: photos on their way out, a long PDF, and what the viewers cost the first screen. */

import assert from 'node:assert/strict'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { sleep } from '@/util/wait'
import { ASSISTANT } from '../../cloud/store'
import { chip, longPdf } from '../../tests/support/files'
import { figure } from '../figure'
import type { Stage } from '../stage'

/**
 * weighCanvases sets this on the page's own global object and raises it there, and the pdf figure
 * reads it back once the last sheet is drawn. In Node it is only a type.
 */
declare global {
  var canvasPeakBytes: number
}

const PHOTOS = 6
const PHOTO_BYTES = 8_000_000
const PAGES = 40
const SETTLE_MS = 1000
/** One name from each of the tray, the slash menu, the picture viewer, the document viewer and the page runner. */
const VIEWER_MARKS = ['attachcell', 'slashrow', 'vslot', 'cosmosdoc-sheet', 'allow-scripts']

export const photos = figure({
  rows: { longest: { label: 'six photos of 8 MB staged and sent: longest task', unit: 'ms', atMost: 50 } },
  rounds: 3,
  async sample(stage) {
    const { side, page, cloud, device } = stage
    const folder = await mkdtemp(join(tmpdir(), 'uvra-photos-'))
    const paths = Array.from({ length: PHOTOS }, (_, n) => join(folder, `photo-${n}.jpg`))
    const photo = await takePhoto(stage)
    await Promise.all(paths.map((path) => writeFile(path, photo)))
    cloud.script(() => {})
    await stage.showChat()
    // The floor page gets its #file input here, so that the next wait and every step after it are
    // the same for both sides.
    if (side === 'floor') await page.evaluate(addBarePicker)
    const picker = await page.waitForSelector('#file', { state: 'attached' })
    await device.composer.focus()

    const tasks = await stage.tasksDuring(async () => {
      await picker.setInputFiles(paths)
      await sleep(SETTLE_MS)
      await page.keyboard.press('Enter')
      // The count is read in Node and leaves the page alone. After 60 waits the loop gives up
      // without an error, and the checks below decide whether the photos arrived.
      for (let waited = 0; cloud.me.files.size < PHOTOS && waited < 60; waited++) await sleep(SETTLE_MS)
      await sleep(SETTLE_MS)
      // By default Playwright looks again on every animation frame, which would add work to the
      // very tasks that are being measured. Once a second is enough.
      await page.waitForFunction(() => !document.querySelector('#log img:not([src])'), null, { polling: SETTLE_MS })
      await sleep(SETTLE_MS)
    })
    await rm(folder, { recursive: true })
    // A picture that failed to decode has a natural width of 0, so the filter below drops it and
    // the count falls short.
    const widths = await page.$$eval('#log img', (all) => all.map((img) => Reflect.get(img, 'naturalWidth')))
    assert.equal(widths.filter(Boolean).length, PHOTOS)
    assert.equal([...cloud.me.files.values()].filter(({ bytes }) => bytes.equals(photo)).length, PHOTOS)
    if (side === 'app') await cloud.until('user_file')
    return { longest: Math.max(...tasks) }
  },
})

export const pdf = figure({
  rows: { peak: { label: 'a PDF of 40 pages read to its end: canvases at most', unit: 'MB', atMost: 60 } },
  rounds: 1,
  async sample({ side, page, cloud, showChat }) {
    if (side === 'floor') return { peak: 0 }
    cloud.show(ASSISTANT, longPdf(PAGES))
    await showChat()
    // This has to come before the viewer opens: a canvas enters the sum only when its context is
    // asked for through the replaced method.
    await page.evaluate(weighCanvases)
    await chip({ page }, 'long.pdf').click()
    for (let at = 0; at < PAGES; at++) {
      const sheet = page.locator('.cosmosdoc-sheet').nth(at)
      await sheet.scrollIntoViewIfNeeded()
      await sheet.locator('canvas').waitFor()
    }
    return { peak: (await page.evaluate(() => canvasPeakBytes)) / 1e6 }
  },
})

export const viewers = figure({
  rows: { early: { label: 'viewers, tray and menus in the first screen’s script', unit: '', atMost: 0 } },
  rounds: 1,
  async sample({ side, page, cloud, showList }) {
    if (side === 'floor') return { early: 0 }
    await showList()
    // A full address ignores the base, so this takes both the paths found in the HTML and the
    // complete names from the resource timings.
    const textOf = async (address: string) => (await fetch(new URL(address, cloud.url))).text()
    const html = await textOf('/')
    const named = [...new Set(html.match(/\/assets\/[\w-]+\.js/g))]
    const asked = await page.evaluate(() => performance.getEntriesByType('resource').map(({ name }) => name))
    const marksIn = async (addresses: string[], more = '') => {
      const script = more + (await Promise.all(addresses.filter((one) => one.endsWith('.js')).map(textOf))).join()
      return VIEWER_MARKS.filter((mark) => script.includes(mark))
    }
    // Without this check a renamed class would make the figure a perfect 0. All five marks must
    // occur in the scripts the page has asked for by now, and the filter keeps them in the order
    // of the list.
    assert.deepEqual(await marksIn(asked), VIEWER_MARKS, 'The marks no longer name the viewers')
    return { early: (await marksIn(named, html)).length }
  },
})

/** Twelve million pixels of noise, as a JPEG that is filled up to the size wanted. Made in a tab that is not slowed. */
async function takePhoto({ device }: Stage): Promise<Buffer> {
  const darkroom = await device.context.newPage()
  const address = await darkroom.evaluate(() => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 4000, height: 3000 })
    const noise = new ImageData(canvas.width, canvas.height)
    // Each fourth byte is alpha: bytes 0, 1 and 2 are noise, byte 3 is 255, and so on through
    // 48,000,000 bytes.
    for (let at = 0; at < noise.data.length; at++) noise.data[at] = at % 4 === 3 ? 255 : Math.random() * 255
    canvas.getContext('2d')?.putImageData(noise, 0, 0)
    return canvas.toDataURL('image/jpeg', 0.75)
  })
  await darkroom.close()
  const jpeg = Buffer.from(address.slice(address.indexOf(',') + 1), 'base64')
  // Buffer.concat cuts what is longer than the given length, so a larger JPEG would lose its end.
  // A shorter one is filled with zeros: 7,200,000 bytes get 800,000 more, behind the end of the
  // picture.
  assert(jpeg.length <= PHOTO_BYTES)
  return Buffer.concat([jpeg], PHOTO_BYTES)
}

/** Runs in the floor: it shows what is picked, and uploads it. */
function addBarePicker(): void {
  const picker = Object.assign(document.createElement('input'), { id: 'file', type: 'file', multiple: true })
  const headers = { authorization: `Bearer ${JSON.parse(localStorage.ew_backend).token}` }
  picker.onchange = async () => {
    // One upload is awaited before the next picture is shown, so the files go out one after
    // another.
    for (const body of picker.files ?? []) {
      document.getElementById('log')?.append(Object.assign(new Image(120), { src: URL.createObjectURL(body) }))
      await fetch('/upload', { method: 'POST', headers, body })
    }
  }
  document.body.append(picker)
}

/** Runs in the page, now with a phone's three pixels to the point. Canvases count also outside the document. */
function weighCanvases(): void {
  Object.defineProperty(window, 'devicePixelRatio', { value: 3 })
  const canvases = new Set<HTMLCanvasElement>()
  const { getContext } = HTMLCanvasElement.prototype
  globalThis.canvasPeakBytes = 0
  HTMLCanvasElement.prototype.getContext = function (this: HTMLCanvasElement, ...args: unknown[]) {
    // Four bytes a pixel: 1000 × 1500 makes 6 MB. The set holds on to canvases that have left the
    // document, so they count until their width or height is set to 0. Sizes are read anew at each
    // call.
    const bytes = [...canvases.add(this)].reduce((sum, { width, height }) => sum + width * height * 4, 0)
    canvasPeakBytes = Math.max(canvasPeakBytes, bytes)
    return Reflect.apply(getContext, this, args)
  }
}
