/** Whatever comes down the line finds its one handler or does no harm, and a change of the line reaches the screen. */

import { FRAME } from '@/wire/frames'
import { SAMPLES, spoilt } from './support/frame-samples'
import { type Cloud, type Device, expect, stopClock, test } from './support/journey'

/**
 * Reads the text whether or not the line is visible.
 */
const errorLine = ({ page }: Device) => page.locator('#status-error').textContent()
const stopKey = ({ page }: Device) => page.getByRole('button', { name: 'Stop' })
/**
 * The state is a class on the dot, and being attached is enough: the dot itself may be out of
 * sight.
 */
const lineState = ({ page }: Device, state: string) => page.locator(`#condot.${state}`).waitFor({ state: 'attached' })

/**
 * Counts on across the tests that share this module, so no marker has the text of an earlier one,
 * which would end a wait too soon.
 */
let markers = 0

/** Frames are handled in order: once a last one shows, all these have had their turn. */
async function deliver(cloud: Cloud, { page }: Device, ...frames: unknown[]): Promise<void> {
  // The third call, for example, sends an error with where "marker 3" and waits for "(marker 3)".
  // The brackets matter, because the text is matched as a part: without them "marker 1" would also
  // be found in "marker 10". The marker overwrites the error line, so a test that reads that line
  // sends its frames directly.
  const where = `marker ${++markers}`
  for (const frame of [...frames, { type: 'error', where }]) cloud.faults.send(frame)
  await page.locator('#status-error', { hasText: `(${where})` }).waitFor({ state: 'attached' })
}

/** The assistant is in the middle of a turn, and stays there. */
async function beginTurn(cloud: Cloud, device: Device): Promise<void> {
  cloud.freeze()
  await device.open('assistant')
  cloud.faults.send({ type: 'reply_start', brain: 'assistant', turn: 1 })
  cloud.faults.send({ type: 'doing', brain: 'assistant', text: 'Reading the plan' })
  // Waits for the words and then for the key, so that callers start from a turn that is visibly
  // running.
  await expect.poll(device.status).toBe('Reading the plan')
  await stopKey(device).waitFor()
}

test('what is no frame, or has no handler, changes nothing', async ({ cloud, phone }) => {
  // Something to lose: a frame wrongly taken for a clear would empty this thread.
  cloud.say('assistant', 'Still here.')
  await phone.open('assistant')
  await phone.bubble('Still here.').waitFor()

  // The first three are names that every plain object inherits, so a bare lookup by type would
  // find something that is no handler. An array of one name turns into that name when it is used
  // as a key.
  const types = ['constructor', '__proto__', '__defineGetter__', 'from_the_future', ['clear_brain'], 7, undefined]
  // Texts that don't parse, and texts that parse to something other than an object with a type:
  // null, a string, an array around a good frame.
  const texts = ['', '{"type":', 'null', '"clear_brain"', '[{"type":"clear_brain","brain":"assistant"}]']
  // Addresses are completed before a handler is looked at, so fields of the wrong kind must do no
  // harm even in a frame that nobody handles.
  const oddAddresses = { type: 'from_the_future', url: 7, voiceUrl: {}, urls: [null, []] }
  // A type that does have a handler, but with no thread or with a list in its place; neither may
  // clear the assistant.
  const nowhere = [undefined, ['assistant']].map((brain) => ({ type: 'clear_brain', brain }))
  await deliver(cloud, phone, ...types.map((type) => ({ type, brain: 'assistant' })))
  await deliver(cloud, phone, ...texts, oddAddresses, ...nowhere)

  expect(await phone.bubbles()).toEqual(['Still here.'])
  // Still the first connection: no frame made the page drop its line and dial again.
  expect(cloud.journal.of('connect')).toHaveLength(1)
})

test.for(['assistant', 'agent:atlas'])(
  'no missing or wrong field throws, shows, or spoils the next start: %s',
  async (thread, { cloud, phone }) => {
    // Gives null when nothing is found, else the whole lines, so a failure shows where the junk
    // stands. "[object" comes from an object put into a text, "native code" from a function.
    const junkShown = async () =>
      (await phone.page.innerText('body')).match(/.*(\[object|NaN|undefined|native code).*/g)
    cloud.freeze()
    await phone.open(thread)
    // First each known type with no other field at all.
    await deliver(cloud, phone, ...Object.values(FRAME).map((type) => ({ type })))
    expect.soft(await junkShown(), 'bare frames').toBeNull()
    // The assistant's thread gets all samples, an agent's only those that carry an agentId or
    // computers. The soft expectations let the loop go on, so one run names each type that fails.
    for (const sample of SAMPLES.filter((one) => thread === 'assistant' || 'agentId' in one || 'computers' in one)) {
      await deliver(cloud, phone, ...spoilt(sample))
      expect.soft(await junkShown(), sample.type).toBeNull()
    }

    // Spoilt values may have been stored on the way, so the page starts again from what they left
    // and has to show a fresh reply.
    await phone.reload()
    await phone.connected()
    await phone.open('assistant')
    cloud.faults.send({ type: 'cctext', brain: 'assistant', text: 'Still here.' })
    await phone.bubble('Still here.').waitFor()
    expect(await junkShown()).toBeNull()
  },
)

test('junk that was stored earlier does not stop the start', async ({ cloud, device }) => {
  // An object whose toString is 7 throws as soon as it is turned into a string, so these entries
  // break code that merely joins or prints a field.
  const junk = [{ brain: 7 }, { text: { toString: 7 } }, { ts: { toString: 7 } }, { kind: 'image', url: '/a', mime: 7 }]
  // The entry is spread last and wins over the defaults: the last one becomes { r: 'cc', text:
  // 'Kept.' }, the first keeps "Odd." and gets brain 7.
  const entries = [...junk, { text: 'Kept.' }].map((entry) => ({ r: 'cc', text: 'Odd.', ...entry }))
  // Set before the device exists, so that "Kept." can only come from storage and not from the
  // cloud's history.
  cloud.faults.lose('history', Infinity)
  const phone = await device({ path: null, storage: { tamsel_hist: JSON.stringify(entries) } })
  await phone.visit()
  await phone.open('assistant')
  await phone.bubble('Kept.').waitFor()
})

test("an address is completed before its handler sees it; a history's entries keep theirs", async ({
  cloud,
  phone,
}) => {
  const file = (name: string) => ({ url: `/relay-files/1/${name}`, name, mime: 'application/pdf' })
  const entries = [{ seq: 1, ts: 1, r: 'cc', brain: 'assistant', kind: 'file', ...file('kept.pdf') }]
  cloud.faults.send({ type: 'history', brain: 'assistant', reconcile: true, resetEpoch: 0, entries })
  cloud.faults.send({ type: 'file', brain: 'assistant', ...file('live.pdf') })

  // The opening quote is part of the match: it tells an address that begins with the cloud's own
  // from one that begins with a slash. The history was sent first, so once the live file is stored
  // the other can be read without polling.
  await expect.poll(() => phone.stored('tamsel_hist')).toContain(`"${cloud.url}/relay-files/1/live.pdf"`)
  expect(await phone.stored('tamsel_hist')).toContain('"/relay-files/1/kept.pdf"')
})

test('notices say what the cloud said, within bounds', async ({ cloud, device }) => {
  const phone = await device({ fakeClock: true })
  // With the page's clock standing still, no timer can take a toast away between the frame and the
  // reading.
  await stopClock(phone)
  const result = { type: 'set_computer_agent_result' }
  const many = Array.from({ length: 15 }, (_, at) => `f${at}`)
  // The order counts, because a frame that raises nothing is checked against the toast before it.
  // In the last three, a blank and a number leave no name to list, 15 names are cut to f0 up to
  // f11, and a name is trimmed before its 50 letters are cut to 40.
  const cases: [frame: object, toast: string][] = [
    [{ type: 'catchup' }, '✅ Synced the work completed while you were away'],
    [{ ...result, action: 'add', ok: false }, "⚠️ Couldn't do that"],
    [{ ...result, action: 'add', ok: false, error: '<b>full</b>' }, '⚠️ <b>full</b>'],
    [{ ...result, action: 'setperm', ok: false }, '⚠️ Not changed'],
    [{ ...result, action: 'setperm', ok: true }, 'Permission updated'],
    [{ ...result, action: 'add', ok: true, note: 'Added' }, 'Added'],
    // These two raise none, so the last one still stands.
    [{ ...result, action: 'add', ok: true }, 'Added'],
    [{ ...result, action: 'login', ok: false, error: 'wrong code' }, 'Added'],
    [{ type: 'agent_rejected', missing: [' ', 7] }, "Can't add: this assistant is missing required features"],
    [{ type: 'agent_rejected', missing: many }, `Can't add: missing features (${many.slice(0, 12).join('、')})`],
    [{ type: 'agent_rejected', missing: [` ${'x'.repeat(50)}`] }, `Can't add: missing features (${'x'.repeat(40)})`],
  ]
  for (const [frame, toast] of cases) {
    await deliver(cloud, phone, frame)
    // Compared as text, so the tags in "<b>full</b>" must be there as characters; had they been
    // taken as markup, only "full" would be left.
    expect(await phone.page.textContent('#toast')).toBe(toast)
  }
})

test('an error is shown without the name of a frame, and the turn goes on', async ({ cloud, phone }) => {
  await beginTurn(cloud, phone)
  for (const [where, msg, shown] of [
    ['compact', 'There is nothing to compact.', 'There is nothing to compact.'],
    ['text', 'One at a time, please.', 'One at a time, please.'],
    ['set_master_brain', undefined, "Couldn't do that"],
    [undefined, 'Out of tea.', 'Out of tea.'],
  ]) {
    // Sent without deliver(), whose marker would replace the very line that is read here.
    cloud.faults.send({ type: 'error', where, msg })
    await expect.poll(() => errorLine(phone)).toBe(shown)
  }
  // Here the place does stay in the text, in the form that deliver() relies on for its markers.
  cloud.faults.send({ type: 'error', where: 'tts', msg: 'no voice' })
  await expect.poll(() => errorLine(phone)).toBe('Error (tts): no voice')
  expect(await stopKey(phone).count()).toBe(1)
})

test('a clear ends the running turn; the same epoch again takes nothing newer, a clear without one does', async ({
  cloud,
  phone,
}) => {
  // The clear says "master" and the replies say "assistant", yet both mean the thread on screen.
  // Called with no argument, it carries no epoch.
  const clear = (resetEpoch?: number) => ({ type: 'clear_brain', brain: 'master', resetEpoch })
  const reply = (text: string) => ({ type: 'cctext', brain: 'assistant', text })
  await beginTurn(cloud, phone)
  await deliver(cloud, phone, reply('Before.'), clear(7))
  expect([await phone.bubbles(), await phone.status(), await stopKey(phone).count()]).toEqual([[], '', 0])

  // Epoch 7 has been applied already, so the same clear coming again must spare the reply that
  // arrived since.
  await deliver(cloud, phone, reply('After.'), clear(7))
  expect(await phone.bubbles()).toEqual(['After.'])
  // A new turn is begun first, so that there is a stop key for the clear without an epoch to
  // remove.
  await deliver(cloud, phone, { type: 'reply_start', brain: 'assistant', turn: 2 }, clear())
  expect([await phone.bubbles(), await stopKey(phone).count()]).toEqual([[], 0])
})

test("the cloud's switch of thread leaves a busy agent's on screen", async ({ cloud, phone }) => {
  await phone.open('agent:atlas')
  cloud.changeAgent('atlas', { busy: true, activity: 'Running tests' })
  await deliver(cloud, phone, { type: 'brain_switched', brain: 'assistant' })
  // Both frames went out before the marker, so one reading is enough.
  expect([await phone.page.textContent('#brainname'), await phone.status()]).toEqual(['Atlas · site', 'Running tests'])
})

test.for([
  ['a cut (1006) takes its words', (cloud: Cloud) => cloud.faults.drop(), 'Connecting…'],
  ['a restart (1012) leaves its words', (cloud: Cloud) => cloud.faults.close(1012), 'Reading the plan'],
] as const)('a turn ends with its line: %s', async ([, fail, status], { cloud, device }) => {
  const phone = await device({ fakeClock: true })
  await beginTurn(cloud, phone)
  // Stopped only when the turn is on screen. From here no retry timer can run, and the connecting
  // state holds still for the three readings.
  await stopClock(phone)
  fail(cloud)
  await lineState(phone, 'connecting')
  // In both cases the stop key goes and no error shows; only the words differ.
  expect([await phone.status(), await stopKey(phone).count(), await errorLine(phone)]).toEqual([status, 0, ''])
})

test("only a connection's first full history starts the resend", async ({ cloud, phone }) => {
  cloud.script(() => {})
  await phone.open('assistant')
  await phone.setOffline(true)
  // The loss has to be noticed first, so that the message is held back and not sent into a dead
  // line.
  await lineState(phone, 'connecting')
  await phone.say('parked')
  // Keeps the new connection's own history away, so that the test decides which history comes
  // first. The function it returns ends the loss.
  const hear = cloud.faults.lose('history', Infinity)
  await phone.setOffline(false)
  await phone.connected()

  const history = { type: 'history', brain: 'assistant', entries: [] }
  // A history marked reconcile is not the full one: the message must still be waiting after it.
  await deliver(cloud, phone, { ...history, reconcile: true })
  expect(await phone.page.locator('#log .sendwait').count()).toBe(1)

  // Two full histories in a row: the first releases the message, the second must not send it
  // again, or "parked" would be listed twice below.
  await deliver(cloud, phone, history, history)
  hear()
  await phone.say('next')
  await expect.poll(() => cloud.journal.frames('text').map(({ text }) => text)).toEqual(['parked', 'next'])
})

test('credentials that are refused for good are named as the reason', async ({ cloud, device }) => {
  const ew_backend = JSON.stringify({ mode: 'local', endpoint: cloud.url, token: cloud.token() })
  const phone = await device({ storage: { ew_backend } })
  cloud.faults.close(1008, 'auth')
  await expect.poll(() => errorLine(phone)).toBe('Your sign-in has expired — please sign in again')
  // Not "connecting", as after a cut: with credentials refused for good, the page stops trying.
  await lineState(phone, 'offline')
})
