/** Which sign a file chip shows. No sign holds a blank: the chip's name begins after the first one. */

import { asText } from './read'
import { table } from './table'

const PDF = '📕'
const DOCUMENT = '📘'
const SHEET = '📗'
const SLIDES = '📙'
const ARCHIVE = '🗜️'
const SOUND = '🎵'
const VIDEO = '🎬'
const PICTURE = '🖼️'
const CODE = '💻'
const ANY_FILE = '📎'

const EXTENSIONS = {
  [PDF]: 'pdf',
  [DOCUMENT]: 'doc docx odt rtf pages',
  [SHEET]: 'xls xlsx csv tsv ods numbers',
  [SLIDES]: 'ppt pptx odp key',
  [ARCHIVE]: 'zip rar 7z tar gz bz2 xz',
  [SOUND]: 'mp3 wav m4a flac ogg aac opus',
  [VIDEO]: 'mp4 mov webm mkv avi m4v',
  [PICTURE]: 'png jpg jpeg gif webp svg heic bmp tiff',
  '📄': 'txt log',
  '📝': 'md markdown',
  [CODE]: 'js mjs ts tsx jsx py json html htm css java c h cpp cc go rs rb php sh yml yaml xml sql',
}

const BY_EXT = table(
  Object.fromEntries(Object.entries(EXTENSIONS).flatMap(([sign, list]) => list.split(' ').map((ext) => [ext, sign]))),
)

type MimeRules = readonly (readonly [RegExp, string])[]

/** These types speak louder than the name. */
const BY_MIME_CLASS: MimeRules = [
  [/^image\//, PICTURE],
  [/^video\//, VIDEO],
  [/^audio\//, SOUND],
  [/^application\/pdf$/, PDF],
]

const BY_MIME_WORD: MimeRules = [
  [/zip|compress|x-tar|x-7z|x-rar/, ARCHIVE],
  [/msword|wordprocessing|opendocument\.text|\/rtf/, DOCUMENT],
  [/spreadsheet|ms-excel|\/csv/, SHEET],
  [/presentation|ms-powerpoint/, SLIDES],
  [/^text\/|json|javascript|xml|x-sh|x-python|x-httpd/, CODE],
]

export function fileTypeIcon(givenName?: string, givenMime?: string): string {
  const [name, mime] = [asText(givenName), asText(givenMime)]
  const byMime = (rules: MimeRules) => rules.find(([pattern]) => pattern.test(mime.toLowerCase()))?.[1]
  const dot = name.lastIndexOf('.')
  const ext = dot > 0 ? name.slice(dot + 1) : ''
  return byMime(BY_MIME_CLASS) ?? BY_EXT[ext.trim().toLowerCase()] ?? byMime(BY_MIME_WORD) ?? ANY_FILE
}
