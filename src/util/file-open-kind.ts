/** Which viewer can show a file. The MIME type decides whenever it says anything; only then the name. */

import { extOf, trueMime } from './file-ending'

export type FileOpenKind = 'image' | 'video' | 'pdf' | 'text' | 'opaque'

const words = (list: string) => new Set(list.split(/\s+/))

/** What senders write when they do not know. */
const MIME_UNKNOWN = new Set(['', 'application/octet-stream', 'binary/octet-stream', 'application/unknown'])
const TEXT_MIME =
  /^text\/|\+(json|xml)$|^application\/(json|xml|(x-)?javascript|ecmascript|x-sh(ellscript)?|(x-)?yaml|toml|sql|x-httpd-php|x-python(-code)?)$/
const HTML_MIME = words('text/html application/xhtml+xml')

const TEXT_EXT = words(`txt text log md markdown rst csv tsv json jsonl ndjson xml yml yaml toml ini cfg conf env
  properties diff patch js mjs cjs ts mts cts tsx jsx py rb go rs java kt swift c h cc cpp hpp cs php sh bash zsh ps1 bat sql
  css scss less html htm svg vue svelte lua pl r m gradle`)
const IMAGE_EXT = words('png jpg jpeg gif webp bmp heic heif avif tiff tif')
const VIDEO_EXT = words('mp4 mov webm m4v mkv avi ogv 3gp')
const HTML_EXT = words('html htm xhtml')

/** "Text/Plain; charset=utf-8" → "text/plain". */
export function normMime(mime = ''): string {
  return mime.replace(/;.*/s, '').trim().toLowerCase()
}

export function fileOpenKind(name?: string, mime?: string): FileOpenKind {
  const type = normMime(trueMime(name, mime))
  return MIME_UNKNOWN.has(type) ? kindOfExtension(extOf(name)) : kindOfMime(type)
}

export function runnableHtml(name?: string, mime?: string): boolean {
  const type = normMime(mime)
  return MIME_UNKNOWN.has(type) ? HTML_EXT.has(extOf(name)) : HTML_MIME.has(type)
}

function kindOfMime(type: string): FileOpenKind {
  if (type.startsWith('video/')) return 'video'
  if (type === 'application/pdf') return 'pdf'
  // A foreign SVG is shown as its source: drawing it would run someone else's markup in our page.
  if (type.startsWith('image/') && type !== 'image/svg+xml') return 'image'
  return TEXT_MIME.test(type) ? 'text' : 'opaque'
}

function kindOfExtension(ext: string): FileOpenKind {
  if (ext === 'pdf') return 'pdf'
  if (TEXT_EXT.has(ext)) return 'text'
  if (IMAGE_EXT.has(ext)) return 'image'
  return VIDEO_EXT.has(ext) ? 'video' : 'opaque'
}
