/** The service's side of a bad day: what it hears, what it answers, and what its agents ask. */

import type { Turn } from '../../cloud/turns/turn'
import { ask } from '../../cloud/work/questions'
import type { Cloud } from '../support/journey'
import type { Diary } from './diary'
import { MIXED_WITH } from './judge'
import { SLOWLY } from './person'
import { answerTo, voicesIn } from './sounds'

const SLOW_TURN_MS = 4000
const QUESTION_STANDS_MS = 8000

export function answerAllDay(cloud: Cloud, { voices }: Diary): void {
  const wordsOf = (voice: number) => voices[voice] ?? `voice ${voice}`
  cloud.me.recogniser = (pcm) => voicesIn(pcm).map(wordsOf).join(MIXED_WITH) || 'nothing but noise'
  cloud.script((turn) => answer(turn, voices.indexOf(turn.text)))
}

/** Resolves when it is answered, or withdrawn. */
export function askQuestion({ me }: Cloud, question: string): Promise<boolean> {
  return ask(me, 'agent:iris', question, undefined, AbortSignal.timeout(QUESTION_STANDS_MS))
}

/** No two replies are alike, and the number of the line decides how its turn goes. */
async function answer(turn: Turn, voice: number): Promise<void> {
  const number = Number(/\d+/.exec(turn.text))
  if (turn.agent) turn.use({ name: 'Bash', label: 'Looking around', input: { cmd: 'ls' } })
  else turn.think(`What to make of ${turn.text}?`)
  await turn.pause((number % 4) * 200)
  if (number % 3 === 0) turn.say(`working on ${turn.text}`, { interim: 1 })
  await turn.pause(turn.text.includes(SLOWLY) ? SLOW_TURN_MS : (number % 5) * 200)

  const text = `answer to ${[turn.text, ...(await turn.linesMeanwhile())].join(' and ')}`
  if (voice < 0) return turn.say(text)
  const [first, second] = answerTo(voice)
  const sentences = [
    { text, sound: first },
    { text: ', aloud', sound: second },
  ]
  await turn.speak({ sentences, asFiles: voice % 5 === 4 })
}
