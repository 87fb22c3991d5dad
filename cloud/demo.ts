/** The service as a newcomer meets it: every account comes furnished, and its agents have a life of their own. */

import { GREETING } from './assistant'
import { demoComputers } from './demo/cast'
import { startLife } from './demo/life'
import { furnishLists } from './demo/lists'
import { AGENT_SKILLS, ASSISTANT_SKILLS } from './demo/skills'
import { createService, type Service } from './service'
import { type Account, ASSISTANT, addEntry, agentsOf, DEMO, demoAccount, threadOfAgent, threadsOf } from './store'

/** No secret at all, so that the demo account stays signed in from one run to the next. */
const DEMO_SECRET = 'uvra-demo'
const DEMO_CODE = '123456'
const MINUTE_MS = 60_000

export const SIGN_IN_HINT = `Sign in as ${DEMO.email} with the password ${DEMO.password}, or tap Continue with Google.`

/** Agent and first words, oldest first. */
const INTRODUCTIONS = [
  ['otto', 'My sign-in has expired. The key above signs me in again.'],
  [
    'juno',
    'I keep the books on the Office computer, with a team that works in the background. Now and then the computer drops off the network; it always comes back.',
  ],
  ['iris', 'I look after the photos. Write to me, and I will ask you before I delete anything.'],
  ['nova', 'I am free. Send me two lines in a row, and the second waits its turn.'],
  ['atlas', 'I build the web site. Send me two lines in a row, and I answer both at once.'],
] as const

export function createDemo(print: (line: string) => void, appDir?: string): Service {
  const service = createService({
    appDir,
    secret: DEMO_SECRET,
    makeCode: () => DEMO_CODE,
    onMail: ({ to, code, link }) =>
      print(`Mail to ${to}: ${code ? `your code is ${code}` : `reset your password at ${link}`}`),
    onCrash: ({ reason }) => print(`The app reported a crash: ${JSON.stringify(reason)}`),
    furnish,
    onConnect: startLife,
  })
  demoAccount(service)
  return service
}

function furnish(account: Account): void {
  const now = account.clock.now()
  account.computers = demoComputers(now)
  account.dashboardExtras.master = { id: ASSISTANT, online: true, skills: ASSISTANT_SKILLS }
  for (const agent of agentsOf(account)) agent.skills = AGENT_SKILLS
  furnishLists(account)
  // A browser that still holds the last run's chat drops it, instead of mixing the two.
  for (const thread of threadsOf(account)) account.resetEpochs[thread] = Math.floor(now / 1000)

  INTRODUCTIONS.forEach(([agentId, text], index) => {
    const ts = now - (INTRODUCTIONS.length - index) * MINUTE_MS
    addEntry(account, threadOfAgent({ agentId }), { text, ts, delivered: true })
  })
  addEntry(account, ASSISTANT, { text: GREETING })
}
