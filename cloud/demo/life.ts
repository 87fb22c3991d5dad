/** What the agents do when nobody asks them: one list of timed steps. Nothing is random, so it always plays the same. */

import { setOnline } from '../computers'
import { linesOf } from '../socket/line'
import { type Account, agentOfThread, threadOfAgent } from '../store'
import { startChore } from '../turns'
import type { Tool } from '../turns/turn'
import { edit, read, run } from './wording'

interface Step {
  atSec: number
  everySec?: number
  /** `round` counts from 0. */
  play(account: Account, round: number): void
}

interface Chore {
  task: string
  takesSec: number
  tools: Tool[]
  report: string
}

const SITE_CHORES: Chore[] = [
  {
    task: 'Landing page',
    takesSec: 25,
    tools: [read('index.html'), edit('index.html', 12, 4), edit('style.css', 6, 1), run('npm test')],
    report: 'The landing page has its new headline, and it now fits a small phone. All tests pass.',
  },
  {
    task: 'Faster photos',
    takesSec: 25,
    tools: [read('gallery.html'), edit('gallery.html', 8, 8), edit('style.css', 3, 0), run('npm run build')],
    report: 'Photos now load as you scroll to them. The gallery opens in under a second.',
  },
  {
    task: 'Contact form',
    takesSec: 25,
    tools: [read('contact.html'), edit('contact.html', 5, 2), edit('style.css', 4, 2), run('npm test')],
    report: 'The contact form now says what is missing instead of only turning red.',
  },
]

const PHOTO_CHORE: Chore = {
  task: 'Sort the winter photos',
  takesSec: 20,
  tools: [run('ls winter'), read('albums.json'), edit('albums.json', 48, 0)],
  report: 'I sorted 48 winter photos into three albums, and deleted nothing.',
}

const BOOKS_CHORE: Chore = {
  task: 'Monthly figures',
  takesSec: 90,
  tools: [read('orders.csv'), read('refunds.csv'), run('npm run totals'), edit('report.md', 21, 3)],
  report: 'The monthly figures are in: 132 orders, 2 refunds, and the books add up.',
}

const STEPS: Step[] = [
  {
    atSec: 0,
    everySec: 60,
    play: (account, round) => doChore(account, 'atlas', SITE_CHORES[round % SITE_CHORES.length]),
  },
  { atSec: 0, play: (account) => doChore(account, 'iris', PHOTO_CHORE) },
  { atSec: 30, play: (account) => doChore(account, 'juno', BOOKS_CHORE) },
  { atSec: 280, everySec: 300, play: (account) => switchOffice(account, false) },
  { atSec: 300, everySec: 300, play: (account) => switchOffice(account, true) },
]

export function startLife(account: Account): void {
  if (account.life) return
  account.life = new AbortController()
  for (const step of STEPS) void playStep(account, step, account.life.signal)
}

/** Work in hand is finished; nothing new begins. */
export function endLife(account: Account): void {
  account.life?.abort()
  account.life = undefined
}

async function playStep(account: Account, { atSec, everySec, play }: Step, signal: AbortSignal): Promise<void> {
  await account.clock.pause(atSec * 1000, signal)
  for (let round = 0; ; round++) {
    play(account, round)
    if (!everySec) return
    await account.clock.pause(everySec * 1000, signal)
  }
}

/** Not for an empty house: a demo left running overnight would bury its own greeting. */
function doChore(account: Account, agentId: string, chore: Chore | undefined): void {
  const thread = threadOfAgent({ agentId })
  if (!chore || !agentOfThread(account, thread)?.online || linesOf(account).length === 0) return
  const { task, takesSec, tools, report } = chore
  startChore(account, thread, task, async (turn) => {
    for (const tool of tools) {
      turn.use(tool)
      await turn.pause((takesSec * 1000) / tools.length)
    }
    turn.say(report)
  })
}

function switchOffice(account: Account, online: boolean): void {
  const office = account.computers.find(({ computerId }) => computerId === 'office')
  if (office) setOnline(account, office, online)
}
