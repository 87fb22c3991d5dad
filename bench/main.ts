/** `npm run bench [name …]`: the built app against a bare page, in turns, so that both meet the same machine. */

import { copyFile } from 'node:fs/promises'
import { availableParallelism, loadavg } from 'node:os'
import { join } from 'node:path'
import { type Browser, chromium } from 'playwright-core'
import { findChromium } from '../tools/chromium.js'
import type { Figure } from './figure'
import { busyMinute } from './figures/busy-minute'
import { addCallFloor, callFrame, callStart, longCall, talkOver } from './figures/call'
import { day } from './figures/day'
import { enter, flood, heap, open, reply, show, stream } from './figures/log'
import { dashboard, dispatch, merge } from './figures/loops'
import { pdf, photos, viewers } from './figures/media'
import { sound } from './figures/playback'
import { fast, returning, returningGone, returningSlow, script, scriptRu, slow, slowRu } from './figures/start'
import { changes, narration, tasks } from './figures/work'
import { heading, quantile, reportRow } from './report'
import { CPU_SLOWDOWN, FLOOR_PAGE, openStage, type Side } from './stage'
import { timeTextRules } from './text-rules'

type Sample = Awaited<ReturnType<Figure['sample']>>

/**
 * The keys are the names for the command line, and their order here is the order in which the
 * figures run and are printed.
 */
const FIGURES = new Map(
  Object.entries({
    ...{ script, 'script-ru': scriptRu, fast, slow, 'slow-ru': slowRu },
    ...{ return: returning, 'return-slow': returningSlow, 'return-gone': returningGone },
    ...{ show, open, enter, reply, stream, flood, heap },
    ...{ dispatch, merge, dashboard },
    ...{ photos, pdf, viewers },
    ...{ 'call-start': callStart, 'call-frame': callFrame, 'talk-over': talkOver, 'long-call': longCall },
    ...{ narration, changes, tasks },
    ...{ sound, 'busy-minute': busyMinute, day },
  }),
)

/**
 * This one is no Figure and opens no stage, so the check of the names and the run below each treat
 * it apart.
 */
const TEXT_RULES = 'text-rules'

/** Else every new window loads the pages of its address bar, beside the page that is being timed. */
const NO_POPUPS = '--disable-features=WebUIOmniboxPopup,WebUIOmniboxAimPopup,WebUIOmniboxFullPopup,PaintHolding'

/** A missed target is a result, not a failure. A measurement whose check fails ends the run. */
export async function bench(appDir: string, names: string[]): Promise<void> {
  // One unknown name stops the run before anything is copied or a browser is started.
  if (names.some((name) => !FIGURES.has(name) && name !== TEXT_RULES)) {
    console.error(`Usage: npm run bench -- [${[...FIGURES.keys(), TEXT_RULES].join('|')}]`)
    process.exit(2)
  }
  await copyFile(new URL(FLOOR_PAGE, import.meta.url), join(appDir, FLOOR_PAGE))
  await addCallFloor(appDir)
  const browser = await chromium.launch({ executablePath: findChromium(), args: [NO_POPUPS] })
  console.log(`Chromium ${browser.version()}, ${await conditions(browser)}. Median (middle half).\n`)
  console.log(heading())
  try {
    // The loop goes over the map and not over the names: `slow fast` still runs fast first, and a
    // name given twice runs once.
    for (const [name, figure] of FIGURES) {
      // Without names, figures marked onlyByName are left out. Asking for one by name runs it
      // regardless.
      if (names.length === 0 ? !figure.onlyByName : names.includes(name)) await measure(browser, appDir, name, figure)
    }
    if (names.length === 0 || names.includes(TEXT_RULES)) timeTextRules(TEXT_RULES)
    // Taken again so that a machine that became busy during the run shows up beside the results.
    console.log(`\nAt the end: ${await conditions(browser)}.`)
  } finally {
    await browser.close()
  }
}

async function measure(browser: Browser, appDir: string, name: string, figure: Figure): Promise<void> {
  const samples: Record<Side, Sample[]> = { app: [], floor: [] }
  for (let round = 0; round < figure.rounds; round++) {
    // Three rounds go floor, app, app, floor, floor, app. A machine that slowly warms up or gets
    // busier thus doesn't always favour the same side.
    for (const side of round % 2 ? (['app', 'floor'] as const) : (['floor', 'app'] as const)) {
      if (side === 'floor' && figure.appOnly) continue
      const stage = await openStage(browser, appDir, side, figure.device)
      // The stage is closed also when a check fails, and the failure still goes on to end the run.
      // `close` is handed over without its object, so it can't depend on `this`.
      samples[side].push(await figure.sample(stage).finally(stage.close))
    }
  }
  for (const [at, [key, row]] of Object.entries(figure.rows).entries()) {
    // A sample may give one number or a list, and both end up in one flat list: five warm starts
    // in each of three rounds make 15 values. A key that a sample lacks adds nothing.
    const of = (side: Side) => samples[side].flatMap((sample) => sample[key] ?? [])
    console.log(reportRow(at === 0 ? name : '', row, of('app'), of('floor')))
  }
}

/** The slowing is done by a thread that interrupts the page, and on a busy machine it is not what was asked for. */
async function conditions(browser: Browser): Promise<string> {
  const page = await browser.newPage()
  const devtools = await page.context().newCDPSession(page)
  const timeAt = async (rate: number) => {
    await devtools.send('Emulation.setCPUThrottlingRate', { rate })
    return page.evaluate(timeFixedWork)
  }
  const slowdowns: number[] = []
  // Each round times the slowed work first and the same work at full speed right after: 90 ms
  // against 15 ms is 6×. The median of the five keeps a single disturbed round from deciding the
  // number.
  for (let round = 0; round < 5; round++) slowdowns.push((await timeAt(CPU_SLOWDOWN)) / (await timeAt(1)))
  await page.close()
  const load = `load ${loadavg()[0]?.toFixed(1)} on ${availableParallelism()} cores`
  return `CPU slowed ${CPU_SLOWDOWN}× (measured: ${quantile(slowdowns, 0.5).toFixed(1)}×), ${load}`
}

/** Runs in the page. */
function timeFixedWork(): number {
  // The text is built before the clock starts, so only the 500 parses are timed. The function is
  // sent to the page as source and can use nothing from this module.
  const text = JSON.stringify(Array.from({ length: 1000 }, (_, n) => ({ n })))
  const start = performance.now()
  for (let n = 0; n < 500; n++) JSON.parse(text)
  return performance.now() - start
}
