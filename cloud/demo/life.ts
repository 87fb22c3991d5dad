/** What the agents do when nobody asks them: one list of timed steps. Nothing is random, so it always plays the same. */

import { setOnline } from '../computers'
import { linesOf } from '../socket/line'
import { type Account, agentOfThread, threadOfAgent } from '../store'
import { type Script, startChore } from '../turns'
import { sortPhotos, startTeam, tendSite, writeToNova } from './jobs'
import { SITE_CHORES } from './site'

interface Step {
  atSec: number
  everySec?: number
  /** `round` counts from 0. */
  play(account: Account, round: number): void
}

/** Quiet work from the start. What comes over the screen comes once, after a newcomer has looked around. */
const STEPS: Step[] = [
  { atSec: 0, everySec: 240, play: atlasTendsSite },
  { atSec: 5, play: junoStartsTeam },
  { atSec: 90, play: writeToNova },
  { atSec: 160, play: (account) => doChore(account, 'iris', 'Sort the winter photos', sortPhotos) },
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

function atlasTendsSite(account: Account, round: number): void {
  const chore = SITE_CHORES[round % SITE_CHORES.length]
  if (chore) doChore(account, 'atlas', chore.task, (turn) => tendSite(turn, chore))
}

function junoStartsTeam(account: Account): void {
  const juno = agentOfThread(account, 'agent:juno')
  if (juno?.online) startTeam(account, juno)
}

/** Not for an empty house: a demo left running overnight would bury its own greeting. */
function doChore(account: Account, agentId: string, task: string, script: Script): void {
  const thread = threadOfAgent({ agentId })
  if (agentOfThread(account, thread)?.online && linesOf(account).length > 0) startChore(account, thread, task, script)
}

function switchOffice(account: Account, online: boolean): void {
  const office = account.computers.find(({ computerId }) => computerId === 'office')
  if (office) setOnline(account, office, online)
}
