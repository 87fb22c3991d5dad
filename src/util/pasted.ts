/** What a paste or a drop is meant to bring: files, or words of which the files are only another form. */

interface Transfer<Picked> {
  text: string
  html: string
  files: readonly Picked[]
}

/** A program's mark for a picture among words. */
const PICTURE_MARK = /\uFFFC/g
/** What an HTML document holds beside its words. */
const UNSEEN_HTML = /<!--.*?-->|<(head|style|script|title)\b.*?<\/\1\s*>|<[^>]*>|&nbsp;|\p{Cc}/gisu
const ADDRESS = /^[a-z][a-z\d+.-]*:\S+$/i

/**
 * The files that are to be attached; none when the words count. Spreadsheets and word processors add a picture of what
 * was copied. A file manager adds the names of the files, and a browser the address or the HTML of a picture.
 */
export function pastedFiles<Picked extends { name: string }>(transfer: Transfer<Picked>): readonly Picked[] {
  const { html, files } = transfer
  const text = transfer.text.replace(PICTURE_MARK, '').trim()
  const hasWords = html.replace(UNSEEN_HTML, '').trim() !== ''
  const isPicture = html ? /<img\b/i.test(html) && !hasWords : ADDRESS.test(text)
  const areNames = !hasWords && text.split(/[\r\n]+/).every((line) => files.some((file) => isNamed(file, line)))
  return !text || isPicture || areNames ? files : []
}

/** By its name, with or without the ending, or by where it lies. */
function isNamed({ name }: { name: string }, line: string): boolean {
  const said = line
    .trim()
    .normalize()
    .replace(/.*[\\/]/, '')
  const names = [name.normalize(), encodeURIComponent(name.normalize())]
  return said !== '' && names.some((one) => `${one}.`.startsWith(`${said}.`))
}
