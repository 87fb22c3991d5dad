/*
 * Gives pastedFiles the text, HTML and file names that various programs put on the clipboard, and
 * checks whether the files are attached or yield to the words. A case expects either the whole
 * list of files or none of it.
 */
import { expect, test } from 'vitest'
import { pastedFiles } from './pasted'

/**
 * The style rule is no visible word and is cut out with its tag; "Rent" and "1200" remain and make
 * the words count.
 */
const CELLS = `<html><head><meta name="generator" content="LibreOffice"/><style>td { font-size: x-small }</style></head>
  <body><table><tr><td>Rent</td><td sdval="1200">1200</td></tr></table></body></html>`
/**
 * The alternative text sits inside the tag and vanishes with it, so this HTML counts as a picture
 * without words.
 */
const PICTURE = '<meta charset="utf-8"><img src="https://example.com/cat.png" alt="A cat">'
const picture = 'image.png'

// Words in the HTML outweigh a matching name: "image" fits image.png, yet the cell's text wins. A
// name may lack its endings, as "b" does for b.tar.gz, since "b.tar.gz." starts with "b.". The
// accented name is spelled in two Unicode forms, which match after normalizing. A path is cut down
// to its last part, and %20 is matched by encoding the file's name.
test.each([
  ['cells of a spreadsheet', [picture], 'Rent\t1200\n', CELLS, 'words'],
  ['one cell that holds an address', [picture], 'https://example.com', '<td>https://example.com</td>', 'words'],
  ['one that says what pictures are called', [picture], 'image\r\n', '<td>image</td>', 'words'],
  [
    'a paragraph of a word processor',
    [picture],
    'Hello world',
    '<p class=MsoNormal>Hello world<o:p></o:p></p>',
    'words',
  ],
  ['a note with a picture in it', [picture], 'Look: \uFFFC', '<p>Look: <img src="file:///a.png"></p>', 'words'],
  ['words beside a picture of them', [picture], 'Only plain words', '', 'words'],
  ['a picture of a web page', [picture], '', PICTURE, 'files'],
  ['the same with its address', [picture], 'https://example.com/cat.png', PICTURE, 'files'],
  ['a picture with nothing but its address', [picture], 'https://example.com/cat.png', '', 'files'],
  ['a screenshot', [picture], '', '', 'files'],
  [
    'a chart of a spreadsheet',
    [picture],
    '',
    '<html><body><img src="file:///C:/clip_image001.png"></body></html>',
    'files',
  ],
  ['a picture of a word processor', [picture], '\uFFFC\n', '<p><img src="clip.png">&nbsp;</p>', 'files'],
  ['one that has its name beside it', [picture], 'Picture 1', '<p><img src="clip.png"></p>\n\0', 'files'],
  ['a file of macOS', ['Cafe\u0301.png'], 'Café.png', '', 'files'],
  ['several of them, their endings hidden', ['a.png', 'b.tar.gz'], 'a\rb', '', 'files'],
  ['files of Windows', ['report.pdf', 'a.png'], '', '', 'files'],
  ['a file of Linux', ['my plan.pdf'], 'file:///home/me/my%20plan.pdf\r\n', '', 'files'],
  ['the same by its path', ['100%.pdf'], '/home/me/100%.pdf', '', 'files'],
])('%s', (_, names, text, html, wanted) => {
  const files = names.map((name) => ({ name }))
  expect(pastedFiles({ text, html, files })).toEqual(wanted === 'files' ? files : [])
})
