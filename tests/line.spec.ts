/** The line under a conversation fails in every way it can, and nothing is lost, doubled or out of order. */

import { type Cloud, type Device, expect, test } from './support/journey'

/**
 * This is 86,400,000 ms; the test of the day-old line adds another minute, so that the line is
 * past the limit and not just on it.
 */
const DAY_MS = 24 * 60 * 60_000

/**
 * Marks are counted in the page, apart from what the store holds: a line can have arrived and
 * still carry a mark, and expectSettled checks for both.
 */
const waiting = ({ page }: Device) => page.locator('#log .sendwait')
const redMarks = ({ page }: Device) => page.locator('#log .vsendfail-btn')
/**
 * After begin a length still at 1 means that the page kept its first connection; the last entry
 * belongs to the newest one.
 */
const connections = (cloud: Cloud) => cloud.journal.of('connect')

/** Opens the assistant's thread and has one exchange, from which the app learns that inputs are acknowledged. */
async function begin(cloud: Cloud, device: Device): Promise<void> {
  // The prefix "re: " is how expectSettled tells replies from lines, so a test that makes the
  // cloud speak on its own has to use it too or be counted among the lines.
  cloud.script((turn) => void turn.say(`re: ${turn.text}`))
  await device.open('assistant')
  await device.say('hello')
  // Waiting here keeps a fault that a test sets next from hitting this first exchange, and
  // explains why the later lists start with "hello".
  await expectSettled(cloud, device, ['hello'])
}

/** Offline for the moment of typing: a refused connection is open for an instant, and would take the line. */
async function sayWithoutLine(device: Device, text: string): Promise<void> {
  await device.setOffline(true)
  // Without this wait the text could still leave on the connection that is about to go.
  await device.page.locator('#condot.connecting').waitFor({ state: 'attached' })
  await device.say(text)
  // Callers have refused new connections beforehand, so being online again does not yet deliver
  // the text.
  await device.setOffline(false)
}

/** The store holds exactly these lines, each answered once; the page reads the same and has no mark left. */
async function expectSettled(
  cloud: Cloud,
  device: Device,
  lines: string[],
  replies = lines.map((line) => `re: ${line}`),
) {
  const stored = () => cloud.texts('assistant')
  // The replies are polled first because they come last: once they match, the lines they answer
  // must be in the store and can be compared without waiting. A line taken twice would show as a
  // second line or a second reply. By default ['hello'] expects ['re: hello'].
  await expect.poll(() => stored().filter((text) => text.startsWith('re: '))).toEqual(replies)
  expect(stored().filter((text) => !text.startsWith('re: '))).toEqual(lines)
  // The whole list is compared, lines and replies together, so a bubble in the wrong place fails
  // as surely as a lost one.
  await expect.poll(device.bubbles).toEqual(stored())
  // The key has to be gone; an empty list left in storage would not pass.
  await expect.poll(() => device.stored('ew_outbox_v1')).toBeNull()
  await expect.poll(device.status).toBe('')
  // Not polled: with the store, the page and the outbox in agreement, no mark of either kind may
  // remain.
  expect(await waiting(device).or(redMarks(device)).count()).toBe(0)
}

// Each row pairs the words for the title with the fault; both endings then go through the same
// steps and must end alike.
test.for([
  ['cut (1006)', (cloud: Cloud) => cloud.faults.drop()],
  ['closed for a restart (1012)', (cloud: Cloud) => cloud.faults.restart()],
] as const)(
  'a line that is %s says so, comes back, and brings what was on its way',
  async ([, fail], { cloud, phone }) => {
    await begin(cloud, phone)
    // Infinity keeps the fault from being used up by repeated attempts; it lasts until deliver is
    // called. The line has therefore left the page but is in no store.
    const deliver = cloud.faults.lose('text', Infinity)
    await phone.say('on its way')
    // Refusal comes before the break, otherwise the page could be back before "meanwhile" is
    // typed, and nothing would have to wait.
    const admit = cloud.faults.refuse()
    fail(cloud)
    await phone.page.locator('#condot.connecting').waitFor({ state: 'attached' })
    expect(await phone.status()).not.toBe('')
    await phone.say('meanwhile')

    // Delivery is restored before the door opens, or the lines sent again on the new connection
    // would be lost as well.
    deliver()
    admit()
    await expectSettled(cloud, phone, ['hello', 'on its way', 'meanwhile'])
  },
)

test('a refused token (1008) ends the session, and what waited is never sent', async ({ cloud, phone }) => {
  await begin(cloud, phone)
  // Offline first, so that the line is still in the page when the token is refused.
  await phone.setOffline(true)
  await phone.page.locator('#condot.connecting').waitFor({ state: 'attached' })
  await phone.say('a secret')
  // Revoked while the phone is away: the refusal meets it on its first attempt to come back.
  cloud.faults.token({ revoke: true })
  await phone.setOffline(false)

  await phone.page.locator('#authgate').waitFor()
  // Both the storage and the visible text are searched, since the waiting line could survive in
  // either.
  expect(await phone.page.evaluate(() => JSON.stringify(localStorage) + document.body.textContent)).not.toContain(
    'secret',
  )
  expect(cloud.texts('assistant')).toEqual(['hello', 're: hello'])
})

test("a refused token (1008) gives way to the same person's newer one from another tab", async ({ cloud, phone }) => {
  await begin(cloud, phone)
  cloud.faults.token({ revoke: true })
  // The cloud's time moves on before the second token is made, so that it is the newer of the two.
  cloud.skip(2000)
  const token = cloud.token()
  // A write from the page's own window fires no storage event there, so the page learns of the
  // token only by looking when it is refused.
  await phone.page.evaluate(
    (token) => localStorage.setItem('ew_backend', JSON.stringify({ mode: 'cloud', token })),
    token,
  )
  cloud.faults.close(1008, 'auth')

  // The token travels in the query of the connection, which shows that the newer one was used and
  // not just stored.
  await expect.poll(() => connections(cloud).at(-1)?.query.t).toBe(token)
  await phone.say('still me')
  await expectSettled(cloud, phone, ['hello', 'still me'])
})

test('a refused token (1008) leaves alone what another person has stored meanwhile', async ({ cloud, phone }) => {
  await begin(cloud, phone)
  // The token belongs to a second account, which is the one difference from the test above.
  const theirs = JSON.stringify({ mode: 'cloud', token: cloud.token(cloud.account()) })
  await phone.page.evaluate((theirs) => localStorage.setItem('ew_backend', theirs), theirs)
  // The wait is set up before the close, because the load could otherwise pass unseen.
  const reloaded = phone.page.waitForEvent('load')
  cloud.faults.close(1008, 'auth')

  await reloaded
  // Compared as a string: clearing the entry, or writing it anew in another form, would sign the
  // other person out or change what they stored.
  expect(await phone.stored('ew_backend')).toBe(theirs)
  expect(await phone.page.evaluate(() => document.body.textContent)).not.toContain('re: hello')
})

test('the very first line of an account, lost on the way, turns red and a tap sends it', async ({ cloud, phone }) => {
  cloud.script((turn) => void turn.say(`re: ${turn.text}`))
  // begin is left out on purpose: with no exchange so far, the app has not learned that inputs are
  // acknowledged, and does not send the line again by itself.
  await phone.open('assistant')
  cloud.faults.halfOpen()
  await phone.say('hello')
  cloud.faults.drop()

  await redMarks(phone).click()
  await expectSettled(cloud, phone, ['hello'])
})

test('a half-open line is found out by the line that gets no answer', async ({ cloud, device }) => {
  const phone = await device({ fakeClock: true })
  await begin(cloud, phone)
  cloud.faults.halfOpen()
  await phone.say('one')
  await phone.say('two')

  // No drop is caused here; the page has to conclude from the missing answer alone that the line
  // is dead, and runFor fires the timers that fall due in these 13 seconds.
  await phone.page.clock.runFor(13_000)
  await expectSettled(cloud, phone, ['hello', 'one', 'two'])
})

test('a half-open line is found out by the heartbeat when nobody writes', async ({ cloud, device }) => {
  const phone = await device({ fakeClock: true })
  await begin(cloud, phone)
  cloud.faults.halfOpen()
  // Said while the line is dead, so it can reach the page only over a new connection. The prefix
  // counts it among the replies.
  cloud.say('assistant', 're: news')

  await phone.page.clock.runFor(61_000)
  // The replies are given in full because "news" answers no line.
  await expectSettled(cloud, phone, ['hello'], ['re: hello', 're: news'])
})

test('on a slow line a long history comes in one piece, whatever is written meanwhile', async ({ cloud, device }) => {
  const phone = await device({ fakeClock: true })
  await begin(cloud, phone)
  // Each message has about 1000 characters, 200 times five, so the history comes to some 200,000.
  for (let n = 0; n < 200; n++) cloud.say('assistant', `${n} ${'long '.repeat(200)}`)
  await phone.bubble(/^199 /).waitFor()
  // From here the cloud's time moves only by skip, so pass can keep it level with the page's
  // clock.
  cloud.freeze()
  cloud.faults.slowLine(8000)
  cloud.faults.drop()
  await expect.poll(() => cloud.journal.of('connect').length).toBe(2)
  // Both clocks advance together; moving one alone would let a timeout strike on one side while no
  // time has passed on the other.
  const pass = (ms: number) => Promise.all([cloud.skip(ms), phone.page.clock.runFor(ms)])
  // It takes half a minute.
  for (let second = 0; second < 50; second += 2) {
    // The third of 25 rounds, at 4 of the 50 seconds: the history is still coming in when the line
    // is written.
    if (second === 4) await phone.say('typed meanwhile')
    await pass(2000)
  }
  await expect.poll(() => cloud.texts('assistant')).toContain('typed meanwhile')
  // One connection from begin and one after the drop. A third would mean that the page took the
  // slow line for a dead one and began the history again.
  expect(cloud.journal.of('connect')).toHaveLength(2)
})

test('a frozen page keeps a line that lives, and replaces one that died', async ({ cloud, device }) => {
  const phone = await device({ fakeClock: true })
  const { clock } = phone.page
  await begin(cloud, phone)

  // fastForward jumps and fires a due timer at most once, as after a sleep, while runFor would
  // play through all the heartbeats of those ten minutes.
  await clock.fastForward(600_000)
  // The pong shows that the old connection still answers after the jump.
  await cloud.until('pong')
  await phone.say('awake')
  await expectSettled(cloud, phone, ['hello', 'awake'])
  // Six more seconds give a late replacement the time to show itself before the connections are
  // counted.
  await clock.runFor(6000)
  expect(connections(cloud)).toHaveLength(1)

  cloud.faults.halfOpen()
  cloud.say('assistant', 're: overnight')
  await clock.fastForward(600_000)
  await clock.runFor(5000)
  await expectSettled(cloud, phone, ['hello', 'awake'], ['re: hello', 're: awake', 're: overnight'])
})

test('lines typed offline wait in sight, and a line typed on the new connection does not overtake them', async ({
  cloud,
  phone,
}) => {
  await begin(cloud, phone)
  await phone.setOffline(true)
  await phone.page.locator('#condot.connecting').waitFor({ state: 'attached' })
  for (const line of ['one', 'two', 'three']) await phone.say(line)
  await expect.poll(() => waiting(phone).count()).toBe(3)

  // With the history held back the connection is open but not caught up, which is the moment when
  // "four" could slip past the three that wait.
  const showHistory = cloud.faults.hold('history')
  await phone.setOffline(false)
  await phone.connected()
  await phone.say('four')
  await expect.poll(() => waiting(phone).count()).toBe(4)

  showHistory()
  await expectSettled(cloud, phone, ['hello', 'one', 'two', 'three', 'four'])
  // That is "hello" and the four others, so none was sent twice and then sorted out by the store.
  expect(cloud.journal.frames('text')).toHaveLength(5)
})

test('a browser that says "offline" while the service is in reach connects, and comes back after a drop', async ({
  cloud,
  device,
}) => {
  // No page is loaded yet, since the script below has to be in place before the app first reads
  // navigator.onLine.
  const laptop = await device({ size: 'desktop', path: null })
  await laptop.context.addInitScript(() => Object.defineProperty(navigator, 'onLine', { value: false }))
  await laptop.visit()
  await laptop.connected()
  await begin(cloud, laptop)

  // The first attempt to come back fails too, so the page must try again by itself; it cannot wait
  // for the browser to report that it is online.
  cloud.faults.refuse(1)
  cloud.faults.drop()
  await laptop.say('no network needed')
  await expectSettled(cloud, laptop, ['hello', 'no network needed'])
})

test('a lost acknowledgement doubles nothing, and costs the next line nothing', async ({ cloud, phone }) => {
  await begin(cloud, phone)
  // The line arrives and is answered, and just its acknowledgement is missing: sending it again
  // must not put it in the store twice.
  cloud.faults.lose('input_ack')
  await phone.say('unacknowledged')
  await expectSettled(cloud, phone, ['hello', 'unacknowledged'])

  // Now the line itself is lost, so the uncertainty left by the first one must not keep this one
  // from being sent again.
  cloud.faults.halfOpen()
  await phone.say('lost')
  cloud.faults.drop()
  await expectSettled(cloud, phone, ['hello', 'unacknowledged', 'lost'])
})

test('a line that the cloud took in silence is not sent again', async ({ cloud, phone }) => {
  await begin(cloud, phone)
  const speak = cloud.faults.silent()
  await phone.say('taken')
  // The drop has to wait until the cloud has the line, or this would be the case of a lost line.
  await cloud.until('text', ({ text }) => text === 'taken')
  // Dropped before the cloud speaks again, so that the old connection cannot carry the late
  // answer.
  cloud.faults.drop()
  speak()

  await expectSettled(cloud, phone, ['hello', 'taken'])
  expect(cloud.journal.frames('text')).toHaveLength(2)
})

test.for([false, true])('a reply goes on across a drop (gap: %s)', async (gap, { cloud, phone }) => {
  await begin(cloud, phone)
  // Each piece is followed by a minute of the cloud's time, so the test decides with skip which
  // piece falls into the drop.
  cloud.script(async (turn) => {
    for (const piece of ['re: 1', 're: 2', 're: 3']) {
      turn.say(piece)
      await turn.pause(60_000)
    }
  })
  await phone.say('go')
  await phone.bubble('re: 1').waitFor()

  // The page is kept out until "re: 2" is in the store, which makes it a piece that was never
  // received live.
  const admit = cloud.faults.refuse()
  cloud.faults.drop()
  cloud.skip(60_000)
  await expect.poll(() => cloud.texts('assistant')).toContain('re: 2')
  if (gap) cloud.faults.gap()
  admit()
  await phone.bubble('re: 2').waitFor()
  // Without a gap the last resume reports n 1; with one it says so and reports n 0. The bubbles
  // must come out the same.
  expect(cloud.journal.frames('resume').at(-1)).toMatchObject(gap ? { gap, n: 0 } : { n: 1 })

  cloud.skip(60_000)
  await phone.bubble('re: 3').waitFor()
  // The pause after the third piece has to pass as well, or the turn would still be running.
  cloud.skip(60_000)
  await expectSettled(cloud, phone, ['hello', 'go'], ['re: hello', 're: 1', 're: 2', 're: 3'])
})

test('a reload keeps the line that was on its way and the one that waited', async ({ cloud, phone }) => {
  await begin(cloud, phone)
  // The first line leaves the page and is lost; the second, below, never leaves. After the reload
  // both must count as waiting.
  cloud.faults.halfOpen()
  await phone.say('on its way')
  const admit = cloud.faults.refuse()
  await sayWithoutLine(phone, 'waiting')

  await phone.reload()
  await phone.open('assistant')
  // Nothing can be delivered while connections are refused, so these marks come from what the page
  // had stored.
  await expect.poll(() => waiting(phone).count()).toBe(2)
  admit()
  await expectSettled(cloud, phone, ['hello', 'on its way', 'waiting'])
})

test('after a day a waiting line turns red; a tap sends it once and leaves the draft alone', async ({
  cloud,
  device,
}) => {
  const phone = await device({ fakeClock: true })
  await begin(cloud, phone)
  const admit = cloud.faults.refuse()
  await sayWithoutLine(phone, 'yesterday')

  // Leaving the app lets the clock jump while none of its timers run; the storage of its origin
  // stays.
  await phone.page.goto('about:blank')
  await phone.page.clock.setSystemTime(Date.now() + DAY_MS + 60_000)
  await phone.visit()
  await phone.open('assistant')
  await redMarks(phone).waitFor()
  expect(await waiting(phone).count()).toBe(0)
  // It is news only once.
  await phone.reload()
  await phone.open('assistant')
  await redMarks(phone).waitFor()
  // The second load finds the line already red and must not announce it again.
  expect(await phone.page.textContent('#announcer')).toBe('')

  admit()
  await phone.connected()
  await phone.composer.fill('a draft')
  // The tap sends the stored text itself; going through the composer would overwrite the draft.
  await redMarks(phone).click()
  await expectSettled(cloud, phone, ['hello', 'yesterday'])
  expect(await phone.composer.inputValue()).toBe('a draft')
})

test('a cloud not known to take ids once gets no resend: the line turns red, and a tap offline parks it', async ({
  cloud,
  phone,
}) => {
  cloud.script((turn) => void turn.say(`re: ${turn.text}`))
  // The greeting shows that the cloud can be heard, yet acknowledges no input, so it must not
  // count as proof that sending again is harmless.
  cloud.say('assistant', 're: welcome')
  await phone.open('assistant')
  cloud.faults.halfOpen()
  await phone.say('first ever')
  cloud.faults.drop()
  await redMarks(phone).waitFor()

  await phone.setOffline(true)
  await phone.page.locator('#condot.connecting').waitFor({ state: 'attached' })
  // There is no connection to send on, so the tap turns the red mark into a waiting one, and the
  // line goes out with the next connection.
  await redMarks(phone).click()
  await waiting(phone).waitFor()
  await phone.setOffline(false)
  await expectSettled(cloud, phone, ['first ever'], ['re: welcome', 're: first ever'])
})

test('a failed line from before lines had ids is sent anew, past the draft', async ({ cloud, device }) => {
  // The entry carries no id and is marked both pending and failed; the page has to make it
  // sendable without one.
  const old = { r: 'me', kind: 'text', text: 'ancient', ts: Date.now() - 60_000, pend: 1, fail: 1 }
  const phone = await device({ storage: { tamsel_hist: JSON.stringify([old]) } })
  cloud.script((turn) => void turn.say(`re: ${turn.text}`))
  await phone.open('assistant')
  await phone.composer.fill('a draft')
  await redMarks(phone).click()
  await expectSettled(cloud, phone, ['ancient'])
  expect(await phone.composer.inputValue()).toBe('a draft')
})
