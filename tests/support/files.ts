/** Files for journeys, and the few things that a journey does with them. */

import type { Page } from 'playwright-core'
import { pdfOf, pdfText } from '../../cloud/demo/documents'
import { pngOf } from '../../cloud/demo/pictures'
import type { FileDraft } from '../../cloud/files'
import type { Cloud, Device } from './journey'

declare global {
  var heldAddresses: Set<string>
}

export function file(name: string, mime: string, content: string | Buffer = name): FileDraft {
  return { name, mime, bytes: Buffer.from(content) }
}

export function picture(name: string, width = 600, height = 400): FileDraft {
  return file(
    name,
    'image/png',
    pngOf(width, height, () => [40, 120, 200]),
  )
}

export function longPdf(pages: number): FileDraft {
  const texts = Array.from({ length: pages }, (_, at) => pdfText(56, 200, 96, `Page ${at + 1}`))
  return file('long.pdf', 'application/pdf', pdfOf(texts))
}

/** As the file chooser would hand them over. */
export function pick({ page }: Pick<Device, 'page'>, ...files: FileDraft[]): Promise<void> {
  return page.setInputFiles(
    '#file',
    files.map(({ name, mime, bytes }) => ({ name, mimeType: mime, buffer: bytes })),
  )
}

export function chip({ page }: Pick<Device, 'page'>, name: string) {
  return page.locator('#log a.filechip', { hasText: name })
}

/** From now on: how many temporary addresses the page has made and not given back. */
export async function watchAddresses(page: Page): Promise<() => Promise<number>> {
  await page.evaluate(() => {
    const { createObjectURL, revokeObjectURL } = URL
    globalThis.heldAddresses = new Set()
    URL.createObjectURL = (bytes) => {
      const address = createObjectURL(bytes)
      heldAddresses.add(address)
      return address
    }
    URL.revokeObjectURL = (address) => {
      heldAddresses.delete(address)
      revokeObjectURL(address)
    }
  })
  return () => page.evaluate(() => heldAddresses.size)
}

/** The service refuses the token, and the app forgets its person on the spot. */
export async function endSession(cloud: Cloud, { page }: Device): Promise<void> {
  cloud.faults.token({ revoke: true })
  cloud.faults.close(1008, 'auth')
  await page.locator('#authgate').waitFor()
}
