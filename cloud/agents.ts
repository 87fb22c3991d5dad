/** How the demo's agents answer: whatever they are asked, they look around, write it down, and report. */

import { announceDashboard } from './dashboard'
import { edit, quoted, read, run } from './demo/wording'
import type { Turn } from './turns/turn'

const STEP_MS = 900

export async function agentAnswers(turn: Turn): Promise<void> {
  if (turn.agent?.loginTrouble) await signInAgain(turn)
  for (const tool of [run('git status'), read('NOTES.md'), edit('NOTES.md', 1, 0)]) {
    turn.use(tool)
    await turn.pause(STEP_MS)
  }
  const lines = [turn.text, ...(await turn.linesMeanwhile())]
  turn.say(`Done: I added ${lines.map(quoted).join(' and ')} to my notes.`)
}

/** The service speaks for an agent that cannot. */
export function nobodyThere({ agent, say }: Turn): void {
  const why = agent ? 'is offline just now. Write again once its computer is back' : 'is no longer connected'
  say(`This agent ${why}.`, { sys: 1 })
}

async function signInAgain(turn: Turn): Promise<void> {
  turn.use(run('login'))
  await turn.pause(STEP_MS)
  delete turn.agent?.loginTrouble
  announceDashboard(turn.account)
  turn.say('My sign-in had expired, so I renewed it. My weekly quota is used up too, but in a demo nobody counts.', {
    interim: 1,
  })
}
