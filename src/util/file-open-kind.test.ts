import { expect, test } from 'vitest'
import { fileTypeIcon } from './file-icon'
import { fileOpenKind, runnableHtml } from './file-open-kind'

test.each([
  ['notes.txt', 'application/zip', 'opaque'],
  ['notes.txt', 'application/octet-stream', 'text'],
  ['notes', 'Text/Plain; charset=utf-8', 'text'],
  ['feed', 'application/atom+xml', 'text'],
  ['clip.mov', '', 'video'],
  ['song.mp3', 'audio/mpeg', 'opaque'],
  ['logo.svg', 'image/svg+xml', 'text'],
  ['logo.svg', '', 'text'],
  ['/uploads/Photo.JPG?v=1.2#top', '', 'image'],
  ['/uploads/report#part.pdf', '', 'opaque'],
  ['Invoice #12.pdf', '', 'pdf'],
  ['report.pdf#page=2', '', 'pdf'],
  ['.env', '', 'opaque'],
  ['vite.config.mts', 'video/mp2t', 'text'],
  ['api.d.ts', 'video/vnd.dlna.mpeg-tts', 'text'],
  ['app.ts', 'application/typescript', 'text'],
  ['Contacts.CSV', 'application/vnd.ms-excel', 'text'],
  ['old.xls', 'application/vnd.ms-excel', 'opaque'],
  ['00012.MTS', 'video/mp2t', 'video'],
  ['recording.m2ts', 'video/mp2t', 'video'],
  ['clip.mp4', 'video/mp4', 'video'],
])('%s sent as "%s" opens as %s', (name, mime, kind) => {
  expect(fileOpenKind(name, mime)).toBe(kind)
})

test.each([
  ['a.html', 'text/html; charset=utf-8', true],
  ['a.html', 'text/plain', false],
  ['a.xhtml', '', true],
  ['a.txt', 'application/xhtml+xml', true],
])('%s sent as "%s" can be run: %s', (name, mime, runnable) => {
  expect(runnableHtml(name, mime)).toBe(runnable)
})

test.each([
  ['report.PDF', '', '📕'],
  ['report.pdf', 'image/heic', '🖼️'],
  ['archive.tar.gz', '', '🗜️'],
  ['bundle', 'application/x-zip-compressed', '🗜️'],
  ['sums', 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet', '📗'],
  ['data.constructor', 'application/octet-stream', '📎'],
  ['.json', '', '📎'],
])('%s sent as "%s" shows %s', (name, mime, sign) => {
  expect(fileTypeIcon(name, mime)).toBe(sign)
})
