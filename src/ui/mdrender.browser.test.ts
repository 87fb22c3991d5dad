/*
 * These tests render Markdown in a real browser and check the structure, the layout, the text for
 * screen readers, the copy key and the cost. Most draw into a detached element through `render`,
 * and many compare a compact outline of the result with an expected string. Tests that measure
 * boxes or computed styles must first append the result to the document. The later groups feed in
 * markup and script addresses that must stay text, and very long inputs that must be drawn within
 * the test's time limit.
 */
import { describe, expect, test, vi } from 'vitest'
import { h } from './dom'
import { renderMarkdown, spokenText } from './mdrender'
import '../app.css'

function render(text: string): HTMLElement {
  const container = h('div')
  renderMarkdown(text, container)
  return container
}

/** `p(a strong(b))`: the structure, with the classes' "md-" and the wrappers left out. */
function outline(node: Node): string {
  // Text nodes stand for themselves, so stray characters show up in the outline as well.
  if (!(node instanceof HTMLElement)) return node.textContent ?? ''
  const inside = Array.from(node.childNodes, outline).join('')
  // Wrappers vanish but their content stays, while a button on the next line vanishes with its
  // label. The expected strings therefore never mention copy keys.
  if (node.matches('.md, .md-ibox, .md-tablewrap, table, thead, tbody, tr span, .md-codewrap, pre')) return inside
  if (node.matches('button')) return ''
  // Takes what follows the last "md-": "md-h md-h2" gives "h2". Other elements go by their tag
  // name.
  const name = node.matches('div, span') ? (node.className.split('md-').at(-1) ?? '') : node.localName
  // Absent attributes give an empty list and leave no trace, so a list that starts at 3 reads
  // "ol:3" and a cell without alignment just "td".
  const detail = ['start', 'data-align', 'data-lang'].flatMap((attribute) => node.getAttribute(attribute) ?? [])
  return `${[name, ...detail].join(':')}(${inside})`
}

// Some rules these rows fix: lines are split at "\n" only, so a "\r" stays in the text. A list
// keeps the number of its first item, and a blank line ends it, so "9. c" opens a new list at 9. A
// table row is fitted to its head: with two columns, "1" gets an empty second cell and "1|2|3"
// ends in "2|3". Code loses at most the indentation of its fence: after three blanks, "       b"
// keeps four, and " c" loses its only one.
test.each([
  ['one\r\ntwo\n\nthree', 'p(one\rbr()two)p(three)'],
  ['text\n---', 'p(textbr()---)'],
  ['# a\n### b\n#### c\n#d', 'h1(a)h3(b)p(#### cbr()#d)'],
  ['3. a\n9. b\n\n9. c', 'ol:3(li(a)li(b))ol:9(li(c))'],
  ['- a\n  * b\n1. c\nrest', 'ul(li(aul(li(b))))ol:1(li(c))p(rest)'],
  ['1. a\n   1. b\n   2. c\n   - d\n2. e', 'ol:1(li(aol:1(li(b)li(c))ul(li(d)))li(e))'],
  ['1. a\n\n   1. b\n2. c', 'ol:1(li(a))ol:1(li(b))ol:2(li(c))'],
  [' 9. a\n10. b', 'ol:9(li(a)li(b))'],
  ['A | B\nplain', 'p(A | Bbr()plain)'],
  ['A | B\n---', 'tr(th(A)th(B))'],
  [
    '|A|B|\n|:--:|--:|\n|1|\n1|2|3\nend',
    'tr(th:center(A)th:right(B))tr(td:center(1)td:right())tr(td:center(1)td:right(2|3))p(end)',
  ],
  ['a|b\n:-:|-\n`x \\| y`|\\|', 'tr(th:center(a)th(b))tr(td:center(code(x | y))td(|))'],
  ['- a\n- b | c\n--|--', 'ul(li(a))tr(th(- b)th(c))'],
  ['```js\n**a**\n  ```  \nb', 'code:js(**a**)p(b)'],
  ['a\n```\n# never closed', 'p(a)code(# never closed)'],
  ['```Diff\n--- a\n@@\n\n+b\n-c', 'code:Diff(df-file(--- a)\ndf-hunk(@@)\n()\ndf-add(+b)\ndf-del(-c))'],
  ['```diff words\n+b', 'code:diff words(+b)'],
  ['   ```py\n   if a:\n       b\n\n c\n   ```', 'code:py(if a:\n    b\n\nc)'],
  ['````md\n```\na\n```\n`````\nb', 'code:md(```\na\n```)p(b)'],
  ['(*a*), **b**/**c**, **src/**, ***d***', 'p((em(a)), strong(b)/strong(c), strong(src/), strong(em(d)))'],
  ['这是**重点**和API*斜体*。', 'p(这是strong(重点)和APIem(斜体)。)'],
  ['见https://a.example/demo，你可以', 'p(见a(https://a.example/demo)，你可以)'],
  ['(https://a.example/Go_(language)).', 'p((a(https://a.example/Go_(language))).)'],
  ['[https://a.example](https://b.example/?a[]=1)x', 'p([a(https://a.example)](a(https://b.example/?a[]=1))x)'],
  ['**open', 'p(**open)'],
  ['**a *b* `c` https://x.example**', 'p(strong(a em(b) code(c) a(https://x.example)))'],
  ['_a_ \\*b* `c', 'p(_a_ \\em(b) `c)'],
  ['(see HTTP://x.example/a_b?).', 'p((see a(HTTP://x.example/a_b)?).)'],
  [
    '`https://x.example` ` https://x.example` `data:,x`',
    'p(a(https://x.example) code( https://x.example) code(data:,x))',
  ],
])('%j', (text, drawn) => {
  expect(outline(render(text))).toBe(drawn)
})

// Asterisks used as operators, wildcards or argument markers. The whole text must come out as one
// paragraph without any element inside.
test.each([
  '2 * 3 * 4, 2*3*4, 2*(3+4)*5',
  'x**2 + y**2, 2 ** 3 ** 4',
  '*.log and *.tmp,*.bak',
  'src/**/*.ts and test/**/*.ts',
  '**/*.ts or **/*.js',
  'SELECT *, count(*) f(*args, **kwargs) g(**opts)',
])('%j keeps its asterisks', (text) => {
  expect(outline(render(text))).toBe(`p(${text})`)
  // Nor does one of them pair up with a true marker further on.
  expect(render(`${text} is *so* **good**`).textContent).toBe(`${text} is so good`)
})

test('the copy sign never begins a line by itself, however narrow the text or its table', () => {
  const text = render(
    'Run `npm run build`, then `x`; (`git push`).\n\n|A|B|\n|---|---|\n|`npm ci`|installs `node_modules`|',
  )
  // Lets a line break inside a word, so that even the narrowest widths wrap the code instead of
  // overflowing.
  text.style.overflowWrap = 'anywhere'
  document.body.append(text)
  // Centres are compared, not tops, since the sign and the code differ in height even on one line.
  const centre = (box?: DOMRect) => ((box?.top ?? 0) + (box?.bottom ?? 0)) / 2
  const isAlone = (sign: Element) => {
    // An inline element has one box per line it covers. The last box with any width shows where
    // the code ends, and a sign more than 8 px off from it vertically stands on another line.
    const lines = [...(sign.previousElementSibling?.getClientRects() ?? [])].filter(({ width }) => width > 0)
    return Math.abs(centre(lines.at(-1)) - centre(sign.getBoundingClientRect())) > 8
  }
  // Every pixel is tried, because a bad break may appear at a single width only. The message names
  // the width that failed.
  for (let px = 80; px < 480; px++) {
    text.style.width = `${px}px`
    expect([...text.querySelectorAll('.md-icopy')].filter(isAlone), `${px} px`).toEqual([])
  }
})

// In the rows that expect "rtl" the first letters are Latin, but they belong to code or an
// address. Direction is normally taken from the first strong letter, so these must be kept out of
// that search.
test.each([
  ['`npm test`: يشغّل الاختبارات', 'rtl'],
  ['https://uvra.test هو العنوان', 'rtl'],
  ['- `a`, `b`\n- `c`: نعم', 'rtl'],
  ['`npm test` runs it', 'ltr'],
])('the words of %j decide from which side it reads, not its code or addresses', (text, direction) => {
  const drawn = render(text)
  document.body.append(drawn)
  // Comparing with a list of one also proves that the text became a single block.
  expect([...drawn.children].map((block) => getComputedStyle(block).direction)).toEqual([direction])
})

test('when the drawing fails, the words are shown as written', () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  // Only the first `exec` throws. It runs inside the callback guarded by `attempt`, so
  // `renderMarkdown` falls back to one paragraph with the markers and the line break left in.
  vi.spyOn(RegExp.prototype, 'exec').mockImplementationOnce(() => {
    throw new RangeError('too much')
  })
  expect(outline(render('**a**\n- b'))).toBe('p(**a**\n- b)')
})

test('headings are headings to a screen reader', () => {
  // The level is the number of hashes plus two: one gives 3, three give 5.
  const headings = Array.from(render('# a\n### b').querySelectorAll('[role="heading"]'), (el) => [
    el.textContent,
    el.ariaLevel,
  ])
  expect(headings).toEqual([
    ['a', '3'],
    ['b', '5'],
  ])
})

test('a screen reader gets the words without markers and keys', () => {
  // Blocks are padded with blanks so that words of neighbouring items do not run together; the
  // test folds those blanks. The label of the code's copy key must not appear.
  expect(spokenText(render('**Do**\n- a\n  - b\n```\nls\n```')).split(/\s+/).join(' ').trim()).toBe('Do a b ls')
})

describe('hostile text', () => {
  const PAYLOADS = [
    '<script>alert(1)</script>',
    '<img src=x onerror=alert(1)>',
    '<svg/onload=alert(1)><iframe srcdoc="<script>alert(1)</script>">',
    '<a href="javascript:alert(1)">x</a><style>*{}</style><base href=//evil.example>',
    '[x](javascript:alert(1)) ![x](https://evil.example/pixel) <javascript:alert(1)>',
    'javascript:alert(1)//https://x.example',
    ' JaVaScRiPt:alert(1)',
    'java\tscript:alert(1)',
    '\u0001javascript://https://%0aalert(1)',
    'data:text/html,<script>alert(1)</script>',
    'vbscript:x file:///etc/passwd blob:https://x.example/1 //evil.example httpſ://x.example',
    'https://x.example/"onmouseover="alert(1)',
    "https://x.example/'><script>alert(1)</script>",
    '&#106;avascript:alert(1) &lt;b&gt;',
    '" onfocus="alert(1)" autofocus="',
    '</code></pre><math><mtext></table><form id=log name=cookie>',
    '__proto__ constructor \u0000 \ud800 \u202e',
  ]
  // Each "%" is replaced by the payload, so the fence row puts it both in the language and in the
  // code, and the table row in head and body.
  const PLACES = ['%', '`%`', '**%**', '*%*', '# %', '- %', '1. %', '```%\n%', '```diff\n+%', '%|%\n--|--\n%|%']
  // Lists of what may appear, not of what may not: a new element or attribute in the renderer
  // fails here until it is added on purpose.
  const TAGS = /^(a|br|button|code|div|em|li|ol|pre|span|strong|table|tbody|td|th|thead|tr|ul)$/
  const ATTRIBUTES =
    /^(class|dir|href|target|rel|start|type|title|role|aria-label|aria-describedby|aria-level|data-align|data-lang|tabindex)$/

  test.each(PAYLOADS)('%j stays text wherever it stands', (payload) => {
    for (const place of PLACES) {
      // A replacer function inserts the payload literally, whereas a plain string would have its
      // "$" patterns interpreted.
      for (const el of render(place.replaceAll('%', () => payload)).querySelectorAll('*')) {
        expect(el.localName).toMatch(TAGS)
        for (const name of el.getAttributeNames()) expect(name).toMatch(ATTRIBUTES)
        if (!(el instanceof HTMLAnchorElement)) continue
        expect(el.getAttribute('href')).toMatch(/^https?:\/\//i)
        // The visible text has to equal the address, so that a link cannot claim to lead
        // elsewhere.
        expect(el).toMatchObject({ rel: 'noopener noreferrer', textContent: el.getAttribute('href') })
      }
    }
    // Standing alone, a payload must come back character for character: nothing is dropped,
    // decoded or taken as a marker.
    expect(render(payload).textContent).toBe(payload)
  })

  // At this size a quadratic step takes minutes, far beyond the test's time limit, and so would its layout.
  const SIZE = 200_000
  test.each([
    ['blanks', `${' '.repeat(SIZE)}x`],
    ['digits', '1'.repeat(SIZE)],
    ['open italics', 'a* '.repeat(SIZE)],
    ['asterisks', '*'.repeat(SIZE)],
    ['never closed', ' *a **b'.repeat(SIZE)],
    ['closing signs', `http://${'.'.repeat(SIZE)}a${')'.repeat(SIZE)}`],
    ['near addresses', 'http:/'.repeat(SIZE)],
    ['a near alignment row', `a|b\n${'-- |  '.repeat(SIZE)}x`],
    ['bars', '|\n'.repeat(SIZE / 4)],
    ['code words', '`a` '.repeat(SIZE / 4)],
    ['items', '- a\n'.repeat(SIZE / 4)],
    ['rows', `a|b\n--|--\n${'a|b\n'.repeat(SIZE / 4)}`],
    ['columns', `${'a|'.repeat(SIZE / 2)}\n--`],
    ['paragraphs', 'a\n\n'.repeat(SIZE / 3)],
    ['lines', 'a\n'.repeat(SIZE / 2)],
    ['two scripts', '我用 React '.repeat(SIZE / 3)],
    ['emoji between words', '✅ done '.repeat(SIZE / 3)],
    ['changed lines', `\`\`\`diff\n${'+\n'.repeat(SIZE / 2)}`],
    ['a wide head over bare rows', `${'|'.repeat(5000)}\n--\n${'|\n'.repeat(2000)}`],
  ])('%s cost no more than their length', (_name, text) => {
    // The closing line shows that the end of the text is still drawn, even after the limit on
    // pieces has been reached.
    const drawn = render(`${text}\nThe end`)
    // Keeps blanks and line breaks in the layout; otherwise the row of blanks would collapse to
    // almost nothing and cost little.
    drawn.style.whiteSpace = 'pre-wrap'
    document.body.append(drawn)
    // Reading the height forces the layout, so its time counts towards the test's limit as well.
    expect(drawn.offsetHeight).toBeGreaterThan(0)
    drawn.remove()
    // Some inputs have far more items or words than this, so the limit on pieces must have taken
    // effect.
    expect(drawn.querySelectorAll('*').length).toBeLessThan(10_000)
    expect(drawn.textContent).toMatch(/The end$/)
  })
})

test.each([
  [true, 'Copied'],
  [false, 'Copy'],
])('the clipboard took the code: %s, the key says %j', async (taken, word) => {
  vi.useFakeTimers()
  const write = vi.spyOn(navigator.clipboard, 'writeText')
  write.mockImplementation(() => (taken ? Promise.resolve() : Promise.reject(new Error('denied'))))
  // Copying by the document's own command fails too, so "Copied" can only come from the clipboard
  // call.
  vi.spyOn(document, 'execCommand').mockReturnValue(false)
  const key = render('```diff\n+a\n-b\n```').querySelector('button')

  key?.click()
  // The word lasts 1500 ms: it is still there after 1499, and the last millisecond below brings
  // "Copy" back. After a refusal the key says "Copy" at both moments.
  await vi.advanceTimersByTimeAsync(1499)
  // The copied text keeps the "+" and "-" of the diff, but neither the fence nor a line break at
  // the end.
  expect(write).toHaveBeenCalledWith('+a\n-b')
  expect(key?.textContent).toBe(word)
  await vi.advanceTimersByTimeAsync(1)
  expect(key?.textContent).toBe('Copy')
})
