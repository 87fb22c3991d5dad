/**
 * Puts what an agent said on the way among the steps of its finished work, without letting it count as a step.
 * Shared with the desktop app.
 */

import { asList, asNumber, asRecord, asText } from '@/util/read'
import { ActivityHumanize, type StepEntry, type WorkView } from './activity-humanize'
import { createWording } from './wording'

const SAY = 'say'

const { say, useT } = createWording({ 'ahz.say_head': '过程 · {n} 条说明' })

export const WorkSay = { view, split, useT, SAY }
Object.assign(globalThis, { WorkSay })

function view(record: unknown, codeChecks?: unknown): WorkView | null {
  const { work, says } = split(record)
  const answer = ActivityHumanize.workView(work, codeChecks)
  if (says.length === 0) return answer

  const said = says
    .sort((a, b) => a.at - b.at)
    .map(({ x, at }): StepEntry => ({ text: x, full: x, at, clock: ActivityHumanize.clockText(at), say: true }))
  const sum = answer?.sum
    ? { text: answer.sum.text, steps: merge(answer.sum.steps, said) }
    : { text: say('ahz.say_head', { n: said.length }), steps: said }
  return { edits: null, ...answer, sum, lastAt: Math.max(answer?.lastAt ?? 0, said.at(-1)?.at ?? 0) }
}

/** The record without its words, and the words that are not blank. */
function split(work: unknown): { work: unknown; says: { x: string; at: number }[] } {
  const steps = asList(asRecord(work).steps)
  const isSay = (step: unknown) => asRecord(step).t === SAY
  if (!steps.some(isSay)) return { work, says: [] }
  const says = steps
    .filter(isSay)
    .map(asRecord)
    .map(({ x, at }) => ({ x: asText(x), at: asNumber(at) ?? 0 }))
    .filter(({ x }) => x.trim())
  return { work: { ...asRecord(work), steps: steps.filter((step) => !isSay(step)) }, says }
}

function merge(steps: StepEntry[], said: StepEntry[]): StepEntry[] {
  const merged = [...steps]
  for (const entry of said) {
    const later = entry.at ? merged.findIndex(({ at }) => at > entry.at) : -1
    merged.splice(later < 0 ? merged.length : later, 0, entry)
  }
  return merged
}
