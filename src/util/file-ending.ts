/** What the end of a file's name tells. */

/** In capitals, ".MTS" is what a camcorder writes. */
const CODE_NAME = /\.[cm]?ts$|(?:^|\/)go\.mod$/

/** The extension of a file name or an address. Only an address has a fragment: "Invoice #12.pdf" is a PDF. */
export function extOf(name = ''): string {
  const path = name.replace(name.includes('/') ? /[?#].*/s : /\?.*/s, '')
  const dot = path.lastIndexOf('.')
  const ext = dot > 0 ? path.slice(dot + 1) : ''
  return ext.replace(/#.*/s, '').trim().toLowerCase()
}

export function namesCode(name = ''): boolean {
  return CODE_NAME.test(name)
}

/**
 * Programs that go by the ending alone take source code for a film: TypeScript comes as "video/mp2t". Where a
 * spreadsheet is installed, Windows gives its type to plain lists.
 */
export function trueMime(name = '', mime = ''): string {
  if (/^(?:video|model)\/|^application\/(?:x-)?typescript/i.test(mime) && namesCode(name)) return 'text/plain'
  return /^application\/(?:vnd\.ms-)?excel/i.test(mime) && extOf(name) === 'csv' ? 'text/csv' : mime
}
