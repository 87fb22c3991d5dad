/** The demo's longer pieces of work: one for each thing that an agent can do while somebody watches. */

import type { AgentRow, HelperLane } from '@/wire/types'
import { type Account, agentsOf, nameOfAgent, threadOfAgent } from '../store'
import { startChore } from '../turns'
import type { Tool, Turn } from '../turns/turn'
import { startBackground } from '../work/background'
import { dispatch } from '../work/dispatches'
import { rewrite } from '../work/edits'
import { type Letter, notify, sendLetter } from '../work/news'
import { ask } from '../work/questions'
import { proposeStopAll } from '../work/stop-all'
import { SITE, SITE_CHORES, type SiteChore } from './site'
import { edit, read, run } from './wording'

const WRITING_MS = 2500

const LETTER: Letter = {
  subject: 'New headline',
  preview: 'The shop may want the same one.',
  greeting: 'Thanks, Atlas. I like it.',
}

const TEAM_PHASES = ['Add up the sheets', 'Check the totals']
const TEAM_LANES = [
  { l: 'Orders', p: 0, sec: [0, 30], r: '132 orders, worth 8,460 in all.' },
  { l: 'Refunds', p: 0, sec: [0, 45], r: '2 refunds, both for broken frames.' },
  { l: 'Against the bank', p: 1, sec: [45, 75], r: 'Every payment has its order.' },
  { l: 'Against last month', p: 1, sec: [45, 90], r: 'Up by a tenth. Nothing looks odd.' },
]
const TEAM_TICK_SEC = 15
const TEAM_SEC = 90

/** Atlas, in 25 seconds: reads, says what it will do, edits, checks, and reports. */
export async function tendSite(turn: Turn, chore: SiteChore): Promise<void> {
  const { account, agent } = turn
  if (!agent) return
  if (chore === SITE_CHORES[0]) for (const path in SITE) account.work.texts.delete(`${agent.cwd}/${path}`)

  await work(turn, 6000, [...new Set(chore.edits.map(([path]) => path))].map(read))
  await turn.narrate(chore.plan, WRITING_MS)
  turn.say(chore.plan, { interim: 1 })
  for (const [path, old, fresh] of chore.edits) {
    await work(turn, 9000 / chore.edits.length, [
      rewrite(turn, path, (text) => text.replaceAll(old, fresh), SITE[path]),
    ])
  }
  await work(turn, 5000, [run(chore.check)])
  await turn.narrate(chore.report, WRITING_MS)
  const report = { ran: true, scannedFiles: 2, touchedOnly: true, limit: 500, oversized: [] }
  turn.say(chore.report, { codeChecks: { reports: [{ report }] } })

  notify(account, { state: 'done', title: chore.task, text: chore.report, source: nameOfAgent(account, agent) })
}

export function writeToNova(account: Account): void {
  const [atlas, nova] = [agentNamed(account, 'atlas'), agentNamed(account, 'nova')]
  if (atlas && nova) sendLetter(account, atlas, nova, LETTER)
}

/** Iris sorts for 20 seconds, and then needs a yes or a no. */
export async function sortPhotos(turn: Turn): Promise<void> {
  const albums = () => '{\n  "Lake": 21,\n  "Birches": 15,\n  "Harbour": 12\n}\n'
  await work(turn, 20_000, [run('ls winter'), read('albums.json'), rewrite(turn, 'albums.json', albums, '{}\n')])
  turn.say(`I sorted 48 winter photos into three albums. ${await offerToDelete(turn)}`)
}

/** Gives the sentence that says how it went. */
export async function offerToDelete(turn: Turn): Promise<string> {
  const { account, agent, signal } = turn
  if (!agent) return ''
  const command = 'rm -r winter/blurred'
  const question = `“${nameOfAgent(account, agent)}” wants to delete a folder on Studio\n${command}\n14 photos, none of them sharp`
  if (!(await ask(account, threadOfAgent(agent), question, undefined, signal)))
    return 'The blurred ones stay where they are.'
  await work(turn, 1500, [run(command)])
  return 'The 14 blurred ones are deleted, as you allowed.'
}

/** Juno's team: four lanes in two phases. Nothing new begins while the last one runs. */
export function startTeam(account: Account, { agentId }: AgentRow): void {
  if (account.work.background.some(({ task, signal }) => task.agentId === agentId && !signal.aborted)) return
  const startAt = account.clock.now()
  const team = startBackground(account, { agentId, kind: 'team', name: 'Monthly figures', ...teamAt(startAt, 0) })
  for (let sec = TEAM_TICK_SEC; sec <= TEAM_SEC; sec += TEAM_TICK_SEC) {
    account.clock.after(sec * 1000, () => team.update(teamAt(startAt, sec)), team.signal)
  }
}

/** The assistant's "work". */
export function handToNova({ account, say }: Turn): void {
  const nova = agentNamed(account, 'nova')
  const order = { task: 'Check the prices', words: 'Compare the shop’s prices with the price list.', work: checkPrices }
  if (!nova?.online || nova.busy) {
    say('Nova cannot take a task just now. Try again in a moment.')
    return
  }
  say('I am handing it to Nova, who needs half a minute. Watch it in Nova’s chat, stop it here, or type **stop all**.')
  dispatch(account, nova, order)
}

/** The assistant's "letter". */
export function haveLetterWritten({ account, say }: Turn): void {
  writeToNova(account)
  say('Atlas has written to Nova. You see such letters wherever you are.')
}

/** The assistant's "question". */
export function haveQuestionAsked({ account, say }: Turn): void {
  const iris = agentNamed(account, 'iris')
  if (!iris?.online || iris.busy) {
    say('Iris is busy just now. Try again in a moment.')
    return
  }
  say('Iris needs your word on something: see above. Without it she leaves things as they are.')
  startChore(account, threadOfAgent(iris), 'Tidy up the photos', async (turn) => turn.say(await offerToDelete(turn)))
}

/** The assistant's "stop all". */
export function offerToStopAll({ account, say }: Turn): void {
  say(proposeStopAll(account) ? 'This is what is running.' : 'Nothing is running. Type **work** to start something.')
}

async function checkPrices(turn: Turn): Promise<string> {
  await work(turn, 28_000, [read('prices.csv'), run('npm run compare'), edit('products.json', 3, 3), run('npm test')])
  const report = 'Three prices were out of date, and now match the list.'
  await turn.narrate(report, WRITING_MS)
  return report
}

async function work(turn: Turn, ms: number, tools: Tool[]): Promise<void> {
  for (const tool of tools) {
    turn.use(tool)
    await turn.pause(ms / tools.length)
  }
}

function teamAt(startAt: number, now: number) {
  const lanes = TEAM_LANES.map(({ l, p, r, sec: [from = 0, to = 0] }, i): HelperLane => {
    if (now < from) return { i, l, p, st: 'queued' }
    const begun = { i, l, p, startAt: startAt + from * 1000 }
    return now < to ? { ...begun, st: 'running' } : { ...begun, st: 'done', endAt: startAt + to * 1000, r }
  })
  const phases = TEAM_PHASES.map((t, i) => {
    const own = lanes.filter(({ p }) => p === i)
    return { i, t, n: own.length, d: own.filter(({ st }) => st === 'done').length }
  })
  return { state: now < TEAM_SEC ? 'running' : 'done', lanes, lanesTotal: lanes.length, phases } as const
}

function agentNamed(account: Account, name: string): AgentRow | undefined {
  return agentsOf(account).find(({ agentId }) => agentId === name)
}
