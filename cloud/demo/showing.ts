/** What the demo's assistant has to show, and what it says about the files that it is shown. */

import type { Turn } from '../turns/turn'
import { clockPage, speedFigures, speedReport } from './documents'
import { hillsAtDusk, juliaSet } from './pictures'
import { quoted } from './wording'

const MAKING_MS = 600

/** Painted once for all who ask. */
let pictures: Record<string, Buffer> | undefined

export async function picture(turn: Turn): Promise<void> {
  turn.doing('Painting…')
  // Painting runs without an `await`, so two turns cannot both find `pictures` empty and paint
  // twice. Later turns send the same buffers, which therefore must not be changed.
  pictures ??= { 'hills-at-dusk.png': hillsAtDusk(), 'julia-set.png': juliaSet() }
  for (const [name, bytes] of Object.entries(pictures)) {
    await turn.pause(MAKING_MS)
    turn.sendFile({ name, mime: 'image/png', bytes })
  }
  turn.say('Tap one to see it large. Then pinch or double-tap to zoom, and swipe to the other.')
}

export async function page(turn: Turn): Promise<void> {
  // The number is not stored but counted from the account's entries: with two `cc` entries whose
  // names begin with `clock_v`, the next page is `clock_v3.html`. If such an entry is removed, a
  // number can come again.
  const version = turn.account.entries.filter(({ r, name }) => r === 'cc' && name?.startsWith('clock_v')).length + 1
  turn.doing('Writing a page…')
  await turn.pause(MAKING_MS)
  turn.sendFile({ name: `clock_v${version}.html`, mime: 'text/html', bytes: clockPage(version) })
  turn.say(
    version === 1
      ? 'A clock. **Run** starts it, and its name shows the source. Type **page** again for a better one.'
      : 'With seconds and the date, in a new colour. The bar above the page leads back to the earlier ones.',
  )
}

/**
 * Both files go out after a single pause, the figures before the report, in the order in which the
 * closing words name them.
 */
export async function file(turn: Turn): Promise<void> {
  turn.doing('Writing the report…')
  await turn.pause(MAKING_MS)
  turn.sendFile({ name: 'load-times.txt', mime: 'text/plain', bytes: speedFigures() })
  turn.sendFile({ name: 'speed-report.pdf', mime: 'application/pdf', bytes: speedReport() })
  turn.say('The figures, and the report on them. Both open right here.')
}

export async function lookAtFiles(turn: Turn): Promise<void> {
  await turn.pause(MAKING_MS)
  const list = turn.files.map(({ name = '', url = '' }) => {
    // Rounded up in thousands of bytes, so a single byte shows as 1 kB and 1,234,001 bytes as
    // 1,235 kB. A file that the account does not hold counts as 0 kB and is still listed.
    const kilobytes = Math.ceil((turn.account.files.get(url)?.bytes.length ?? 0) / 1000)
    return `- ${quoted(name)}, ${kilobytes.toLocaleString('en')} kB`
  })
  turn.say(
    `I got:\n\n${list.join('\n')}\n\nBeing a demo, I can count bytes but not see. Type **picture** for one of mine.`,
  )
}
