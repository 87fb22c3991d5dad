/** Draws up a bad day from a seed: who says what and when, and what goes wrong meanwhile. The same seed, the same day. */

import type { ThreadId } from '@/wire/types'
import { PATIENCE_MS } from './patience'
import { TROUBLES, type TroubleName } from './troubles'

export interface DaySize {
  /** Typed ones. */
  lines: number
  /** Voice messages by the hold key, and as the sentence of a call. */
  held: number
  calls: number
  attachments: number
  questions: number
  /** Replies that nobody asked for. */
  news: number
  troubles: number
  /** Each begins as somebody speaks. */
  slowLines: number
  /** Lines that are taken back while they wait. */
  withdrawals: number
  lengthMs: number
  longestTroubleMs: number
  /** How long after the last trouble every line must have arrived, and the open thread come to rest. */
  settleMs: number
  leftOut: TroubleName[]
}

export type Who = (typeof PEOPLE)[number]
export type Intent = 'say' | 'edit' | 'recall' | 'stop' | 'hold' | 'call' | 'attach'

/** An edit, a recall or a stop takes two lines: a slow one that keeps the thread busy, and one that queues behind it. */
export interface Act {
  atMs: number
  who: Who
  thread: ThreadId
  intent: Intent
}

export interface Trouble {
  atMs: number
  who: Who
  name: TroubleName
  forMs: number
  /** Picks among the forms that the trouble has. */
  roll: number
}

export interface Plan {
  acts: Act[]
  news: { atMs: number; thread: ThreadId }[]
  questionsAtMs: number[]
  troubles: Trouble[]
}

type Dice = ReturnType<typeof diceOf>

export const PEOPLE = ['phone', 'desktop'] as const
/** The others take a second line into the running turn, where it can be neither edited nor recalled. */
const QUEUEING_THREADS = ['assistant', 'agent:nova', 'agent:otto']
export const THREADS = [...QUEUEING_THREADS, 'agent:atlas', 'agent:iris']

export const FULL_DAY: DaySize = {
  lines: 250,
  held: 24,
  calls: 6,
  attachments: 20,
  questions: 15,
  news: 60,
  troubles: 75,
  slowLines: 8,
  withdrawals: 8,
  lengthMs: 160_000,
  longestTroubleMs: 30_000,
  settleMs: 60_000,
  leftOut: [],
}

export const SHORT_DAY: DaySize = {
  lines: 40,
  held: 4,
  calls: 0,
  attachments: 3,
  questions: 2,
  news: 10,
  troubles: 10,
  slowLines: 0,
  withdrawals: 0,
  lengthMs: 30_000,
  longestTroubleMs: 4000,
  // It runs on busy machines, and must not fail for their slowness.
  settleMs: 2 * PATIENCE_MS,
  // The app notices the first three only after 13 to 60 s, and a release takes a build.
  leftOut: ['half-open', 'silent', 'reply_end lost', 'release'],
}

/** After storage was full, or shared with another tab, a page may take this long to have all of it written again. */
export const NO_RELOAD_MS = 30_000
const WITH_OWN_PLACE: TroubleName[] = ['release', 'slow line', 'taken back', 'call at the return']
const SHORTEST_TROUBLE_MS = 1000
const TRIES_FOR_A_PLACE = 50
const INTENTS: Intent[] = ['edit', 'recall', 'stop', ...Array<Intent>(12).fill('say')]

export function planDay(seed: number, size: DaySize): Plan {
  const dice = diceOf(seed)
  const news = Array.from({ length: size.news }, () => ({
    atMs: dice.below(size.lengthMs),
    thread: dice.pick(THREADS),
  }))
  const troubles = planTroubles(dice, size)
  const withOwnLine = troubles.filter(({ name }) => name === 'reload in a send')
  const acts = planActs(dice, size.lines - withOwnLine.length, size)
  const questionsAtMs = Array.from({ length: size.questions }, () => dice.below(size.lengthMs))
  const slowLines = planSlowLines(diceOf(~seed), acts, size)
  const later = diceOf(~seed ^ 1)
  const brief = ({ atMs, who }: Pick<Trouble, 'atMs' | 'who'>, name: TroubleName): Trouble => {
    return { atMs, who, name, forMs: 0, roll: later.below(1000) }
  }
  const withdrawals = Array.from({ length: size.withdrawals }, () =>
    brief({ atMs: later.below(size.lengthMs), who: later.pick(PEOPLE) }, 'taken back'),
  )
  const callsAtReturn = acts.filter(({ intent }) => intent === 'call').filter((_, at) => at % 2 === 0)
  const returns = callsAtReturn.map((call) => brief(call, 'call at the return'))
  return {
    acts: acts.filter((act) => !callsAtReturn.includes(act)),
    news: inTime(news),
    questionsAtMs,
    troubles: inTime([...troubles, ...slowLines, ...withdrawals, ...returns]),
  }
}

function planActs(dice: Dice, lines: number, { held, calls, attachments, lengthMs }: DaySize): Act[] {
  const place = (intent: Intent): Act => ({ atMs: dice.below(lengthMs), who: dice.pick(PEOPLE), thread: '', intent })
  const times = (count: number, intent: Intent) => Array.from({ length: count }, () => place(intent))
  const acts = [...times(held, 'hold'), ...times(calls, 'call'), ...times(attachments, 'attach')]
  const nextIntent = dice.deck(INTENTS)
  for (let left = lines; left > 0; ) {
    const intent = left > 1 ? nextIntent() : 'say'
    acts.push(place(intent))
    left -= intent === 'say' ? 1 : 2
  }

  // People stay in a conversation for a while, and only lines of one thread can overtake each other.
  const open = { phone: 'assistant', desktop: 'assistant' }
  return inTime(acts).map((act) => {
    const fitting = act.intent === 'edit' || act.intent === 'recall' ? QUEUEING_THREADS : THREADS
    if (dice.below(3) === 0 || !fitting.includes(open[act.who])) open[act.who] = dice.pick(fitting)
    return { ...act, thread: open[act.who] }
  })
}

function planTroubles(dice: Dice, { troubles: count, lengthMs, longestTroubleMs, leftOut }: DaySize): Trouble[] {
  const troubles: Trouble[] = []
  const isWanted = (name: string): name is TroubleName => !leftOut.some((unwanted) => unwanted === name)
  const nextName = dice.deck(
    Object.keys(TROUBLES)
      .filter(isWanted)
      .filter((name) => !WITH_OWN_PLACE.includes(name)),
  )

  function draw(name: TroubleName): Trouble {
    const longestMs = Math.min(TROUBLES[name].longestMs, longestTroubleMs)
    const forMs = longestMs && SHORTEST_TROUBLE_MS + dice.below(longestMs - SHORTEST_TROUBLE_MS)
    return { atMs: dice.below(lengthMs - forMs), who: dice.pick(PEOPLE), name, forMs, roll: dice.below(1000) }
  }

  if (isWanted('release')) troubles.push(draw('release'))
  while (troubles.length < count) {
    const name = nextName()
    const places = Array.from({ length: TRIES_FOR_A_PLACE }, () => draw(name))
    const free = places.find((one) => troubles.every((other) => !isInTheWay(one, other) && !isInTheWay(other, one)))
    if (free) troubles.push(free)
  }
  return inTime(troubles)
}

function planSlowLines(dice: Dice, acts: Act[], { slowLines, longestTroubleMs }: DaySize): Trouble[] {
  const nextSpeech = dice.deck(acts.filter(({ intent }) => intent === 'hold' || intent === 'call'))
  return Array.from({ length: slowLines }, () => {
    const { atMs, who } = nextSpeech()
    const forMs = longestTroubleMs / 3 + dice.below((2 * longestTroubleMs) / 3)
    return { atMs, who, name: 'slow line', forMs, roll: dice.below(1000) }
  })
}

/** A browser has one trouble of its own at a time. Those of the service and the line come on top. */
function isInTheWay(first: Trouble, second: Trouble): boolean {
  const [one, other] = [TROUBLES[first.name], TROUBLES[second.name]]
  if (first.who !== second.who || !one.inBrowser || !other.inBrowser) return false
  const overAt = first.atMs + first.forMs + (one.unsettlesStorage && other.reloads ? NO_RELOAD_MS : 0)
  return first.atMs <= second.atMs && second.atMs <= overAt
}

export function inTime<Step extends { atMs: number }>(steps: Step[]): Step[] {
  return steps.toSorted((a, b) => a.atMs - b.atMs)
}

/** A counter, well stirred. */
function diceOf(seed: number) {
  let state = Math.imul(seed, 0x2c9277b5)

  function below(limit: number): number {
    state = (state + 0x9e3779b9) | 0
    let bits = Math.imul(state ^ (state >>> 16), 0x21f0aaad)
    bits = Math.imul(bits ^ (bits >>> 15), 0x735a2d97)
    return Math.floor((((bits ^ (bits >>> 15)) >>> 0) / 2 ** 32) * limit)
  }

  /** Deals every card once before any comes again. */
  function deck<Card>(cards: readonly Card[]): () => Card {
    const left: Card[] = []
    return () => {
      if (left.length === 0) left.push(...cards)
      const [card] = left.splice(below(left.length), 1)
      if (card === undefined) throw new Error('A deck needs cards.')
      return card
    }
  }

  return { below, deck, pick: <Card>(cards: readonly Card[]) => deck(cards)() }
}
