/** The demo's documents: a report of two pages, its figures as text, and a clock that grows with every version. */

const A4 = '[0 0 595 842]'
const INK = '0.06 0.08 0.11'
const GREY = '0.4 0.44 0.5'
const GREEN = '0.04 0.56 0.36'

/** Page, and its seconds to load before and after the work. */
const LOAD_TIMES = [
  ['Home', 9.2, 1.4],
  ['Catalogue', 7.6, 1.7],
  ['Product', 5.9, 1.1],
  ['Basket', 3.4, 0.8],
  ['Checkout', 4.1, 0.9],
] as const

const CHANGES = [
  ['Photos in three sizes', 'A phone no longer fetches the picture that was meant for a wall.'],
  ['One font instead of four', 'The words show at once, and nothing jumps when the font arrives.'],
  ['Scripts after the page', 'Nothing that is out of sight holds up what is in it.'],
  ['Left to do: the banner video', 'It is still 12 MB, and more than everything else together.'],
] as const

/** One page for each list of drawing commands. `more` goes into the document's catalogue as it stands. */
export function pdfOf(pages: string[], more = ''): Buffer {
  const font = (name: string) => `<< /Type /Font /Subtype /Type1 /BaseFont /${name} >>`
  const fonts = `<< /Font << /Plain ${font('Helvetica')} /Bold ${font('Helvetica-Bold')} >> >>`
  const objects = [
    `<< /Type /Catalog /Pages 2 0 R ${more} >>`,
    `<< /Type /Pages /Count ${pages.length} /Kids [${pages.map((_, at) => `${3 + 2 * at} 0 R`).join(' ')}] >>`,
    ...pages.flatMap((commands, at) => [
      `<< /Type /Page /Parent 2 0 R /MediaBox ${A4} /Resources ${fonts} /Contents ${4 + 2 * at} 0 R >>`,
      `<< /Length ${commands.length} >>\nstream\n${commands}\nendstream`,
    ]),
  ]
  let body = '%PDF-1.4\n'
  let index = `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n`
  for (const [at, object] of objects.entries()) {
    index += `${String(body.length).padStart(10, '0')} 00000 n \n`
    body += `${at + 1} 0 obj\n${object}\nendobj\n`
  }
  return Buffer.from(
    `${body}${index}trailer\n<< /Size ${objects.length + 1} /Root 1 0 R >>\nstartxref\n${body.length}\n%%EOF\n`,
  )
}

/** `y` counts from the top of the page. */
export function pdfText(x: number, y: number, size: number, text: string, colour = INK, font = 'Plain'): string {
  return `${colour} rg BT /${font} ${size} Tf ${x} ${842 - y} Td (${text}) Tj ET`
}

export function speedReport(): Buffer {
  const heading = (title: string, line: string) => [
    pdfText(56, 104, 32, title, INK, 'Bold'),
    pdfText(56, 136, 16, line, GREY),
  ]
  const bar = (y: number, seconds: number, colour: string) => [
    `${colour} rg 170 ${842 - y} ${(seconds * 34).toFixed(1)} 24 re f`,
    pdfText(Math.round(178 + seconds * 34), y - 7, 14, `${seconds} s`, colour, 'Bold'),
  ]
  const chart = LOAD_TIMES.flatMap(([page, before, after], at) => {
    const y = 230 + at * 110
    return [pdfText(56, y + 8, 17, page), ...bar(y, before, GREY), ...bar(y + 30, after, GREEN)]
  })
  const changes = CHANGES.flatMap(([what, why], at) => [
    pdfText(56, 230 + at * 100, 20, what, GREEN, 'Bold'),
    pdfText(56, 258 + at * 100, 15, why),
  ])
  return pdfOf([
    [...heading('The shop, five times faster', 'Seconds to load on a phone, before and after'), ...chart].join('\n'),
    [...heading('What changed', 'And the one thing that has not'), ...changes].join('\n'),
  ])
}

export function speedFigures(): Buffer {
  const row = (...cells: (string | number)[]) =>
    cells
      .map((cell) => String(cell).padEnd(12))
      .join('')
      .trimEnd()
  const table = [row('page', 'before (s)', 'after (s)'), ...LOAD_TIMES.map((times) => row(...times))]
  const notes = CHANGES.map(([what, why]) => `* ${what}\n  ${why}`)
  return Buffer.from(`Load times of the shop\n\n${table.join('\n')}\n\n${notes.join('\n\n')}\n`)
}

/** From the second version on it has a hand for the seconds and the date, each time in another colour. */
export function clockPage(version: number): Buffer {
  const marks = Array.from({ length: 60 }, (_, minute) => {
    return `<path d="M0-92v${minute % 5 ? 1 : 9}" transform="rotate(${minute * 6})" opacity="${minute % 5 ? 0.4 : 1}"/>`
  })
  return Buffer.from(`<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<title>Clock</title>
<style>
  body { margin: 0; height: 100vh; display: grid; place-content: center; justify-items: center; text-align: center;
         background: #0e122c; color: #fff1cd; font: 300 20px system-ui, sans-serif }
  svg { width: 72vmin; stroke: currentColor; stroke-width: 2; stroke-linecap: round }
  .new { color: hsl(${(version * 77) % 360} 70% 60%); display: ${version > 1 ? 'block' : 'none'} }
</style>
</head>
<body>
<svg viewBox="-100 -100 200 200" role="img" aria-label="A clock">
  ${marks.join('')}
  <path id="hours" d="M0 0v-46" stroke-width="6"/>
  <path id="minutes" d="M0 0v-70" stroke-width="4"/>
  <path id="seconds" d="M0 14v-92" class="new"/>
</svg>
<p id="date" class="new"></p>
<script>
  function tick() {
    const now = new Date()
    const elapsed = (now - new Date(now).setHours(0, 0, 0, 0)) / 1000
    for (const [hand, round] of [['hours', 43200], ['minutes', 3600], ['seconds', 60]]) {
      document.getElementById(hand).style.rotate = elapsed / round + 'turn'
    }
    document.getElementById('date').textContent = now.toLocaleDateString([], { dateStyle: 'full' })
    requestAnimationFrame(tick)
  }
  tick()
</script>
</body>
</html>
`)
}
