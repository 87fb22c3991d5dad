/** Saying something and getting an answer, and all that can be done while the answer is on its way. */

import { file, pick } from './support/files'
import { doubleClick } from './support/hand'
import { type Device, expect, test } from './support/journey'
import { busyThread, clearConversation, echo, fateOf, NEXT_TURN_MS, press, queue, TURN_MS } from './support/queue'

/** After which an answered turn counts as over. */
const SILENCE_MS = 45_000

/**
 * The one button has two jobs, and its label, "Send" or "Stop", tells which of them a press would
 * do now.
 */
const sendKey = ({ page }: Device) => page.locator('#send').getAttribute('aria-label')

test('a line is there by the next frame, and its answer comes piece by piece and is read out', async ({
  cloud,
  phone,
}) => {
  cloud.script((turn) => {
    turn.say('First **this**.')
    turn.say('Then <b>that</b>.')
  })
  await phone.open('assistant')
  await phone.composer.fill('  **hello**  ')
  // Key, frame and reading all happen inside the page in one go. Done from the test, the trips
  // between them would hide a line that shows several frames late.
  const byNextFrame = await phone.composer.evaluate(async (field: HTMLTextAreaElement) => {
    field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }))
    await new Promise(requestAnimationFrame)
    return [document.querySelector('#log .bubble.me')?.textContent, field.value]
  })
  expect(byNextFrame).toEqual(['**hello**', ''])

  // After the turn the history comes over the same messages. Only then does the check show that
  // the live pieces and their stored copies did not both stay.
  await cloud.until('history', (frame) => frame.reconcile === true)
  // The stars of the user's own line stay as typed, while those of the reply become bold and
  // vanish from its text. Tags in a reply are shown as text and not obeyed.
  await expect.poll(phone.bubbles).toEqual(['**hello**', 'First this.', 'Then <b>that</b>.'])
  // Passing states such as "Thinking…" are announced, too; leaving out whatever has an ellipsis
  // keeps the replies alone.
  const told = phone.page.locator('#announcer > *', { hasNotText: '…' })
  const heard = async () => (await told.allTextContents()).map((words) => words.trim())
  await expect.poll(heard).toEqual(['First this.', 'Then <b>that</b>.'])
  await expect.poll(phone.status).toBe('')
})

test("Enter ends an input method's word and Shift+Enter a line; neither sends", async ({ cloud, desktop }) => {
  await desktop.open('assistant')
  await desktop.composer.focus()
  // The browser's own protocol is needed, because ordinary typing does not open a composition.
  const cdp = await desktop.context.newCDPSession(desktop.page)
  await cdp.send('Input.imeSetComposition', { text: 'nihao', selectionStart: 5, selectionEnd: 5 })
  // 229 is the key code that browsers report while an input method handles the key. This Enter
  // confirms the word and must not send it.
  await cdp.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Enter', windowsVirtualKeyCode: 229 })
  await cdp.send('Input.insertText', { text: '你好' })
  await desktop.page.keyboard.press('Shift+Enter')
  await desktop.page.keyboard.type('there')
  await desktop.page.keyboard.press('Enter')
  // One frame holds both lines. Had either of the earlier Enters sent something, the text would
  // have been only a part of this.
  expect(await cloud.until('text')).toMatchObject({ text: '你好\nthere', brain: 'assistant' })
})

test('where the style sheet cannot grow the field, a long draft is in sight all the same', async ({
  cloud,
  device,
}) => {
  // With no path nothing is loaded yet, which leaves time to add the script. It has to run before
  // the page's own scripts ask what the browser can do.
  const phone = await device({ path: null })
  await phone.context.addInitScript(() => {
    const { supports } = CSS
    // Only the question about field-sizing is answered with no; all others go to the real
    // function, called with CSS as its this, which a native method needs.
    CSS.supports = (...asked: string[]) => asked[0] !== 'field-sizing' && Reflect.apply(supports, CSS, asked)
    addEventListener('DOMContentLoaded', () => {
      // Saying no is not enough: a browser that knows the property would go on growing the field
      // through the style sheet and so hide a script that does nothing.
      document.getElementById('ta')?.style.setProperty('field-sizing', 'fixed')
    })
  })
  await phone.visit()
  await phone.connected()
  // Thirty paragraphs make the log longer than the screen; otherwise nothing could ever be below
  // its last visible line.
  cloud.script((turn) => turn.say('A line.\n\n'.repeat(30)))
  await phone.open('assistant')
  await phone.say('hello')
  await phone.bubble('A line.').waitFor()

  /** The field's height, how much of its text is out of sight, and how much of the log below the last line. */
  const measures = () =>
    phone.page.evaluate(() => {
      const field = document.getElementById('ta') ?? document.body
      const log = document.getElementById('log') ?? document.body
      const below = Math.round(log.scrollHeight - log.clientHeight - log.scrollTop)
      return [field.offsetHeight, field.scrollHeight - field.clientHeight, below]
    })
  // The height of the empty field, kept for the end, when it has to shrink back after the send.
  const [rowPx] = await measures()
  await phone.composer.fill('one\ntwo\nthree')
  // Three lines fit: the field is 92 pixels high and hides nothing. Twenty stop at 120 and scroll
  // inside. Both times the log must stay at its end, although the growing field takes room from
  // it.
  await expect.poll(measures).toEqual([92, 0, 0])
  await phone.composer.fill('line\n'.repeat(20))
  await expect.poll(measures).toEqual([120, expect.any(Number), 0])
  await phone.composer.press('Enter')
  await expect.poll(measures).toEqual([rowPx, 0, 0])
})

test('a line sent from the home screen opens the chat that it went to', async ({ cloud, phone }) => {
  echo(cloud)
  await phone.backToList()
  await phone.say('hello')
  await phone.bubble('re: hello').waitFor()
  expect(await phone.bubbles()).toEqual(['hello', 're: hello'])
})

test('stop keeps what was said, drops what comes late, and says below each line that nobody will answer', async ({
  cloud,
  phone,
}) => {
  await busyThread(cloud, phone)
  await queue(phone, 'next')
  // Lets something of the stopped turn arrive after the stop. The list below has no "Done.", so
  // the phone must have dropped it.
  cloud.faults.late()
  await phone.page.getByRole('button', { name: 'Stop' }).click()
  await expect.poll(() => sendKey(phone)).toBe('Send')

  await phone.say('again')
  await expect.poll(phone.bubbles).toEqual(['wait', 'Working.', 'next', 'again', 're: again'])
  // Used three times: right after the stop, after a change of threads, and after a reload, where
  // the page's memory is gone and only what was kept can bring the note back.
  const expectTold = () => expect.poll(() => fateOf(phone, 'next')).toEqual(["Stopped · won't be answered"])
  await expectTold()
  await phone.open('agent:nova')
  await phone.open('assistant')
  await expectTold()
  await phone.reload()
  await phone.connected()
  await phone.open('assistant')
  await expectTold()
  // This line was sent after the stop and answered, so the note must not spread to it.
  expect(await fateOf(phone, 'again')).toEqual([])
})

test('every tab says what "Stop" has dropped, below files too, and none makes another forget it', async ({
  cloud,
  phone,
}) => {
  await busyThread(cloud, phone)
  await queue(phone, 'next')
  await pick(phone, file('plan.txt', 'text/plain'))
  await phone.say('and this')
  // The line with the file must have reached the cloud before Stop, or the stop would not concern
  // it.
  await cloud.until('user_file')
  const other = await phone.newTab()
  await other.open('assistant')
  await other.bubble('and this').waitFor()
  await phone.page.getByRole('button', { name: 'Stop' }).click()

  const expectTold = async (tab: Device) => {
    for (const line of ['next', 'and this'])
      await expect.poll(() => fateOf(tab, line)).toEqual(["Stopped · won't be answered"])
  }
  await expectTold(phone)
  await expectTold(other)
  // Now the tabs take turns: one reloads, the other sends a line and closes, then the first loads
  // again. A tab that wrote back only its own view of what was dropped would wipe out the note
  // here.
  await phone.reload()
  await other.say('again')
  await other.bubble('re: again').waitFor()
  await other.page.close()
  await phone.reload()
  await phone.open('assistant')
  await expectTold(phone)
})

test.for(['Stop', 'Recall'])('"%s" on a dead line does not pass for done', async (name, { cloud, phone }) => {
  await busyThread(cloud, phone)
  await queue(phone, 'next')
  // The line looks open but carries nothing on. The press must not be taken for done at that
  // point, and after the cut the phone has to say that it failed.
  const cut = cloud.faults.halfOpen()
  await phone.page.getByRole('button', { name }).click()
  cut()
  await phone.page.locator('#status-error', { hasText: 'this didn’t send' }).waitFor()
})

test('after a restart of the service, a reply under a stopped turn number is heard', async ({ cloud, phone }) => {
  await busyThread(cloud, phone)
  await phone.page.getByRole('button', { name: 'Stop' }).click()
  const stopped = await cloud.until('reply_end')
  // Waits for the ready of the first connection, so that the next wait is for the one that follows
  // the restart.
  await cloud.until('ready')
  cloud.faults.restart()
  await cloud.until('ready')

  await phone.say('wait')
  // One "Working." is left from the stopped turn and the second belongs to the new one. A phone
  // that still ignored the old turn number would stay at one.
  await expect.poll(() => phone.bubble('Working.').count()).toBe(2)
  // Makes sure of the test's own ground: after the restart the count of turns really did reach the
  // same number again.
  expect(cloud.journal.frames('reply_start').at(-1)?.turn).toBe(stopped.turn)
})

test('queued lines are edited, recalled and put first, and a draft survives it', async ({ cloud, phone }) => {
  await busyThread(cloud, phone)
  for (const line of ['alpha', 'beta', 'gamma']) await queue(phone, line)
  expect(await phone.status()).toContain('3 of yours waiting in line')

  // The draft steps aside while a queued line is edited, and comes back once the edit has been
  // sent.
  await phone.composer.fill('a draft')
  await press(phone, 'alpha', 'Edit')
  expect(await phone.composer.inputValue()).toBe('alpha')
  await phone.say('omega')
  await expect.poll(() => fateOf(phone, 'omega')).toEqual(['Edited', expect.stringContaining('Queued')])
  expect(await phone.composer.inputValue()).toBe('a draft')

  await press(phone, 'beta', 'Recall')
  await expect.poll(() => fateOf(phone, 'beta')).toEqual(['Recalled'])
  // The edited line stays where "alpha" was, and the recalled one stays in sight with its mark.
  // Neither moves to the end.
  expect(await phone.bubbles()).toEqual(['wait', 'Working.', 'omega', 'beta', 'gamma'])
  // This changes the order of the answers, not of the lines on the screen: "re: gamma" comes
  // before "re: omega" below, although omega still stands above gamma.
  await press(phone, 'gamma', 'Send now')
  await expect.poll(phone.toast).toContain('first in line')

  await cloud.skip(NEXT_TURN_MS)
  await expect
    .poll(phone.bubbles)
    .toEqual(['wait', 'Working.', 'omega', 'beta', 'gamma', 'Done.', 're: gamma', 're: omega'])
  // "beta" never gets an answer, and by then even its mark has gone.
  expect(await phone.page.locator('.msgfate').count()).toBe(0)
})

test('what was spoken into the queue is put right in writing, and answered so', async ({ cloud, phone }) => {
  // Sets what the service will make of the recording, a mishearing that is worth an edit.
  cloud.hear('half passed ate')
  await busyThread(cloud, phone)
  await phone.call('voice', 'record', 2)
  await press(phone, 'half passed ate', 'Edit')
  await phone.say('half past eight')
  await expect.poll(() => fateOf(phone, 'half past eight')).toEqual(['Edited', expect.stringContaining('Queued')])
  await cloud.skip(2 * NEXT_TURN_MS)
  await phone.bubble('re: half past eight').waitFor()
})

test('a waiting line keeps its place when the turn before it ends', async ({ cloud, phone }) => {
  cloud.freeze()
  await busyThread(cloud, phone)
  await queue(phone, 'next')
  // Just as far as the end of the first turn. With NEXT_TURN_MS the waiting line would be
  // answered, and its place before that could not be seen.
  await cloud.skip(TURN_MS)
  // The words alone are not enough: the check waits until the reply bears an id that begins with
  // "s", so the order is read after that change, too.
  await phone.page.locator('.bubble[data-hid^=s]', { hasText: 'Done.' }).waitFor()
  expect(await phone.bubbles()).toEqual(['wait', 'Working.', 'next', 'Done.'])
})

test('whoever scrolls up in a reply is not moved by its next piece, nor by its end', async ({ cloud, phone }) => {
  cloud.script(async (turn) => {
    turn.say(Array.from({ length: 60 }, (_, n) => `Line ${n}`).join('\n'), { thinking: { text: 'Hm.' } })
    await turn.pause(TURN_MS)
    turn.say('Done.')
  })
  const top = () => phone.bubble('Line 0').evaluate((reply) => Math.round(reply.getBoundingClientRect().top))
  await phone.open('assistant')
  await phone.say('long')
  await phone.bubble('Line 0').evaluate(async (reply) => {
    // A bubble that is still moving in would give a position that changes by itself, so its
    // animations finish before anything is measured.
    await Promise.all(reply.getAnimations().map(({ finished }) => finished))
    reply.parentElement?.scrollBy(0, -150)
    // One frame lets the page take note of the scrolling before the next piece arrives.
    await new Promise(requestAnimationFrame)
  })
  const before = await top()

  await cloud.skip(NEXT_TURN_MS)
  await phone.page.locator('.tk').waitFor({ state: 'attached' })
  // The badge counts the one new piece. It shows that the reply went on below, so that the
  // unchanged position is not just that of a log without news.
  await phone.page.locator('#jumpbtm.show', { hasText: '1' }).waitFor()
  expect(await top()).toBe(before)
})

test("the assistant's thoughts stay in its thread, and whoever comes back finds its turn as it stands", async ({
  cloud,
  phone,
}) => {
  cloud.script(async (turn) => {
    turn.think('Let me see.')
    await turn.pause(TURN_MS)
  })
  const thought = phone.page.locator('#thinkline.show')
  const ring = (state: string) => phone.page.locator(`#avatar.${state}`).count()
  await phone.open('assistant')
  await phone.say('hard question')
  await thought.waitFor()
  await phone.backToList()
  await phone.open('agent:nova')
  // The turn goes on in the assistant's thread, yet another thread shows neither its thought nor
  // its status nor its ring.
  expect([await thought.count(), await phone.status(), await ring('thinking')]).toEqual([0, '', 0])
  await phone.open('assistant')
  expect([await phone.status(), await ring('thinking')]).toEqual(['Thinking…', 1])

  // A newer state while the turn runs. Coming back must show this one, not the "Thinking…" that
  // was there at first.
  cloud.faults.send({ type: 'doing', brain: 'assistant', text: 'Reading the plan', act: 'reading' })
  await phone.page.locator('#avatar.reading').waitFor()
  await phone.open('agent:nova')
  await phone.open('assistant')
  expect([await phone.status(), await ring('reading')]).toEqual(['Reading the plan', 1])
})

test('a conversation that was cleared on another device leaves nothing of its turn', async ({
  cloud,
  phone,
  desktop,
}) => {
  cloud.script(async (turn) => {
    turn.think('Let me see.')
    await turn.pause(TURN_MS)
  })
  // Three places show a thought: the line, the block in the log and the ring. A count of 3 before
  // the clear proves that there is something in each to take away.
  const thoughts = desktop.page.locator('#thinkline.show, .tk, #avatar.thinking')
  await Promise.all([phone.open('assistant'), desktop.open('assistant')])
  await desktop.say('hard question')
  await expect.poll(() => thoughts.count()).toBe(3)
  // Without the end of the reply, which would tidy up by itself, the clear alone has to reset
  // status, button and thoughts.
  cloud.faults.lose('reply_end')
  await clearConversation(phone)
  await expect.poll(desktop.bubbles).toEqual([])
  expect([await desktop.status(), await sendKey(desktop), await thoughts.count()]).toEqual(['', 'Send', 0])
})

test.for(['another thread', 'a drop'])(
  "the header's ring does not go on speaking after %s",
  async (cut, { cloud, phone }) => {
    const ring = phone.page.locator('#avatar.speaking')
    await busyThread(cloud, phone)
    await ring.waitFor()
    if (cut === 'a drop') await phone.setOffline(true)
    else {
      await phone.backToList()
      await phone.open('agent:nova')
    }
    // Detached means here that nothing matches the selector any more: the avatar stays and only
    // loses its speaking class.
    await ring.waitFor({ state: 'detached' })
  },
)

test('a double click on send does not stop the reply that it asked for', async ({ cloud, desktop }) => {
  echo(cloud)
  await desktop.open('assistant')
  await desktop.composer.fill('wait')
  // Once the reply runs, the same button means Stop. The second half of a double click would then
  // hit Stop without anyone having meant it.
  await doubleClick(desktop.page.locator('#send'), () => desktop.bubble('Working.').waitFor())
  // A line can only be queued behind a turn that still runs, so this shows that the reply was not
  // cut short.
  await queue(desktop, 'next')
  expect(cloud.journal.frames('barge_in')).toEqual([])
})

test('another device has each line at once, in its place, and what it deletes there is not answered', async ({
  cloud,
  phone,
  desktop,
}) => {
  await desktop.open('assistant')
  await busyThread(cloud, phone)
  await desktop.bubble('Working.').waitFor()
  for (const line of ['one', 'two']) await queue(phone, line)
  await expect.poll(desktop.bubbles).toEqual(['wait', 'Working.', 'one', 'two'])

  await desktop.bubble('one').click({ button: 'right' })
  await desktop.page.getByRole('menuitem', { name: 'Delete' }).click()
  await desktop.page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click()
  await expect.poll(phone.bubbles).toEqual(['wait', 'Working.', 'two'])
  // Long enough for both lines to have been answered, had the deletion reached only the screens
  // and not the queue.
  await cloud.skip(2 * NEXT_TURN_MS)
  await expect.poll(desktop.bubbles).toEqual(['wait', 'Working.', 'two', 'Done.', 're: two'])
  // The phone is compared with the cloud's own record, so both devices and the service agree on
  // what remains.
  await expect.poll(phone.bubbles).toEqual(cloud.texts('assistant'))
})

test('a message that comes before the answer stands below the question', async ({ cloud, phone }) => {
  cloud.freeze()
  cloud.say('assistant', 'Old words.')
  cloud.script((turn) => turn.pause(TURN_MS).then(() => turn.say('My answer.')))
  await phone.open('assistant')
  await phone.say('My question')
  // The news must fall between the start of the reply and its first words, while the place for the
  // answer is still open.
  await cloud.until('reply_start')
  for (const news of ['Atlas is done.', 'So is Nova.']) cloud.say('assistant', news)
  const order = ['Old words.', 'My question', 'Atlas is done.', 'So is Nova.']
  await phone.bubble('So is Nova.').waitFor()
  expect(await phone.bubbles()).toEqual(order)
  await cloud.skip(TURN_MS)
  await expect.poll(phone.bubbles).toEqual([...order, 'My answer.'])
})

test('a device that only looks on shows each turn while it runs, and no longer', async ({ cloud, phone, desktop }) => {
  cloud.script(async (turn) => {
    turn.think('Hm.')
    // Only the first turn reports a doing. The second must show its thinking without inheriting
    // that status.
    if (turn.text === 'one') turn.doing('Working…')
    await turn.pause(TURN_MS)
    turn.say(`re: ${turn.text}`)
  })
  for (const one of [phone, desktop]) await one.open('assistant')
  for (const line of ['one', 'two']) {
    await desktop.say(line)
    await phone.page.locator('.tk-live').waitFor()
    await cloud.skip(NEXT_TURN_MS)
    await phone.bubble(`re: ${line}`).waitFor()
    // Checked after each turn, since a leftover of the first would otherwise pass for the start of
    // the second.
    await expect.poll(async () => [await phone.status(), await phone.page.locator('.tk-live').count()]).toEqual(['', 0])
  }
})

test('an edit that is refused, or lost with the line, comes back before what was typed since', async ({
  cloud,
  device,
}) => {
  const phone = await device({ fakeClock: true })
  await busyThread(cloud, phone)
  await queue(phone, 'alpha')
  // The service never hears of the edits, so it cannot answer them, and the test itself decides
  // what the phone is told.
  cloud.faults.lose('queue_edit', 2)

  await press(phone, 'alpha', 'Edit')
  await phone.say('omega')
  await phone.composer.fill('meanwhile')
  const { cmid } = await cloud.until('turn_queued')
  cloud.faults.send({ type: 'queue_op_result', op: 'edit', brain: 'assistant', cmid, ok: false, reason: 'handed' })
  // The refused words go before the newer ones, on a line of their own, so neither overwrites the
  // other.
  await expect.poll(() => phone.composer.inputValue()).toBe('omega\nmeanwhile')
  await expect.poll(phone.toast).toBe('This message is no longer queued')
  await phone.composer.press('Enter')
  await expect.poll(phone.toast).toBe("Couldn't do that")
  expect(await phone.composer.inputValue()).toBe('omega\nmeanwhile')

  // Emptied, so that the second half starts without a draft that would mix with the returned
  // words.
  await phone.composer.fill('')
  await press(phone, 'alpha', 'Edit')
  await phone.say('second try')
  cloud.faults.drop()
  await expect.poll(() => fateOf(phone, 'alpha')).toEqual([])
  // The phone gives the lost edit some time before it hands the words back. Its clock is moved on
  // instead of waiting for that.
  await phone.page.clock.fastForward(15_000)
  await expect.poll(() => phone.composer.inputValue()).toBe('second try')
})

test('a line that a working agent takes in shows no mark and gets the one answer', async ({ cloud, phone }) => {
  await busyThread(cloud, phone, 'agent:atlas')
  await phone.say('and this')
  // The agent has taken the line into the turn that is running, so it neither waits nor gets a
  // turn of its own: the one reply ends in "Done. + and this".
  await phone.page.locator('.bubble[data-mf-st=handed]').waitFor()
  expect(await fateOf(phone, 'and this')).toEqual([])
  await cloud.skip(NEXT_TURN_MS)
  await expect.poll(phone.bubbles).toEqual(['wait', 'Working.', 'and this', 'Done. + and this'])
})

test('lines that the assistant answered in one reply say so', async ({ cloud, phone }) => {
  await busyThread(cloud, phone)
  await queue(phone, 'and this')
  const { cmid } = await cloud.until('turn_queued')
  const { turn } = await cloud.until('reply_start')
  cloud.faults.send({ type: 'turn_merged_into_running', brain: 'assistant', n: 1, at: 0, cmid, stage: 'read' })
  cloud.faults.send({ type: 'reply_end', brain: 'assistant', turn })
  // Both lines carry the note: the one that began the turn and the one that was merged into it.
  await expect.poll(() => phone.page.locator('.msgfate.merged').count()).toBe(2)
})

test('nothing overtakes a line that still waits for the new connection', async ({ cloud, phone }) => {
  echo(cloud)
  await phone.open('assistant')
  await cloud.until('ready')
  await phone.setOffline(true)
  await phone.say('one')
  // The new connection is ready, but the phone has not yet seen the history. In this gap "one" is
  // still waiting, and a "two" sent straight away would arrive before it.
  const release = cloud.faults.hold('history')
  await phone.setOffline(false)
  await cloud.until('ready')
  await phone.say('two')
  expect(await phone.page.locator('.sendwait').count()).toBe(2)

  release()
  await expect.poll(() => cloud.texts('assistant')).toContain('re: two')
  expect(cloud.journal.frames('text').map(({ text }) => text)).toEqual(['one', 'two'])
  expect(await phone.page.locator('.sendwait').count()).toBe(0)
})

test('a reply whose end is lost does not go on replying', async ({ cloud, device }) => {
  const phone = await device({ fakeClock: true })
  await busyThread(cloud, phone)
  cloud.faults.lose('reply_end')
  expect(await sendKey(phone)).toBe('Stop')
  await cloud.skip(NEXT_TURN_MS)
  // Waits for the phone's own line to get its id, so that the silence is counted from a turn that
  // has gone through.
  await phone.page.locator('.bubble.me[data-hid^="s"]').waitFor()
  await phone.page.clock.fastForward(SILENCE_MS)
  await expect.poll(async () => [await sendKey(phone), await phone.status()]).toEqual(['Send', ''])
})

test('a history with the line and a first piece of its answer does not end the turn', async ({ cloud, phone }) => {
  await busyThread(cloud, phone)
  await queue(phone, 'alpha')
  // The id of the line that the running reply answers. With it, the made-up history entry is
  // recognised as that very line.
  const { replyTo: cmid } = await cloud.until('reply_start')
  const entries = [
    { r: 'me', kind: 'text', text: 'wait', cmid, seq: 1, ts: Date.now() },
    { r: 'cc', kind: 'text', text: 'First piece.', seq: 9, ts: Date.now() },
  ]
  cloud.faults.send({ type: 'history', reconcile: true, brain: 'assistant', entries })
  await phone.bubble('First piece.').waitFor()
  // An answer in the history usually means that the turn is over. Here it is only a first piece,
  // so Stop and the queue mark must both stay.
  expect([await sendKey(phone), await fateOf(phone, 'alpha')]).toEqual(['Stop', [expect.stringContaining('Queued')]])
})

test.for(['Escape', 'the start of its turn'])(
  '%s ends an edit, and the draft is back',
  async (end, { cloud, phone }) => {
    await busyThread(cloud, phone)
    await queue(phone, 'alpha')
    await phone.composer.fill('a draft')
    await press(phone, 'alpha', 'Edit')
    expect(await phone.composer.inputValue()).toBe('alpha')
    // Either the user gives up the edit, or the line's turn begins and leaves nothing to edit. In
    // both cases the draft must come back.
    await (end === 'Escape' ? phone.composer.press('Escape') : cloud.skip(NEXT_TURN_MS))
    await expect.poll(() => phone.composer.inputValue()).toBe('a draft')
    expect(await phone.page.locator('.msgfate.editing').count()).toBe(0)
  },
)

test('a clear waits for its receipt, and the next conversation stays on both devices', async ({
  cloud,
  phone,
  desktop,
}) => {
  echo(cloud)
  cloud.say('assistant', 'Old words.')
  for (const device of [phone, desktop]) {
    await device.open('assistant')
    await device.bubble('Old words.').waitFor()
  }
  const release = cloud.faults.hold('new_session')
  await clearConversation(phone)
  // Sent while the clear is still open. It must stay in the field: sent now, it could end up in
  // the conversation that is about to go.
  await phone.say('new')
  expect([await phone.bubbles(), await phone.composer.inputValue()]).toEqual([['Old words.'], 'new'])

  release()
  await expect.poll(phone.toast).toContain('New topic started')
  for (const device of [phone, desktop]) await expect.poll(device.bubbles).toEqual([])
  await phone.composer.press('Enter')
  await cloud.until('reply_end')
  for (const device of [phone, desktop]) await expect.poll(device.bubbles).toEqual(['new', 're: new'])
})

test('a clear that the service never hears is tried three times and deletes nothing', async ({ cloud, device }) => {
  cloud.say('assistant', 'Old words.')
  const phone = await device({ fakeClock: true, path: null })
  const tries: string[] = []
  // Listens before the page is opened, as a socket that opened earlier would not be reported.
  phone.page.on('websocket', (socket) =>
    socket.on('framesent', ({ payload }) => payload.includes('new_session') && tries.push(String(payload))),
  )
  await phone.visit()
  await phone.connected()
  await phone.open('assistant')
  cloud.faults.lose('new_session', 3)
  await clearConversation(phone)
  await phone.page.clock.runFor(13_500)
  expect(await phone.page.locator('#status-error').textContent()).toContain('Not connected yet')
  // Three frames but only one distinct text: each try repeats the same request, so the service
  // could tell a repeat from a second clear.
  expect([tries.length, new Set(tries).size, await phone.bubbles()]).toEqual([3, 1, ['Old words.']])
})

test('a reply elsewhere leaves a dot that outlasts a reload, until the thread is opened', async ({ cloud, phone }) => {
  await busyThread(cloud, phone, 'agent:nova')
  await phone.open('assistant')
  await cloud.skip(NEXT_TURN_MS)
  await expect.poll(phone.toast).toMatch(/Nova.* replied/)
  // The reply belongs to Nova's thread and must not show up in the one that happens to be open.
  expect(await phone.bubbles()).toEqual([])

  // After the reload the dot can no longer come from what the page had in memory.
  await phone.reload()
  await phone.connected()
  await phone.backToList()
  const dot = phone.row('agent:nova').getByLabel('New reply')
  await expect.poll(() => dot.count()).toBe(1)
  await phone.open('agent:nova')
  await phone.backToList()
  await expect.poll(() => dot.count()).toBe(0)
})

test('a spoken reply leaves its words and a file its name, once each', async ({ cloud, phone }) => {
  await phone.open('assistant')
  const file = { url: '/relay-files/1/plan.pdf', name: 'plan.pdf', mime: 'application/pdf' }
  // First both come live, then again as stored messages with the same rid or url. The second
  // coming must not add a bubble.
  cloud.faults.send({ type: 'voice_end', brain: 'assistant', turn: 1, text: 'Here it is.', rid: 'r1' })
  cloud.faults.send({ type: 'file', brain: 'assistant', ...file })
  await expect.poll(phone.bubbles).toEqual(['Here it is.', '📕 plan.pdf'])

  cloud.say('assistant', { kind: 'voice', text: 'Here it is.', urls: ['/voice/1.wav'], rid: 'r1' })
  cloud.say('assistant', { kind: 'file', ...file })
  // Comes after the two repeats, so once it shows, they have been dealt with and a double would be
  // in sight.
  cloud.say('assistant', 'That is all.')
  await expect.poll(phone.bubbles).toEqual(['Here it is.', '📕 plan.pdf', 'That is all.'])
})

test('a clear on another device also takes the older pages', async ({ cloud, device }) => {
  for (const text of ['Oldest.', 'Older.', 'Newest.']) cloud.say('assistant', text)
  // Only the newest message comes with the first page, so the other two have to be fetched as
  // older pages.
  cloud.me.historyWindow = 1
  const [phone, desktop] = await Promise.all([device(), device({ size: 'desktop' })])
  for (const one of [phone, desktop]) await one.open('assistant')
  // Proves that the older pages are loaded before the clear; otherwise an empty log would say
  // nothing about them.
  await phone.bubble('Oldest.').waitFor()

  // No page may tell the phone of the clear: the receipt alone has to do it.
  cloud.faults.http('/me/history', { hang: true })
  await clearConversation(desktop)
  await expect.poll(phone.bubbles).toEqual([])
})
