/** How the demo's agents answer: whatever they are asked, they look around, write it down, and report. */

import { offerToDelete, startTeam } from './demo/jobs'
import { quoted, read, run } from './demo/wording'
import type { Turn } from './turns/turn'
import { rewrite } from './work/edits'

const STEP_MS = 700
const WRITING_MS = 600

export async function agentAnswers(turn: Turn): Promise<void> {
  const note = rewrite(turn, 'NOTES.md', (notes) => `${notes}- ${turn.text}\n`, '# Notes\n\n')
  for (const tool of [run('git status'), read('NOTES.md'), note]) {
    turn.use(tool)
    await turn.pause(STEP_MS)
  }
  const more = turn.account.life ? await oneMoreThing(turn) : ''
  const report = async () =>
    `Done: I added ${[turn.text, ...(await turn.linesMeanwhile())].map(quoted).join(' and ')} to my notes.${more}`
  await turn.narrate(await report(), WRITING_MS)
  turn.say(await report())
}

/** The service speaks for an agent that cannot. */
export function nobodyThere({ agent, say }: Turn): void {
  const why = agent ? 'is offline just now. Write again once its computer is back' : 'is no longer connected'
  say(`This agent ${why}.`, { sys: 1 })
}

/** Two of them have a habit. */
async function oneMoreThing(turn: Turn): Promise<string> {
  if (turn.agent?.agentId === 'iris') return ` ${await offerToDelete(turn)}`
  if (turn.agent?.agentId !== 'juno') return ''
  startTeam(turn.account, turn.agent)
  return ' My team is at the monthly figures: see the background tasks.'
}
