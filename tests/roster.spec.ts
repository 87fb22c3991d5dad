/** The home list and the chat header: who is there, what they do, and what happens when they or the line go away. */

import { setOnline } from '../cloud/computers'
import { dashboardOf } from '../cloud/dashboard'
import { type Cloud, type Device, expect, test, watchPage } from './support/journey'

/**
 * Rows, open() and cloud.texts() take thread ids with the "agent:" prefix, while changeAgent() and
 * the data-ren buttons take the bare agent id, "atlas". The assistant's thread is plainly
 * "assistant", without a prefix.
 */
const ATLAS = 'agent:atlas'
const REVOKE = '/auth/revoke-computer'

/**
 * Reads what is in the page at this moment, in the order of the page, and waits for nothing. A
 * name that is still on its way therefore needs expect.poll around it.
 */
const names = ({ page }: Device) => page.locator('#chatlist .nmtxt').allTextContents()
/**
 * Waits until the row exists, but not until its words change, so a check after a change in the
 * cloud has to be polled.
 */
const says = ({ row }: Device, thread: string) => row(thread).locator('.chatrow-sub').textContent()
const title = ({ page }: Device) => page.textContent('#brainname')
const screen = ({ page }: Device) => page.getAttribute('body', 'data-screen')

/** How everything moves that moves without an end. Smoothly would mean sixty pictures a second, for hours. */
const endlessMotion = ({ page }: Device) =>
  page.evaluate(() => {
    // getAnimations() also covers running CSS transitions, whose iterations are finite and which
    // the filter therefore drops. An animation without an effect gives undefined there and drops
    // out, too.
    const effects = document.getAnimations().map(({ effect }) => effect)
    const endless = effects.filter((effect) => effect?.getComputedTiming().iterations === Infinity)
    // The easing of the first keyframe stands for the whole animation. An endless effect of
    // another class yields false, which no expected easing equals, so it would still make the
    // check fail.
    return endless.map((effect) => effect instanceof KeyframeEffect && effect.getKeyframes()[0]?.easing)
  })

/**
 * Returns the entry itself and no copy, so whoever assigns to its agents changes the account that
 * it was found in. An unknown id throws here, which is easier to read than a later failure on
 * undefined.
 */
function computer(cloud: Cloud, computerId: string) {
  const found = cloud.me.computers.find((one) => one.computerId === computerId)
  if (!found) throw new Error(`There is no computer "${computerId}".`)
  return found
}

test('each row says what its agent is at, and follows it', async ({ phone, cloud }) => {
  cloud.changeAgent('atlas', { busy: true })
  cloud.changeAgent('juno', { quota: { fiveHour: { util: 100 } } })
  // Two messages, because the first one may arrive as part of the first sync. Only the second is
  // sure to count as new and turn the row to "Done · new reply".
  cloud.say('agent:nova', 'The first sync of an empty device marks nothing.')
  cloud.say('agent:nova', 'The shop is ready.')
  // All rows are compared as one list, so a state that slipped to a neighbouring row fails just as
  // a wrong state does.
  await expect
    .poll(() => phone.page.locator('.chatrow-sub').allTextContents())
    .toEqual([
      'your AI master',
      'Working · site',
      'Done · new reply · shop',
      'Idle · photos',
      'Out of quota · books',
      'Login expired · archive',
    ])

  // Opening the thread is what reads the reply, so "Done" becomes "Idle". The row keeps
  // aria-current after the way back, since the thread stays the chosen one behind the list.
  await phone.open('agent:nova')
  await phone.backToList()
  expect([await says(phone, 'agent:nova'), await phone.row('agent:nova').getAttribute('aria-current')]).toEqual([
    'Idle · shop',
    'true',
  ])

  // The frame that would have said so is never sent: the snapshot alone ends the work.
  cloud.changeAgent('atlas', { busy: false })
  await expect.poll(() => says(phone, ATLAS)).toBe('Idle · site')
})

// The empty string is the agent that is stopped before it has said a word; the other had spoken
// already and so leaves something to read.
test.for(['', 'Let me look first.'])(
  'an agent that was stopped after saying "%s" is called done nowhere',
  async (words, { cloud, device, desktop, phone }) => {
    cloud.say('assistant', 'Something that each device has.')
    // This device misses the whole turn and its end. What it shows later can come only from what
    // it is told once it is back.
    const away = await device()
    await away.setOffline(true)
    cloud.script(async (turn) => {
      // Only "a long task" hangs. Any other text ends at once with words, which the last part of
      // the test needs for a reply that really is done.
      if (turn.text !== 'a long task') return turn.say('All of it is done.')
      turn.use({ name: 'Read', label: 'Reading', input: { path: 'NOTES.md' } })
      if (words) turn.say(words)
      // A second tool comes after the words, so the agent is stopped in the middle of work and its
      // words are not the end of a turn.
      turn.use({ name: 'Read', label: 'Reading', input: { path: 'README.md' } })
      await turn.pause(60_000)
    })
    // It looks at another thread, where a reply by Atlas would be announced by a toast. In Atlas'
    // own thread there would be nothing to announce.
    const reader = await device()
    await reader.open('agent:nova')
    await desktop.open(ATLAS)
    await desktop.say('a long task')
    // Stop must meet a running turn. Without this wait the button might not be there yet, or the
    // phone might never have shown the work that has to end.
    await expect.poll(() => says(phone, ATLAS)).toMatch(/^Working/)
    await desktop.page.getByRole('button', { name: 'Stop' }).click()
    await cloud.until('agent_done')

    const unread = ({ row }: Device) => row(ATLAS).getByLabel('New reply').count()
    const rowOf = async (its: Device) => [await says(its, ATLAS), await unread(its)]
    // An unread mark and the word "Done" are two things: with "Let me look first." the row has one
    // mark and still reads "Idle · site"; with "" it has no mark at all.
    const stopped = ['Idle · site', words ? 1 : 0]
    // Three ways lead to the same row: the phone sees the stop live, the other device learns of it
    // when it reconnects, and the reloaded phone starts from what it kept and what it is sent.
    await expect.poll(() => rowOf(phone)).toEqual(stopped)
    await away.setOffline(false)
    await away.connected()
    await expect.poll(() => rowOf(away)).toEqual(stopped)
    await phone.reload()
    await phone.connected()
    await expect.poll(() => rowOf(phone)).toEqual(stopped)

    // Read only after the other devices have settled, which leaves a wrong toast time to show.
    expect(await reader.toast()).toBe('')
    // The counterpart: a turn that ends by itself does bring the toast and "Done". Without it, the
    // empty toast above would also pass if no toast ever came.
    await desktop.say('a short one')
    await expect.poll(reader.toast).toMatch(/Atlas.* replied/)
    for (const its of [phone, away]) await expect.poll(() => rowOf(its)).toEqual(['Done · new reply · site', 1])
    await phone.reload()
    await phone.connected()
    await expect.poll(() => rowOf(phone)).toEqual(['Done · new reply · site', 1])
  },
)

test('on a slow reconnect, too, nobody hears that an agent replied that was stopped', async ({
  cloud,
  device,
  desktop,
}) => {
  const phone = await device({ fakeClock: true })
  await phone.open('agent:nova')
  await phone.setOffline(true)
  cloud.script(async (turn) => {
    turn.say('Let me look first.')
    await turn.pause(60_000)
  })
  await desktop.open(ATLAS)
  await desktop.say('a long task')
  await desktop.page.getByRole('button', { name: 'Stop' }).click()
  await cloud.until('agent_done')

  // Only this phone's dashboard is held back. It gets the messages that it missed, but not yet the
  // news that the agent was stopped and is idle.
  const showDashboard = cloud.faults.hold('dashboard', undefined, phone)
  await phone.setOffline(false)
  // The missed words are marked unread before the dashboard is there. From here on the phone knows
  // of a new message but not how the turn ended, which is when a wrong toast could arise.
  await expect.poll(() => phone.stored('ew_unseen')).toContain(ATLAS)
  await phone.page.clock.runFor(1000)
  showDashboard()
  // Juno's message must be announced, so it marks the end of the wait: once its toast is there,
  // one for Atlas would have had its chance.
  cloud.say('agent:juno', 'News.')
  const toasts: string[] = []
  // push() returns the new length, which is at least 1, so && always goes on to the joined text.
  // Each poll adds a reading, and the check below covers all of them, not just the last.
  await expect.poll(async () => toasts.push(await phone.toast()) && toasts.join()).toMatch(/Juno.* replied/)
  expect(toasts.join()).not.toContain('Atlas')
})

test("a running clock counts on the cloud's time, changes text only, and rests while it is not seen", async ({
  device,
  cloud,
}) => {
  const HOUR_MS = 3_600_000
  // The cloud is an hour ahead of the phone. A start at now + 60 min - 1 min is one minute ago for
  // the cloud but 59 minutes ahead for the phone, so only a clock that allows for the difference
  // shows about 1:00.
  cloud.faults.clock(HOUR_MS)
  const phone = await device({ fakeClock: true })
  cloud.changeAgent('atlas', { busy: true, activity: 'Reading', startedAt: Date.now() + HOUR_MS - 60_000 })
  // Real time passes, too.
  const seconds = async () => {
    // "Working 1:05" gives 60 * 1 + 5 = 65. A row without a time gives NaN, for which each
    // comparison is false, so the poll goes on instead of taking it for zero.
    const [, min, sec] = /^Working (\d+):(\d\d)/.exec(`${await says(phone, ATLAS)}`) ?? []
    return 60 * Number(min) + Number(sec)
  }
  await expect.poll(seconds).toBeGreaterThanOrEqual(60)
  const atFirst = await seconds()
  // The upper bound catches an error of an hour in the other direction, which the lower bound
  // alone would let through.
  expect(atFirst).toBeLessThan(600)

  const changes = await watchPage(phone)
  await phone.page.clock.runFor(10_000)
  expect(await seconds()).toBeGreaterThanOrEqual(atFirst + 10)
  // characterData means that text nodes were changed in place. A childList record would show that
  // elements or text nodes were replaced at each tick.
  expect(new Set(await changes())).toEqual(new Set(['characterData']))
  // Exactly one animation runs without an end, and it moves in five steps instead of being drawn
  // anew for each frame.
  expect(await endlessMotion(phone)).toEqual(['steps(5)'])

  await phone.open(ATLAS)
  expect(await phone.status()).toBe('Reading')
  await phone.page.clock.runFor(1000)
  // Taken a second after the chat was opened, so that a last tick on the way out does not count.
  // From then on the hidden row has to stand still.
  const whenLeft = await says(phone, ATLAS)
  await phone.page.clock.runFor(10_000)
  expect(await says(phone, ATLAS)).toBe(whenLeft)
  await phone.backToList()
  // The phone's clock was moved on by 10 + 1 + 10 = 21 seconds in all. The row must catch up on
  // the time for which it rested, not go on from where it stopped.
  await expect.poll(seconds).toBeGreaterThanOrEqual(atFirst + 21)
})

test.for(['list', 'chat'])(
  'on the %s screen a dashboard without news touches no element',
  async (place, { phone, cloud }) => {
    // Busy without a start time, so the row reads "Working · shop" and has no clock. Ticks would
    // otherwise turn up among the recorded changes.
    cloud.changeAgent('nova', { busy: true })
    await expect.poll(() => says(phone, 'agent:nova')).toBe('Working · shop')
    if (place === 'chat') await phone.open(ATLAS)
    // The mark of the press goes away a little later. Were it still there when watching begins,
    // its removal would count as a change.
    await phone.page.locator('.ew-pressed').waitFor({ state: 'detached' })

    const changes = await watchPage(phone)
    // Each empty change sends a dashboard that says nothing new.
    for (let sent = 0; sent < 3; sent++) cloud.change(() => {})
    // Frames keep their order, so once this one shows, those before it have been dealt with.
    cloud.changeAgent('iris', { cwd: '/code/films' })
    await expect.poll(() => says(phone, 'agent:iris')).toBe('Idle · films')
    // Exactly one record, and it belongs to Iris. The three dashboards before it left none, not
    // even an attribute set to the value it had.
    expect(await changes()).toEqual(['childList'])
  },
)

test('a press survives a change of the very row that it rests on', async ({ desktop, cloud }) => {
  await desktop.row(ATLAS).locator('.chatrow-st').hover()
  // Button down and button up are separate here, so that the change falls between them. A browser
  // gives the click to an element only if both met it, so a row that was replaced meanwhile would
  // lose the press.
  await desktop.page.mouse.down()
  cloud.changeAgent('atlas', { busy: true, name: 'Atlas II' })
  await expect.poll(() => names(desktop)).toContain('Atlas II')
  await desktop.page.mouse.up()
  expect([await screen(desktop), await title(desktop)]).toEqual(['chat', 'Atlas II · site'])
})

test('a press meets its own row, whoever joins above it meanwhile', async ({ desktop, cloud }) => {
  await desktop.row('agent:nova').locator('.chatrow-st').hover()
  await desktop.page.mouse.down()
  const { agents } = computer(cloud, 'studio')
  // Mia goes to the front of the computer that Nova is on, so a list drawn at once would push
  // Nova's row down from under the pointer, and the release would meet another row.
  cloud.change(() => agents.unshift({ agentId: 'mia', agentKind: 'codex', name: 'Mia', cwd: '', online: true }))
  // It comes behind the roster.
  cloud.faults.send({ type: 'catchup' })
  // The toast proves that the roster with Mia has arrived while the button is still down. Mia's
  // row is looked for only after the release.
  await expect.poll(desktop.toast).toMatch('Synced')
  await desktop.page.mouse.up()
  expect([await screen(desktop), await title(desktop)]).toEqual(['chat', 'Nova · shop'])
  await expect.poll(() => names(desktop)).toContain('Mia')
})

test('the filter and folded computers outlast a reload, and a filter that finds nobody can be left', async ({
  phone,
  cloud,
}) => {
  await phone.page.click('[data-kind="codex"]')
  expect(await names(phone)).toEqual(['Nova', 'Otto'])
  // Folding the office hides Otto, while the filter hides everybody who is not of the chosen kind.
  // Nova alone after the reload means that both were kept.
  await phone.page.click('[data-cid="office"]')
  await phone.reload()
  await expect.poll(() => names(phone)).toEqual(['Nova'])

  // Takes away everybody whom the filter could show while it is still set. The way back to "all"
  // must remain, or the list would stay empty for good.
  cloud.change(({ computers }) => {
    for (const one of computers) one.agents = one.agents.filter(({ agentKind }) => agentKind !== 'codex')
  })
  await phone.page.getByText('No assistants of this type').waitFor()
  await phone.page.click('[data-kind="all"]')
  // Juno is still on the roster but belongs to the office, which is still folded.
  expect(await names(phone)).toEqual(['Cloud Assistant', 'Atlas', 'Iris'])
})

test('a new name shows at once, reaches the other device, and gives way to a later one', async ({
  desktop,
  phone,
  cloud,
}) => {
  // The rename stays on its way until release(), so the name seen below can come only from the
  // device itself.
  const release = cloud.faults.hold('set_agent_name')
  await desktop.row(ATLAS).locator('.nmtxt').dblclick()
  // The spaces at the ends go and those within shrink to one: "  Web   shop " becomes "Web shop".
  await desktop.page.fill('.inline-rename', '  Web   shop ')
  await desktop.page.keyboard.press('Enter')
  await expect.poll(() => names(desktop)).toContain('Web shop')
  // Brings a dashboard that still has Atlas' old name. Once Iris is seen working it has been dealt
  // with, and the name not yet confirmed must have outlived it.
  cloud.changeAgent('iris', { busy: true })
  await expect.poll(() => says(desktop, 'agent:iris')).toMatch(/^Working/)
  // Index 1 is the row after the Cloud Assistant. That the screen is still the list shows that the
  // double click renamed the agent and did not open its chat.
  expect([(await names(desktop))[1], await screen(desktop)]).toEqual(['Web shop', 'list'])
  release()
  await expect.poll(desktop.toast).toBe('Renamed to “Web shop”')

  await phone.open(ATLAS)
  await expect.poll(() => title(phone)).toBe('Web shop · site')
  await phone.page.tap('#brainname')
  expect(await phone.page.inputValue('.inline-rename')).toBe('Web shop')
  await phone.page.fill('.inline-rename', 'Site')
  // A tap elsewhere ends the rename and keeps it, just as Enter does in the list.
  await phone.page.tap('#logwrap', { position: { x: 20, y: 20 } })
  await expect.poll(() => title(phone)).toBe('Site · site')
  await expect.poll(() => names(desktop)).toContain('Site')

  await desktop.page.click('[data-ren="atlas"]')
  // An empty name is no error: it takes back the given one, and the agent's own name shows again.
  await desktop.page.fill('.cfminput', '')
  await desktop.page.click('.uicfm .cfmok')
  await expect.poll(() => title(phone)).toBe('Atlas · site')
})

test('without a line the list says so, claims nobody idle, and renames nobody', async ({ phone }) => {
  await phone.setOffline(true)
  await expect.poll(() => says(phone, 'assistant')).toBe('Connecting…')
  // The folder is known from before and stays; only the state, which nobody can vouch for now,
  // gives way to "…".
  expect(await says(phone, ATLAS)).toBe('… · site')

  await phone.page.click('[data-ren="atlas"]')
  await phone.page.fill('.cfminput', 'Lost')
  await phone.page.click('.uicfm .cfmok')
  await expect.poll(phone.toast).toMatch(/^Not sent/)
  await phone.page.click('[data-kind="codex"]')
  // "No assistants of this type" would be a claim about a roster that is not known at the moment,
  // so the empty list names the missing line instead.
  expect(await phone.page.textContent('.chatlist-empty')).toBe('Connecting…')
  await phone.page.click('[data-kind="all"]')

  await phone.setOffline(false)
  // The text of the whole row, so neither the lost name nor a mark can be left beside the true
  // one.
  await expect.poll(() => phone.row(ATLAS).textContent()).toBe('AtlasIdle · site')
})

test('a rename that the line took and lost is never called done, and the true name returns', async ({
  cloud,
  phone,
}) => {
  await phone.row(ATLAS).waitFor()
  // The frame leaves the phone and never arrives. The phone cannot know that yet, so it shows the
  // new name but must not report success.
  cloud.faults.lose('set_agent_name', 1)
  await phone.page.click('[data-ren="atlas"]')
  await phone.page.fill('.cfminput', 'Lost')
  await phone.page.click('.uicfm .cfmok')
  await expect.poll(() => names(phone)).toContain('Lost')
  expect(await phone.toast()).toBe('')

  // Only the new connection settles it: its roster still has the old name, so the phone takes the
  // new one back and says so.
  cloud.faults.drop()
  await expect.poll(() => names(phone)).toContain('Atlas')
  await expect.poll(phone.toast).toMatch(/^Not sent/)
})

test('a lost clearing is never called done, nor a rename lost because its agent is away', async ({ cloud, phone }) => {
  const rename = async (agentId: string, name: string) => {
    await phone.page.click(`[data-ren="${agentId}"]`)
    await phone.page.fill('.cfminput', name)
    await phone.page.click('.uicfm .cfmok')
  }
  cloud.faults.lose('set_agent_name', 2)
  // Atlas has no given name here, so this changes nothing to be seen, and a roster with "Atlas" in
  // it proves nothing about whether the request arrived.
  await rename('atlas', '')
  await rename('nova', 'Vega')
  await expect.poll(() => names(phone)).toContain('Vega')
  cloud.changeAgent('iris', { name: 'Iris II' })
  await expect.poll(() => names(phone)).toContain('Iris II')

  // Nova leaves the roster just before the line drops. Its absence afterwards does not tell
  // whether the rename was lost, so the phone must drop "Vega" without saying "Not sent".
  const studio = computer(cloud, 'studio')
  studio.agents = studio.agents.filter(({ agentId }) => agentId === 'iris')
  cloud.faults.drop()
  await expect.poll(() => names(phone)).not.toContain('Vega')
  expect(await phone.toast()).toBe('')
})

test('a busy agent that leaves the roster is not shown as working; nor as idle before it is known', async ({
  cloud,
  phone,
}) => {
  cloud.changeAgent('atlas', { busy: true, activity: 'Reading' })
  await phone.open(ATLAS)
  await expect.poll(phone.status).toBe('Reading')

  const release = cloud.faults.hold('dashboard')
  cloud.faults.drop()
  // The second connect is the one after the drop. Without this wait, connected() could still be
  // speaking of the old line.
  await expect.poll(() => cloud.journal.of('connect').length).toBe(2)
  await phone.connected()
  expect(await says(phone, ATLAS)).not.toContain('Idle')
  release()

  // After release() the roster says again that Atlas is busy. The computer must not go before
  // that, or there would be no shown work to end.
  await phone.page.locator('#send[data-mode=stop]').waitFor()
  cloud.change((account) => account.computers.shift())
  await expect.poll(phone.status).toMatch(/This computer went offline/)
  expect(await phone.page.getAttribute('#send', 'data-mode')).toBe('send')
})

test('a start without a line still leads to the agents, and claims nothing about their work', async ({
  phone,
  cloud,
}) => {
  // A name that only the cloud could have told. Finding it again after the reload, while the line
  // is refused, shows that the phone kept the roster.
  cloud.changeAgent('iris', { name: 'Iris II' })
  await expect.poll(() => names(phone)).toContain('Iris II')
  const everybody = await names(phone)
  const admit = cloud.faults.refuse()
  await phone.reload()
  await expect.poll(() => names(phone)).toEqual(everybody)
  expect(await says(phone, ATLAS)).toMatch(/^…/)
  await phone.open(ATLAS)
  expect(await title(phone)).toBe('Atlas · site')
  // Written while the cloud still refuses the phone; it has to wait there and go out once admit()
  // lets the line stand.
  await phone.say('Written without a line')
  admit()
  await expect.poll(() => cloud.texts(ATLAS)).toContain('Written without a line')
})

test('the agents of a computer that went offline can still be read, and say why they are silent', async ({
  phone,
  cloud,
}) => {
  setOnline(cloud.me, computer(cloud, 'studio'), false)
  await expect.poll(() => phone.row(ATLAS).innerText()).toMatch(/That computer isn't connected$/)
  expect(await phone.page.textContent('[data-cid="studio"] .chatgrp-ct')).toBe('offline')
  await phone.open(ATLAS)
  expect(await phone.status()).toMatch(/This computer went offline/)
  setOnline(cloud.me, computer(cloud, 'studio'), true)
  await expect.poll(phone.status).toBe('')
  await expect.poll(() => phone.page.textContent('#chat-head-summary')).toBe('Can go online · Opus 4.5 · medium')
})

test('a computer is called removed only when the cloud said so, and online only over a standing line', async ({
  phone,
  cloud,
}) => {
  const { page, toast } = phone
  const listed = () => page.locator('.mycomp-row h3').allTextContents()
  const remove = async (name: string) => {
    await page.getByRole('button', { name: `Remove ${name}` }).click()
    await page.click('.uicfm .cfmok')
  }
  // A computer without an id cannot be named in a request, so its removal must fail on the device.
  // The empty change after it only sends the list out.
  cloud.me.computers.push({ computerId: '', name: 'Stray', online: true, agents: [] })
  cloud.change(() => {})
  await page.click('#cosmos-settings')
  await page.click('#mycompEntry')
  await expect.poll(listed).toEqual(['Studio', 'Office', 'Stray'])

  await remove('Stray')
  await expect.poll(toast).toBe('Couldn’t remove it.')
  expect(cloud.journal.of('request').filter(({ path }) => path === REVOKE)).toEqual([])

  // Two seconds of delay leave time to see "Removing…" before the refusal comes.
  const answer = cloud.faults.http(REVOKE, { status: 500, delay: 2000 })
  await remove('Office')
  await expect.poll(toast).toBe('Removing “Office”…')
  await expect.poll(toast).toBe('Couldn’t remove it.')
  expect(await listed()).toContain('Office')
  answer()

  // From here no dashboard arrives, so Office can leave the list only because of the answer to the
  // request itself.
  cloud.faults.lose('dashboard', Infinity)
  await remove('Office')
  await expect.poll(toast).toBe('Removed “Office”')
  expect([await listed(), cloud.me.computers.length]).toEqual([['Studio', 'Stray'], 2])
  // The button that had the focus went away with its row. The focus must stay inside the panel, or
  // whoever uses the keyboard would start again from the top of the page.
  expect(await page.locator('#mycomp :focus').count()).toBe(1)

  await phone.setOffline(true)
  await expect.poll(() => page.textContent('.mycomp-facts p')).toBe('… · Claude Code, Codex')
})

test('bad rows hold up nothing behind them', async ({ phone, cloud }) => {
  // Each field but the id has a type that it should not have, and the sound row stands last, so
  // one failure on the way would keep it from being shown.
  const odd = { agentId: 'odd', name: {}, agentKind: 7, cwd: [], capabilities: 'x', quota: 3 }
  const last = { agentId: 'last', name: 'Last', cwd: '/code/end', busy: true, selectedModel: 'big' }
  const computers = [null, 4, { name: 'No list', agents: 'x' }, { name: 'Mixed', agents: [null, 'x', odd, last] }]
  // The next regular dashboard would put the sound rows back.
  cloud.freeze()
  cloud.faults.send({ ...dashboardOf(cloud.me), computers })
  // Entries that are no objects vanish, whereas the odd agent keeps its row under the stand-by
  // name "computer".
  await expect.poll(() => names(phone)).toEqual(['Cloud Assistant', 'computer', 'Last'])
  expect(await says(phone, 'agent:last')).toBe('Working · end')
  await phone.open('agent:last')
  expect([await title(phone), await phone.page.innerText('#brainmodel')]).toEqual(['Last · end', 'big'])
})

test('the last chat comes back at start; one whose agent is gone does not, nor does it pass for the assistant', async ({
  phone,
  cloud,
}) => {
  await phone.open('agent:juno')
  await phone.reload()
  await expect.poll(() => title(phone)).toBe('Juno · books')
  await phone.backToList()
  // A fresh dashboard must not lead back into the chat that was just left: the return belongs to
  // the start alone.
  cloud.changeAgent('iris', { busy: true })
  await expect.poll(() => says(phone, 'agent:iris')).toMatch(/^Working/)
  expect(await screen(phone)).toBe('list')

  await phone.open('agent:juno')
  cloud.change((account) => account.computers.pop())
  await expect.poll(phone.status).toMatch(/went offline/)
  // The open chat keeps its own name and avatar though its agent is off the roster; falling back
  // to the assistant would have the next line go to the wrong reader, as it seems.
  expect([await title(phone), await phone.page.getAttribute('#avatar', 'data-av')]).toEqual(['Juno · books', 'engine'])

  await phone.reload()
  await phone.row(ATLAS).waitFor()
  expect([await screen(phone), await title(phone)]).toEqual(['list', 'Cloud Assistant'])
})

test('a chat that comes back at start says at once what its agent is doing', async ({ phone, cloud }) => {
  await phone.open(ATLAS)
  cloud.changeAgent('atlas', { busy: true, activity: 'Reading' })
  await phone.reload()
  await expect.poll(phone.status).toBe('Reading')
})

test('a first dashboard without a roster does not use up the return to the last chat', async ({ device, cloud }) => {
  const release = cloud.faults.hold('dashboard')
  const phone = await device({ storage: { ew_thread: ATLAS } })
  // A dashboard frame without a list of computers says nothing about whether Atlas exists. The
  // return to its chat must wait for the real one, which follows on release().
  cloud.faults.send({ type: 'dashboard', ts: Date.now() })
  release()
  await expect.poll(() => screen(phone)).toBe('chat')
})

test.for<[string, (phone: Device) => Promise<void>]>([
  ['a begun line', ({ composer }) => composer.fill('For the cloud assistant')],
  ['whoever renames an agent', ({ page }) => page.click('[data-ren="nova"]')],
])('a late roster does not carry %s into the last chat', async ([, begin], { phone, cloud }) => {
  await phone.open(ATLAS)
  const release = cloud.faults.hold('dashboard')
  // An earlier version kept only which chat it was.
  await phone.page.evaluate(() => {
    for (const storage of [sessionStorage, localStorage]) storage.removeItem('ew_place')
  })
  await phone.reload()
  // Happens between the reload and the roster. Released earlier, the roster would open the last
  // chat before anything had been begun.
  await begin(phone)
  release()
  // It comes behind the roster.
  cloud.faults.send({ type: 'catchup' })
  await expect.poll(phone.toast).toMatch('Synced')
  expect([await screen(phone), await title(phone)]).toEqual(['list', 'Cloud Assistant'])
})

// The third value is what is remembered afterwards. An agent's link and a plain word both replace
// "agent:atlas"; an id with a space in it opens the assistant and leaves the memory alone.
test.for([
  ['agent:nova', 'Nova · shop', 'agent:nova'],
  ['orlavo', 'Cloud Assistant', 'assistant'],
  ['agent:no va', 'Cloud Assistant', 'agent:atlas'],
])('a link to "%s" wins over the last chat', async ([linked, name, remembered], { device }) => {
  const phone = await device({ path: `/?b=${linked}`, storage: { ew_thread: ATLAS } })
  // Attached is enough, since on the chat screen the list need not be visible.
  await phone.row(ATLAS).waitFor({ state: 'attached' })
  expect([await screen(phone), await title(phone), await phone.stored('ew_thread')]).toEqual(['chat', name, remembered])
})

test('a permission is called changed only when its computer said so', async ({ phone, cloud }) => {
  // Without an ok the result counts as a refusal; only ok: true may be called a success.
  const result = { type: 'set_computer_agent_result', action: 'setperm', agentKind: 'codex' }
  cloud.faults.send(result)
  await expect.poll(phone.toast).toBe('⚠️ Not changed')
  cloud.faults.send({ ...result, ok: true })
  await expect.poll(phone.toast).toBe('Permission updated')
})
