/** Two tabs of one device: neither ends the other's session, and none of their lines is left behind. */

import { lastCode, PASSWORD, signedInAs, signIn, signOut, submitCode } from './support/account'
import { file, pick, picture } from './support/files'
import { expect, stopClock, test } from './support/journey'

const ME = 'me@uvra.test'

test('without remember-me a second tab shares the session, and leaves the first its draft', async ({ device }) => {
  const first = await device({ account: null })
  await first.page.uncheck('#authRemember')
  await signIn(first, ME)
  await first.composer.fill('a draft')

  // The first tab stays open, which is what the session hangs on without remember-me. The second
  // has to find it there, and the first has to come out of it with its draft in the field and no
  // gate over it.
  const second = await first.newTab()
  await signedInAs(second, ME)
  expect([await first.composer.inputValue(), await first.page.isVisible('#authgate')]).toEqual(['a draft', false])
})

test('a reply that one tab shows gets no dot in the other', async ({ cloud, device }) => {
  // The first history of an empty device is no news, nor is what comes with it.
  cloud.say('assistant', 'Hello')
  const phone = await device()
  const other = await phone.newTab()
  await other.open('assistant')
  await other.bubble('Hello').waitFor()
  await other.connected()
  await other.backToList()
  const dots = () => other.page.getByLabel('New reply').count()
  await phone.open('agent:nova')
  cloud.say('agent:nova', 'News')
  cloud.say('agent:atlas', 'More')
  // Nova's reply was sent first, so once the dot of Atlas is there Nova's had its chance too. A
  // count of 1 then means that the chat open in the first tab got none.
  await other.row('agent:atlas').getByLabel('New reply').waitFor()
  await expect.poll(dots).toBe(1)
  await phone.open('agent:atlas')
  await expect.poll(dots).toBe(0)
})

test('a line that was parked in a tab that closes is shown and sent by the other', async ({ cloud, phone }) => {
  cloud.script(() => {})
  const other = await phone.newTab()
  await other.connected()
  for (const tab of [phone, other]) await tab.open('assistant')
  // Takes the whole device off the network, the other tab included, so its line is parked instead
  // of sent. That tab is closed after the waiting mark shows, and the first has to take the line
  // over and keep it ahead of its own 'later'.
  await phone.setOffline(true)
  await other.say('left behind')
  await other.page.locator('.sendwait').waitFor()
  await other.page.close()

  await phone.bubble('left behind').locator('.sendwait').waitFor()
  await phone.say('later')
  await phone.setOffline(false)
  await expect.poll(() => cloud.texts('assistant')).toEqual(['left behind', 'later'])
})

test('so is a voice message', async ({ cloud, phone }) => {
  cloud.script(() => {})
  cloud.hear('left behind')
  const other = await phone.newTab()
  await other.connected()
  for (const tab of [phone, other]) await tab.open('assistant')
  // Refusing comes before the drop, or the tabs could connect again at once. It lasts until
  // comeBack is called.
  const comeBack = cloud.faults.refuse()
  cloud.faults.drop()
  for (const tab of [phone, other]) await tab.page.locator('#condot:not(.connected)').waitFor()
  await other.call('voice', 'record', 1)
  // The tab may close once the recording is on disk; what was still in its memory would go with
  // it.
  await expect.poll(() => other.call('voice', 'countOnDisk')).toBe(1)
  await other.page.close()

  await phone.page.locator('.bubble.me:has(.voice)', { hasText: 'Waiting to send' }).waitFor()
  // The network's return spares the wait for the next try.
  await phone.setOffline(true)
  comeBack()
  await phone.setOffline(false)
  await phone.bubble('left behind').waitFor()
  expect(cloud.journal.frames('audio_start')).toHaveLength(1)
})

test('a tab that is opened while something waits leaves it to the first, and can take it back', async ({
  cloud,
  phone,
}) => {
  cloud.script(() => {})
  await phone.open('assistant')
  await phone.say('zero')
  await cloud.until('input_ack')
  // The file goes out but gets lost, so its line is marked sent without an answer. After the drop
  // it has to wait again, ahead of 'never mind' and 'one'.
  const endLoss = cloud.faults.lose('user_file', Infinity)
  await pick(phone, file('a.txt', 'text/plain'))
  await phone.say('the file')
  await expect.poll(() => phone.stored('ew_outbox_v1')).toContain('"state":"sent"')
  const comeBack = cloud.faults.refuse()
  cloud.faults.drop()
  await phone.bubble('the file').locator('.sendwait').waitFor()
  await phone.say('never mind')
  await phone.say('one')

  const other = await phone.newTab()
  await other.open('assistant')
  await other.bubble('one').locator('.sendwait').waitFor()
  await other.bubble('never mind').getByRole('button', { name: 'Delete' }).click()
  await other.page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click()
  await phone.bubble('never mind').waitFor({ state: 'detached' })
  await phone.setOffline(true)
  endLoss()
  comeBack()
  await phone.setOffline(false)
  for (const tab of [phone, other]) {
    await tab.connected()
    await expect.poll(() => tab.page.locator('.sendwait').count()).toBe(0)
  }
  await other.say('two')
  await phone.bubble('two').waitFor()
  // A file's words travel as its caption, a text's as text, so both kinds give one list in the
  // order of sending. 'never mind' is missing from it because the second tab deleted it before the
  // connection came back.
  const sent = cloud.journal.of('up').flatMap(({ frame: { type, text, caption } }) => {
    return type === 'text' || type === 'user_file' ? (text ?? caption) : []
  })
  expect(sent).toEqual(['zero', 'the file', 'one', 'two'])
})

test('a line that lacked consent waits, and goes with the next once another tab gave it', async ({ cloud, phone }) => {
  cloud.script(() => {})
  await phone.open('assistant')
  await phone.say('zero')
  await cloud.until('input_ack')
  cloud.faults.lose('text')
  await phone.say('one')
  await phone.bubble('one').waitFor()
  // Takes the consent away while 'one' is still unanswered, so that after the drop it has to wait.
  // The consent returns without a storage event in this tab, and the next line is what sets both
  // going, the older first.
  await phone.page.evaluate(() => localStorage.removeItem('ew_consent_v1'))
  cloud.faults.drop()
  await phone.bubble('one').locator('.sendwait').waitFor()

  await phone.page.evaluate(() => localStorage.setItem('ew_consent_v1', '1'))
  await phone.say('two')
  await expect.poll(() => cloud.texts('assistant')).toEqual(['zero', 'one', 'two'])
})

test('a verify screen that was left open lets nobody in after the sign-out', async ({ cloud, device }) => {
  const old = await device({ account: null, path: '/signup.html' })
  await old.page.fill('#f_email', 'new@uvra.test')
  await old.page.fill('#f_pw', PASSWORD)
  await old.page.check('#f_consent')
  await old.page.click('#submitBtn')
  await old.page.locator('#f_code').waitFor()

  const app = await old.newTab()
  await signedInAs(app, 'new@uvra.test')
  await app.page.click('#cosmos-settings')
  await app.page.click('#acctVerifyBtn')
  await submitCode(app, lastCode(cloud))
  await app.page.locator('#authgate').waitFor({ state: 'hidden' })
  await signOut(app)

  // No button is pressed: six digits in the field are enough to set the screen going. The session
  // has been signed out in the other tab, so this must lead to the sign-in form and not into the
  // app.
  await old.page.fill('#f_code', '000000')
  await old.page.waitForURL(/login\.html/)
  expect(await old.page.isVisible('#f_email')).toBe(true)
})

test.for(['typed', 'spoken'])(
  'a line follows its photo with %s words once, however long that takes, and whatever tab is opened meanwhile',
  async (how, { cloud, device }) => {
    const phone = await device({ fakeClock: true })
    cloud.script(() => {})
    await phone.open('assistant')
    await phone.say('hello')
    await cloud.until('input_ack')
    await pick(phone, picture('large.png'))
    const arrive = cloud.faults.http('/upload', { hang: true })
    await (how === 'typed' ? phone.say('What is this?') : phone.call('voice', 'record', 1))
    await phone.page.locator('#log').getByRole('progressbar').waitFor()
    for (const line of ['In one word', 'In English']) await phone.say(line)
    await phone.bubble('In English').getByText('Waiting to send').waitFor()

    const other = await phone.newTab()
    await other.open('assistant')
    await other.connected()
    // By now a tab sends what one that is frozen has left.
    await phone.page.clock.runFor(30_000)
    // The upload ends only after those 30 seconds, so the second tab had time to send the waiting
    // lines ahead of the photo. The order below shows that it did not.
    arrive()
    await cloud.until('text', ({ text }) => text === 'In English')
    for (const tab of [phone, other]) await expect.poll(() => tab.page.locator('.sendwait').count()).toBe(0)
    await phone.page.clock.runFor(5000)
    const sent = cloud.journal.of('up').flatMap(({ frame: { type, text } }) => {
      // The words for the photo travel as a caption or as a recording, and either frame is written
      // down as 'photo'. Both runs so give the same four entries, and a line or photo sent twice
      // would make a fifth.
      return type === 'text' ? text : type === 'user_file' || type === 'audio_start' ? 'photo' : []
    })
    expect(sent).toEqual(['hello', 'photo', 'In one word', 'In English'])
  },
)

test('what stands behind a photo in one tab holds up neither a call nor another chat in the next', async ({
  cloud,
  device,
}) => {
  const phone = await device({ fakeClock: true })
  cloud.script(() => {})
  await phone.open('assistant')
  await phone.say('hello')
  await cloud.until('input_ack')
  await pick(phone, picture('large.png'))
  cloud.faults.http('/upload', { hang: true })
  await phone.say('What is this?')
  await phone.say('In one word')
  await phone.bubble('In one word').getByText('Waiting to send').waitFor()

  const other = await phone.newTab()
  await other.open('assistant')
  await other.connected()
  // What waits for a time-out now waits for ever.
  await stopClock(other)
  await other.call('voice', 'beginSentence')
  await cloud.until('audio_start')
  await other.call('voice', 'endSentence')
  await other.open('agent:nova')
  await other.say('elsewhere')
  await cloud.until('text', ({ text }) => text === 'elsewhere')
  // The upload is never released, so this line still stands behind its photo. The sentence and the
  // line to Nova got past it, the former in the very same chat.
  expect(cloud.texts('assistant')).not.toContain('In one word')
})

test('a photo whose spoken words another tab sends at a tap returns to its tray', async ({ cloud, phone }) => {
  cloud.script(() => {})
  cloud.hear('What is this?')
  await phone.open('assistant')
  await pick(phone, picture('a.png'))
  cloud.faults.http('/upload', { hang: true })
  await phone.call('voice', 'record', 1)
  await phone.page.locator('#log').getByRole('progressbar').waitFor()
  await expect.poll(() => phone.call('voice', 'countOnDisk')).toBe(1)
  const other = await phone.newTab()
  await other.open('assistant')
  // The recording is on disk, so this tab can send it, but the photo is still being uploaded by
  // the first. The words therefore go alone, and the photo returns to the tray there instead of
  // being lost.
  await other.page.getByRole('button', { name: 'Not sent · tap to resend' }).click()
  await phone.page.locator('.attachcell').waitFor()
  await expect.poll(phone.bubbles).toEqual(['What is this?'])
  expect(cloud.journal.frames('audio_start')).toHaveLength(1)
})

test('what a frozen tab has left is sent by the other, and once', async ({ cloud, device }) => {
  const phone = await device({ fakeClock: true })
  cloud.script(() => {})
  await phone.open('assistant')
  await phone.say('hello')
  await cloud.until('input_ack')
  const comeBack = cloud.faults.refuse()
  cloud.faults.drop()
  await phone.page.locator('#condot:not(.connected)').waitFor({ state: 'attached' })
  await phone.say('left behind')
  await phone.bubble('left behind').locator('.sendwait').waitFor()
  const debug = await phone.context.newCDPSession(phone.page)
  await debug.send('Debugger.enable')
  // The listener is set before the pause is asked for. comeBack is called after it has fired, so
  // the frozen tab gets no chance to send its line itself when the service returns.
  const frozen = new Promise((done) => debug.once('Debugger.paused', done))
  await debug.send('Debugger.pause')
  await frozen
  comeBack()

  const other = await phone.newTab()
  await other.open('assistant')
  await other.connected()
  // Nothing but 'hello' yet: the second tab is connected, but leaves the line to the first until
  // time has passed.
  expect(cloud.texts('assistant')).toEqual(['hello'])
  // For the frozen one it passes only when that wakes up.
  const passing = other.page.clock.runFor(30_000)
  await cloud.until('text', ({ text }) => text === 'left behind')
  // Has to come before passing is awaited, as the clock cannot finish in a tab that stands still.
  // Awake again, the first tab must not send 'left behind' a second time.
  await debug.send('Debugger.resume')
  await passing
  await phone.connected()
  await other.say('later')
  await phone.bubble('later').waitFor()
  expect(cloud.texts('assistant')).toEqual(['hello', 'left behind', 'later'])
})
