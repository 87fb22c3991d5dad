/** Watching an agent work, and answering it: steps, narration, diffs, questions, background tasks, stopping. */

import { setOnline } from '../cloud/computers'
import type { Script } from '../cloud/turns'
import { proposeStopAll } from '../cloud/work/stop-all'
import { signIn } from './support/account'
import { type Cloud, type Device, expect, stopClock, test } from './support/journey'
import { level } from './support/output-recorder'

/**
 * Reads what is there at this moment, without waiting, and gives an empty list if nothing matches.
 * Wrap it in expect.poll while the page may still change.
 */
const textsOf = ({ page }: Device, selector: string) => page.locator(selector).allTextContents()
/**
 * The name must match exactly, so that "Stop" does not also find "Stop it".
 */
const key = ({ page }: Device, name: string) => page.getByRole('button', { name, exact: true })

/** Sends a line, and waits until its turn has begun on the service. */
async function ask(cloud: Cloud, device: Device, line: string): Promise<void> {
  await device.say(line)
  await cloud.until('text', ({ text }) => text === line)
}

/** Live steps go only to a device that is known to look at the thread. */
async function watch(cloud: Cloud, device: Device, thread: string): Promise<void> {
  await device.open(thread)
  await cloud.until('client_presence', ({ view }) => view === thread)
}

test('a turn goes from its first step to its folded summary, and to the diff behind it', async ({ cloud, phone }) => {
  const { page } = phone
  // With the service's time frozen the turn moves on by skip, so a step can be seen before the
  // next one takes its place.
  cloud.freeze()
  await watch(cloud, phone, 'agent:atlas')
  await ask(cloud, phone, 'Buy <b>stamps</b>')
  for (const sentence of ['Running a command', 'Reading files (1)', 'Editing files (1)']) {
    await expect.poll(() => textsOf(phone, '.awl-tx')).toEqual([sentence])
    await cloud.skip(700)
  }
  await cloud.skip(300)
  await page.locator('.als', { hasText: 'Done: I added' }).waitFor()

  // From here on every painted frame must show these words exactly once, and at full strength.
  const sightings = await page.evaluateHandle(() => {
    const seen = new Set<string>()
    new ResizeObserver(() => {
      const showing = [...document.querySelectorAll('.als-p, .bubble.cc')].filter((el) =>
        /Done: I/.test(el.textContent),
      )
      // One entry for each state that was painted: "1" is a single element at full strength, "1,1"
      // would be the words shown twice, an empty string their absence, and a fraction a fade. The
      // set must end up holding "1" alone.
      seen.add(showing.map((el) => getComputedStyle(el).opacity).join())
    }).observe(pulse())
    return seen

    /** Changes its size in every frame, which is reported after all scripts of that frame and before its paint. */
    function pulse() {
      const el = document.body.appendChild(document.createElement('i'))
      // Taken out of the layout, so that its changing width does not move what is being watched.
      el.style.position = 'fixed'
      el.animate({ width: ['0', '1000px'] }, { duration: 1000, iterations: Number.POSITIVE_INFINITY })
      return el
    }
  })
  // The history is held back while the words are selected, and let go afterwards. Its arrival must
  // not redraw the bubble, as that would lose the selection.
  const historyComes = cloud.faults.hold('history')
  await cloud.skip(1000)
  await phone.bubble('Done: I added').selectText()
  await page.locator('.awl').waitFor({ state: 'detached' })
  const selected = await page.evaluate(() => String(getSelection()))
  historyComes()

  await page.getByRole('button', { name: 'Ran commands (1), read files (1)' }).waitFor()
  expect(await page.evaluate(() => String(getSelection()))).toBe(selected)
  await page.locator('.wk-sum .wk-h').click()
  expect(await textsOf(phone, '.wk-sum .wk-tx')).toEqual(['Run git status', 'Read NOTES.md'])
  expect(await sightings.evaluate((seen) => [...seen])).toEqual(['1'])

  await key(phone, 'NOTES.md · See what changed').click()
  await expect
    .poll(() => textsOf(phone, '.wkd-l'))
    .toEqual(['@@ −1,2 +1,3 @@', '11# Notes', '22', '3+- Buy <b>stamps</b>'])
  await phone.context.grantPermissions(['clipboard-read', 'clipboard-write'])
  await key(phone, 'Copy').click()
  await expect
    .poll(() => page.evaluate(() => navigator.clipboard.readText()))
    .toContain('+++ b/NOTES.md\n@@ -1,2 +1,3 @@')
  // What is selected there is pasted without our colours and line numbers.
  await page.getByText('Buy <b>stamps</b>').last().selectText()
  await page.keyboard.press('ControlOrMeta+c')
  const copied = () =>
    page.evaluate(async () => {
      // The types are read as well, since a text/html entry beside the plain text would bring the
      // colours along when pasted.
      const [item] = await navigator.clipboard.read()
      return [item?.types, await navigator.clipboard.readText()]
    })
  await expect.poll(copied).toEqual([['text/plain'], '- Buy <b>stamps</b>'])
  await page.keyboard.press('Escape')

  // Without diffOk the row must stop being a link to its diff. The summary that the reader opened
  // has to stay open through that redraw.
  cloud.changeAgent('atlas', { diffOk: undefined })
  await page.locator('.wk-f:not(.wk-dl)').waitFor()
  expect(await page.locator('.wk-sum.open').count()).toBe(1)
})

test('a reader who scrolled up stays where they are while an agent works below', async ({ cloud, desktop }) => {
  const { page } = desktop
  cloud.freeze()
  // The messages get times one millisecond apart, so their order is fixed, and the build below can
  // be given an end that falls among the first of them.
  const early = cloud.me.clock.now()
  for (let n = 1; n <= 40; n++) cloud.say('agent:atlas', { text: `Message ${n}.`, ts: early + n })
  await watch(cloud, desktop, 'agent:atlas')
  await desktop.bubble('Message 1.').waitFor()
  await desktop.bubble('Message 20.').evaluate((el) => el.scrollIntoView({ block: 'center' }))
  await desktop.bubble('Message 20.').selectText()
  await page.locator('#jumpbtm:visible').waitFor()
  // Both the height on the screen and the selection are compared, so a jump and a redraw of the
  // bubble are each noticed.
  const place = () =>
    desktop.bubble('Message 20.').evaluate((el) => [el.getBoundingClientRect().top, String(getSelection()).trim()])
  const before = await place()

  // It ended at the time of Message 3, so its line is added above the reader, while the agent's
  // words grow below. Neither may move Message 20.
  cloud.background({ agentId: 'atlas', kind: 'cmd', name: 'Old build', state: 'done', endAt: early + 3 })
  cloud.chore('agent:atlas', 'Tidy up', async (turn) => {
    // The step is shown by its desc, trimmed, and not by its label: "Looking around" is expected
    // further down.
    turn.use({ name: 'Bash', label: 'Running ls', input: { cmd: 'ls', desc: ' Looking around ' } })
    await turn.narrate('All is tidy now.', 400)
    turn.say('All is tidy now.')
  })
  // Four words in 400 ms make one word every 100 ms, so after 300 ms "All is tidy" is showing. The
  // next skip goes past the end, and the message takes the place of the live words.
  await cloud.skip(300)
  await expect
    .poll(() => textsOf(desktop, '.hs-endline, .als, .awl-tx'))
    .toEqual(['Background commands completed (1)›', 'All is tidy', 'Looking around'])
  expect(await place()).toEqual(before)
  await cloud.skip(300)
  await desktop.bubble('All is tidy now.').waitFor()
  expect([await place(), await textsOf(desktop, '.als')]).toEqual([before, []])
})

// In these rows first is the number of lines in the first passage, unread the number of words not
// yet shown when the reader scrolls up, and news what the jump button must count in the end. It
// counts 1 where the message brings words that were not seen live. An apartMs of 0 still means two
// messages; leaving it out means one.
test.for([
  { how: 'asked', unread: 0, news: '0' },
  { how: 'asked, in two passages', first: 10, unread: 0, news: '0' },
  { how: 'asked, in two messages at once', first: 10, apartMs: 0, unread: 0, news: '0' },
  { how: 'asked, in one message after the other', first: 10, apartMs: 5000, unread: 0, news: '0' },
  { how: 'asked, and it is spoken', spoken: true, unread: 0, news: '0' },
  { how: 'asked, and the message goes on where the live words were cut', more: ' And more.', unread: 0, news: '1' },
  { how: 'by itself', unread: 80, news: '1' },
])('who reads what an agent writes ($how) keeps their line when it is complete', async (reader, { cloud, phone }) => {
  const { page } = phone
  cloud.freeze()
  const early = cloud.me.clock.now()
  for (let n = 1; n <= 20; n++) cloud.say('agent:atlas', { text: `Message ${n}.`, ts: early + n })
  await watch(cloud, phone, 'agent:atlas')
  const lines = Array.from({ length: 60 }, (_, n) => `Line ${n} of the report tells what was found there.`)
  const report = lines.join('\n\n')
  // Counts what lies between spaces. A paragraph break holds no space, so it joins the last word
  // of a line to the first of the next: 60 lines of ten words count as 541, not 600.
  const words = report.split(' ').length
  const passages = (reader.first ? [lines.slice(0, reader.first), lines.slice(reader.first)] : [lines]).map((part) =>
    part.join('\n\n'),
  )
  const sentences = lines.map((line) => ({ text: `${line}\n\n`, sound: level(0, 50) }))
  const write: Script = async (turn) => {
    turn.use({ name: 'Bash', label: 'Running ls', input: { cmd: 'ls' } })
    for (const passage of passages) await turn.narrate(passage, 10 * passage.split(' ').length)
    // Keeps the live words standing after the last of them, so that the reader can scroll up
    // before the message replaces them.
    await turn.pause(1000)
    if (reader.spoken) return turn.speak({ sentences })
    if (reader.apartMs === undefined) return turn.say(report + (reader.more ?? ''))
    for (const passage of passages) {
      turn.say(passage, { interim: 1 })
      await turn.pause(reader.apartMs)
    }
  }
  // The wording of how steers the test: a row that starts with "asked" gets its turn from a line
  // sent on the phone, the others from a chore.
  if (reader.how.startsWith('asked')) {
    cloud.script(write)
    await ask(cloud, phone, 'Report')
  } else cloud.chore('agent:atlas', 'Report', write)
  const read = report.split(' ', words - reader.unread)
  // A word takes 10 ms. Cutting the report in two adds one to the count, because the word that
  // spanned the break becomes two: 91 and 451 make 542, so 5420 ms. With 80 words unread it is 461
  // words and 4610 ms.
  await cloud.skip(10 * (read.length + passages.length - 1))
  await expect.poll(() => textsOf(phone, '.als')).toEqual([read.join(' ').replaceAll('\n', '')])
  await page.locator('.als').evaluate((words) => words.scrollIntoView({ block: 'end' }))
  await page.locator('#log').evaluate((log) => log.scrollBy(0, -1500))
  await page.locator('#jumpbtm.show').waitFor()
  const place = () =>
    page.getByText(/^Line 20 of/).evaluateAll((lines) => lines.map((line) => line.getBoundingClientRect().top))
  const before = await place()

  // Long enough for the slowest row, whose second message comes 1000 + 5000 ms after the last live
  // word.
  await cloud.skip(10_000)
  await phone.bubble('Line 59 of').waitFor()
  await expect.poll(() => textsOf(phone, '.als')).toEqual([])
  await expect.poll(() => textsOf(phone, '#jumpbtm')).toEqual([reader.news])
  const pxMoved = (await place()).map((top, at) => Math.abs(top - Number(before[at])))
  expect(pxMoved.map((px) => px < 1)).toEqual([true])
})

test('an agent whose computer falls asleep is not said to work, and goes on when that wakes', async ({
  cloud,
  phone,
  desktop,
}) => {
  const step = ({ page }: Device) => page.locator('.awl-tx').allTextContents()
  const studio = cloud.me.computers.find(({ computerId }) => computerId === 'studio')
  if (!studio) throw new Error('There is no Studio')
  cloud.freeze()
  await Promise.all([watch(cloud, phone, 'agent:atlas'), watch(cloud, desktop, 'agent:atlas')])
  await ask(cloud, phone, 'Buy stamps')
  for (const device of [phone, desktop]) await expect.poll(() => step(device)).toEqual(['Running a command'])

  setOnline(cloud.me, studio, false)
  for (const device of [phone, desktop]) {
    await expect.poll(device.status).toMatch(/This computer went offline/)
    expect(await step(device)).toEqual([])
  }
  // A minute is far more than the whole turn needs. That the same first step shows again
  // afterwards means the work stood still while the computer slept.
  await cloud.skip(60_000)
  setOnline(cloud.me, studio, true)
  for (const device of [phone, desktop]) await expect.poll(() => step(device)).toEqual(['Running a command'])
  await cloud.skip(10_000)
  for (const device of [phone, desktop]) await device.bubble('Done: I added').waitFor()
  await expect.poll(phone.status).toBe('')
})

test('a question is answered on one device, and gone on the other', async ({ cloud, phone, desktop }) => {
  // The promise settles with the answer, so it is kept here and awaited after the click. The
  // second question waits behind the first, which is why the devices say "1 more waiting".
  const first = cloud.ask('May I delete <all>?\nrm -r build')
  const second = cloud.ask('Please sign in', 'handoff')
  for (const device of [phone, desktop]) {
    await expect
      .poll(() => textsOf(device, '.ah-tag, .ah-more, .ah-line'))
      .toEqual(['Needs you', '1 more waiting', 'May I delete <all>?', 'rm -r build'])
  }
  await key(phone, 'Allow').click()
  expect(await first).toBe(true)
  await expect.poll(() => textsOf(desktop, '.ah-handoff .ah-btn')).toEqual(['Skip it', "I've done it"])

  await key(desktop, 'Skip it').click()
  // Two decisions for two questions: a device on which a question merely goes away must not send
  // one of its own.
  expect([await second, cloud.journal.frames('ultra_human_decision').length]).toEqual([false, 2])
  await phone.page.locator('#askhuman').waitFor({ state: 'hidden' })
})

test('an "Allow" that a dead line took does not pass for given: the question is there again', async ({
  cloud,
  device,
}) => {
  const phone = await device({ fakeClock: true })
  await phone.connected()
  // Stays open through the first "Allow", which never reaches the service, and is settled by the
  // second.
  const answer = cloud.ask('May I?')
  await key(phone, 'Allow').waitFor()
  cloud.faults.halfOpen()
  await key(phone, 'Allow').click()
  await phone.page.locator('#askhuman').waitFor({ state: 'hidden' })
  // The question goes away at once on the click. Only when the page's own clock has run on without
  // word from the service does the phone admit the failure and bring the question back.
  await phone.page.clock.runFor(5000)
  await phone.page.locator('#status-error', { hasText: 'this didn’t send' }).waitFor()
  await key(phone, 'Allow').click()
  expect(await answer).toBe(true)
})

test('whoever answers an agent in the middle of a word goes on with that word', async ({ cloud, desktop }) => {
  const { page } = desktop
  const answerInBetween = async () => {
    const asked = cloud.ask('May I?')
    // As soon as it can be heard.
    await page.locator('.ah-btn:not([aria-disabled])', { hasText: 'Deny' }).click()
    expect(await asked).toBe(false)
    await page.locator('#askhuman').waitFor({ state: 'hidden' })
  }
  // The keyboard types into whatever has the focus. "Nora" comes out only if the name field gets
  // it back with the caret behind "No"; a lost focus or a selected text would give something else.
  await desktop.row('agent:nova').press('F2')
  await page.keyboard.type('No')
  await answerInBetween()
  await page.keyboard.type('ra')
  await page.keyboard.press('Enter')
  await expect.poll(() => desktop.row('agent:nova').textContent()).toContain('Nora')
  // One frame, so the half-typed "No" was not saved when the question took the focus.
  expect(cloud.journal.frames('set_agent_name')).toHaveLength(1)

  await desktop.open('agent:atlas')
  await page.click('#modelchip')
  await page.fill('#modelmenu input', 'claude-')
  await answerInBetween()
  await page.keyboard.type('next')
  expect(await page.inputValue('#modelmenu input')).toBe('claude-next')
})

// The second entry is the name of the button, and the third brings it up without waiting for an
// answer to it.
test.for<[what: string, key: string, ask: (cloud: Cloud, phone: Device) => unknown]>([
  ['A question', 'Allow', (cloud) => void cloud.ask('May I?')],
  ['A stop of everything', 'Confirm stop', ({ me }) => proposeStopAll(me)],
  [
    'The key that stops a task',
    'Stop it',
    ({ me, faults }) =>
      faults.send({ type: 'dispatch_live', reqId: 'r', task: 'Figures', state: 'running', at: me.clock.now() }),
  ],
  [
    'A link into another account',
    'Sign in',
    (cloud, { page }) =>
      page.evaluate((token) => location.assign(`#auth_token=${token}`), cloud.token(cloud.account())),
  ],
])('%s takes no tap and no key that was meant for something else', async ([, name, ask], { cloud, device }) => {
  const phone = await device({ fakeClock: true })
  const { page } = phone
  cloud.background({ agentId: 'juno', kind: 'team', name: 'Figures' })
  await phone.open('assistant')
  // The page's time stands still from here, so the inputs below arrive in the very moment the
  // button appears.
  await stopClock(phone)
  await ask(cloud, phone)
  // Force skips Playwright's own wait for a button that is enabled; without it the click would be
  // held back until it is allowed, and would prove nothing.
  await key(phone, name).click({ force: true })
  await key(phone, name).press('Enter')
  await page.keyboard.press('Escape')
  await page.clock.runFor(600)
  // After 600 ms the button is still there and now takes input, so neither the early click nor
  // Enter nor Escape was acted upon. The same click, without force, then works.
  expect(await key(phone, name).isEnabled()).toBe(true)

  await key(phone, name).click()
  await key(phone, name).waitFor({ state: 'hidden' })
})

test('a background team is looked into and stopped', async ({ cloud, phone }) => {
  const { page } = phone
  cloud.freeze()
  cloud.life(true)
  await cloud.skip(36_000)
  await expect.poll(() => phone.row('agent:juno').textContent()).toMatch(/Working|background/i)
  await phone.open('agent:juno')
  await page.locator('#helperstrip', { hasText: 'Background tasks · 1 running' }).click()
  await page.getByRole('button', { name: /Monthly figures/ }).click()
  await page.getByRole('button', { name: /Add up the sheets 1\/2/ }).click()
  await page.getByRole('button', { name: /Orders Completed 30s/ }).click()
  expect(await textsOf(phone, '.hs-said')).toEqual(['132 orders, worth 8,460 in all.'])

  // While the new state of the team is held back, the panel knows just that the stop was accepted,
  // and must say "Stopping…" rather than claim the end.
  const snapshotComes = cloud.faults.hold('agent_helper')
  await key(phone, 'Stop').click()
  await cloud.until('helper_stop_result')
  expect(await textsOf(phone, '.hs-h .hs-pill')).toEqual(['Stopping…'])
  snapshotComes()
  await page.getByRole('button', { name: '1 finished' }).waitFor()
  await key(phone, 'Close').click()
  // With nothing left running, the strip and its button go. The stopped team can still be reached
  // from its line in the thread.
  expect(await page.locator('#helperstrip:visible, #hsbtn:visible').count()).toBe(0)

  await key(phone, 'Workflows stopped (1)').click()
  expect(await textsOf(phone, '.hs-h .hs-pill')).toEqual(['Stopped'])
})

test('a task handed to an agent is stopped from its row, on any device', async ({ cloud, phone, desktop }) => {
  cloud.freeze()
  await Promise.all([phone.open('assistant'), desktop.open('assistant')])
  await ask(cloud, phone, 'work')
  await phone.page.locator('#hsbtn').click()
  await expect
    .poll(() => textsOf(phone, '.hs-grp, .hs-nm, .hs-pill'))
    .toEqual(['Assistants on your computers · 1', 'Check the prices', 'Running'])
  expect((await textsOf(phone, '.hs-sub'))[0]).toContain('Nova · Studio · Codex')

  // The line goes, and takes the first request along.
  cloud.faults.lose('dispatch_cancel')
  await key(desktop, 'Stop it').click()
  await desktop.page.getByText('Stop request sent').waitFor()
  // The first request was lost, though the desktop said it was sent. After the new connection the
  // key must be there again for a second try.
  cloud.faults.drop(desktop)

  // Holds back the news of the task's end, which would otherwise remove the row before "Stop
  // request sent" can be seen.
  const endComes = cloud.faults.hold('dispatch_live')
  await key(desktop, 'Stop it').click()
  await desktop.page.getByText('Stop request sent').waitFor()
  endComes()
  await desktop.bubble('Nova has stopped').waitFor()
  for (const device of [phone, desktop]) await device.page.locator('.dlive').waitFor({ state: 'detached' })
})

test('stop all is cancelled, runs out, and is confirmed, on a phone three minutes fast', async ({ cloud, device }) => {
  // The service's clock is set back, which makes the phone three minutes fast. That is more than
  // the two minutes after which a confirmation has run out below, so a phone that trusted its own
  // clock would never offer "Confirm stop".
  cloud.faults.clock(-180_000)
  const phone = await device()
  const messages = () => textsOf(phone, '.stop-all-message')
  const team = cloud.background({ agentId: 'juno', kind: 'team', name: 'Figures' })
  cloud.freeze()
  await phone.open('assistant')

  await ask(cloud, phone, 'stop all')
  await key(phone, 'Cancel').click()
  await expect.poll(messages).toEqual(['This stop request was cancelled.'])
  await ask(cloud, phone, 'Stop all')
  await key(phone, 'Confirm stop').waitFor()
  await cloud.skip(120_000)
  await expect.poll(messages).toContain('This confirmation has expired.')
  // Running out is not a consent: the team goes on.
  expect(team.task.state).toBe('running')

  // Adds a handed-out task to the team that still runs, which makes the two in the heading. The
  // request is written in three ways in this test, as capitals must not matter.
  await ask(cloud, phone, 'work')
  await ask(cloud, phone, 'STOP ALL')
  await phone.page.getByRole('heading', { name: 'Stop 2 tasks?' }).waitFor()
  await key(phone, 'Confirm stop').click()
  await expect.poll(messages).toContain('Stopped 2 tasks')
  expect([team.task.state, cloud.me.work.dispatches.size]).toEqual(['stopped', 0])
})

/**
 * The order counts: the table below cuts this list in two at the third entry, and inSight reports
 * what it finds in the same order.
 */
const SIGNS = ['#askhuman', '#helperstrip', '.dlive', '.stop-all-card', '.amsg-card', '#wkdiff']

// The last entry lists the signs that must remain. A restart of the service leaves the last three,
// a reload of the page the first three, a mere reconnect all six, and another person none.
test.for<[string, (cloud: Cloud, phone: Device) => Promise<unknown>, string[]]>([
  ['a reconnect', (cloud) => reconnect(cloud, () => cloud.faults.drop()), SIGNS],
  ['a restart of the service', (cloud) => reconnect(cloud, cloud.faults.restart), SIGNS.slice(3)],
  ['a reload', (cloud, phone) => reconnect(cloud, phone.reload).then(() => reopen(phone)), SIGNS.slice(0, 3)],
  [
    'a change of person',
    (cloud, phone) => reconnect(cloud, () => signInAnother(cloud, phone)).then(() => reopen(phone)),
    [],
  ],
])('what stands after %s', async ([, happen, standing], { cloud, device }) => {
  const phone = await device()
  const inSight = async () => {
    const counts = await Promise.all(SIGNS.map((sign) => phone.page.locator(`${sign}:visible`).count()))
    // A sign that shows twice is listed twice, so a doubled card fails the comparison as a missing
    // one does.
    return SIGNS.flatMap((sign, at) => Array<string>(counts[at] ?? 0).fill(sign))
  }
  cloud.freeze()
  await cloud.until('ask_sync')
  // No edit is stored for u1 in this test, so the panel opens with just its notice. That is
  // enough, since what counts is whether it stays open.
  cloud.say('agent:atlas', { text: 'Edited.', work: { steps: [{ t: 'Edit', a: 'a.ts', u: 'u1' }] } })
  await phone.open('assistant')
  await ask(cloud, phone, 'work')
  await ask(cloud, phone, 'stop all')
  await phone.open('agent:atlas')
  await key(phone, 'a.ts · See what changed').click()
  await phone.page.getByText("can't be found anymore").waitFor()
  await reopen(phone)
  void cloud.ask('May I?')
  // The subject is a marker that is looked for in the phone's stored feed at the end.
  cloud.faults.send({ type: 'agent_message', messageId: 'm', from: 'Atlas', to: 'Nova', subject: 'secret' })
  await expect.poll(inSight).toEqual(SIGNS)

  await happen(cloud, phone)
  await expect.poll(inSight).toEqual(standing)
  // The stored feed must keep the message in the rows where something stands, and lose it when
  // another person signs in. No stored feed at all counts as lost.
  expect((await phone.stored('tamsel_feed'))?.includes('secret') ?? false).toBe(standing.length > 0)
})

test('the feed counts what came unseen, and keeps it over a reload', async ({ cloud, device }) => {
  // Replacing the first "http" turns http into ws, and would turn https into wss.
  const local = JSON.stringify({
    mode: 'local',
    token: cloud.token(),
    endpoint: `${cloud.url.replace('http', 'ws')}/ws`,
  })
  cloud.me.feed = [{ state: 'done', title: 'Older', ts: 1000 }]
  const phone = await device({ storage: { ew_backend: local } })
  // Ten unseen entries are the first number that the badge shortens to "9+". The tag in the titles
  // must appear as plain text.
  for (let n = 1; n <= 10; n++)
    cloud.faults.send({ type: 'notify', state: 'error', title: `<i>${n}`, text: 'failed', ts: 2000 + n })
  await expect.poll(() => textsOf(phone, '#feedbadge')).toEqual(['9+'])
  await phone.page.locator('#cosmos-msg').click()
  expect(await textsOf(phone, '#feedbadge')).toEqual([''])

  await phone.reload()
  await phone.page.locator('#cosmos-msg').click()
  const items = await textsOf(phone, '.fbody')
  // Ten that came and the one that was there make eleven, with the newest first.
  expect([items.length, items[0], items.at(-1)]).toEqual([11, '<i>10 · failed', 'Older'])
})

/** Until the service has told the new connection all that stands. */
async function reconnect(cloud: Cloud, cause: () => unknown): Promise<void> {
  await cause()
  await cloud.until('ask_sync')
}

/** Whatever lies over the list. */
async function reopen(phone: Device): Promise<void> {
  await phone.connected()
  // The event is fired on the element itself, where a real click would wait for the panel or
  // question that covers it to go.
  await phone.page.locator('#backtolist').dispatchEvent('click')
  await phone.row('assistant').dispatchEvent('click')
  await phone.page.locator('#log').waitFor()
}

async function signInAnother(cloud: Cloud, phone: Device): Promise<void> {
  // 1008 is WebSocket's code for a policy violation. The phone then lists the account it knows,
  // which is forgotten before the other person signs in.
  cloud.faults.close(1008, 'auth')
  await phone.page.locator('.acct-row:visible').getByText('Forget').click()
  await signIn(phone, cloud.account().email)
}
