/** What has not left the device can be taken back, and then never arrives. */

import { file, pick, picture } from './support/files'
import { type Cloud, type Device, expect, test } from './support/journey'

const MINUTE_MS = 60_000
const RETRY = 'Not sent · tap to resend'

/**
 * Taken from the service's journal and not from the screen, in the order of arrival: a line that a
 * device merely shows as sent does not count.
 */
const sentLines = (cloud: Cloud) => cloud.journal.frames('text').map(({ text }) => text)
/**
 * `attached` is enough, because the dot need not be visible while a chat is open.
 */
const isOffline = ({ page }: Device) => page.locator('#condot:not(.connected)').waitFor({ state: 'attached' })

/** Without a socket, while pages still load. */
function cutOff(cloud: Cloud): () => void {
  // The service answers nothing, so the bubbles that a test compares are the device's own lines.
  cloud.script(() => {})
  // The refusal has to stand before the drop, or the device could be connected again in between.
  // It lasts until the returned function is called.
  const comeBack = cloud.faults.refuse(Number.POSITIVE_INFINITY)
  cloud.faults.drop()
  return comeBack
}

/** In the open chat. Pages still load. */
async function loseLine(cloud: Cloud, phone: Device): Promise<() => void> {
  await phone.open('assistant')
  // There has to be a connection before one can be cut; otherwise the device would look offline
  // before the cut had done anything.
  await phone.connected()
  const comeBack = cutOff(cloud)
  await isOffline(phone)
  return comeBack
}

/** The network's return spares the wait for the next try. */
async function reconnect(comeBack: () => void, ...tabs: Device[]): Promise<void> {
  // Going offline and back makes the page notice a network that returns. The refusal ends in
  // between, so the try which that sets off gets through.
  await tabs[0]?.setOffline(true)
  comeBack()
  await tabs[0]?.setOffline(false)
  for (const tab of tabs) await tab.connected()
}

/**
 * Ends with the question still open, so that a test can let things happen before `answer` closes
 * it.
 */
async function askToDelete(phone: Device, text: string | RegExp): Promise<void> {
  await phone.bubble(text).getByRole('button', { name: 'Delete' }).click()
  await phone.page.getByRole('alertdialog').waitFor()
}

/**
 * Looked up inside the dialog, since a waiting bubble has a "Delete" button of its own.
 */
const answer = ({ page }: Device, name: string) => page.getByRole('alertdialog').getByRole('button', { name }).click()

test('of three lines that wait the middle one is taken back, and the others arrive in order', async ({
  cloud,
  phone,
}) => {
  const comeBack = await loseLine(cloud, phone)
  for (const text of ['one', 'drop the old branch', 'three']) await phone.say(text)
  await askToDelete(phone, 'drop')
  await answer(phone, 'Delete')
  await expect.poll(phone.bubbles).toEqual(['one', 'three'])

  // The reload comes before the connection does, so what is sent afterwards is what the device has
  // stored. A deletion that had changed just the page would bring the middle line back here.
  await phone.reload()
  await phone.open('assistant')
  await reconnect(comeBack, phone)
  await expect.poll(() => sentLines(cloud)).toEqual(['one', 'three'])
  expect(await phone.bubbles()).toEqual(['one', 'three'])
})

test('so is a recording, by a long press, and its sound goes too', async ({ cloud, phone }) => {
  const comeBack = await loseLine(cloud, phone)
  await phone.call('voice', 'record', 1)
  // The sound has to be on disk first, or the count of zero at the end would prove nothing.
  await expect.poll(() => phone.call('voice', 'countOnDisk')).toBe(1)
  // The control: it was said after the recording, so once it has arrived the queue has moved on,
  // and a missing `audio_start` means that the recording was taken back.
  await phone.say('typed')
  const spoken = phone.page.locator('.bubble.me:has(.voice)')
  await spoken.getByText('Waiting to send').waitFor()
  // Held down for 600 ms, the click counts as a long press and brings up the menu.
  await spoken.click({ delay: 600, position: { x: 8, y: 8 } })
  await phone.page.getByRole('menuitem', { name: 'Delete' }).click()
  await answer(phone, 'Delete')
  await spoken.waitFor({ state: 'detached' })
  await reconnect(comeBack, phone)
  await expect.poll(() => sentLines(cloud)).toEqual(['typed'])
  expect(cloud.journal.frames('audio_start')).toEqual([])
  // Looks into the database itself and not through the app. Each handler is set in the same task
  // as its request, so the success event can't come before it.
  const left = await phone.page.evaluate(async () => {
    const open = indexedDB.open('ew_outbox')
    await new Promise((done) => Object.assign(open, { onsuccess: done }))
    const keys = open.result.transaction('audio').objectStore('audio').getAllKeys()
    await new Promise((done) => Object.assign(keys, { onsuccess: done }))
    return keys.result.length
  })
  expect(left).toBe(0)
})

test('what one tab takes back the other does not send, nor show', async ({ cloud, phone }) => {
  const comeBack = await loseLine(cloud, phone)
  for (const text of ['drop it', 'keep it']) await phone.say(text)
  // The mark on the later line shows that both are waiting before a second tab opens and has to
  // find them.
  await phone.bubble('keep it').locator('.sendwait').waitFor()
  const other = await phone.newTab()
  await other.open('assistant')
  await other.bubble('keep it').waitFor()
  await askToDelete(phone, 'drop it')
  await answer(phone, 'Delete')
  await expect.poll(other.bubbles).toEqual(['keep it'])
  // With the first tab closed, whatever is sent now comes from the other one, which has to know of
  // the deletion.
  await phone.page.close()
  await reconnect(comeBack, other)
  await expect.poll(() => sentLines(cloud)).toEqual(['keep it'])
  // After a reload the tab draws from what was kept, so a line that had merely been hidden would
  // come back.
  await other.reload()
  await other.open('assistant')
  await expect.poll(other.bubbles).toEqual(['keep it'])
})

test('while one tab asks about a line, the other does not send it, nor what follows', async ({ cloud, phone }) => {
  const comeBack = await loseLine(cloud, phone)
  for (const text of ['drop it', 'keep it']) await phone.say(text)
  await phone.bubble('keep it').locator('.sendwait').waitFor()
  const other = await phone.newTab()
  await other.open('assistant')
  // The tab that asks is not the one in which the lines were written, so the question has to hold
  // back the first tab as well.
  await askToDelete(other, 'drop it')
  await reconnect(comeBack, phone, other)
  await answer(other, 'Delete')
  // The exact list also shows that "keep it" went out once, though both tabs knew of it.
  await expect.poll(() => sentLines(cloud)).toEqual(['keep it'])
})

test('so can what went into a dead line, before anybody has noticed', async ({ cloud, phone }) => {
  cloud.script(() => {})
  await phone.open('assistant')
  await phone.connected()
  await phone.say('hello')
  // "hello" is acknowledged before the line goes dead, so it is not among those in doubt.
  await cloud.until('input_ack')
  // From here the socket looks open while nothing gets through. The device takes its lines for
  // sent, and shows no mark of waiting.
  const cut = cloud.faults.halfOpen()
  await phone.say('drop the old branch')
  await phone.call('voice', 'record', 1)
  await pick(phone, picture('wrong.png'), file('wrong.txt', 'text/plain'))
  await phone.say('Print these')
  // The bubble without an upload bar in it: the files are uploaded, so taking them back concerns
  // the message and not a running upload.
  await phone.bubble('Print these').and(phone.page.locator(':not(:has(.upbar))')).waitFor()
  await phone.say('keep it')
  const { page } = phone
  // One of each kind: a typed line, a recording, and files with their caption. Each has to be gone
  // before the next press, so that no menu or dialog lies in its way.
  for (const wrong of [phone.bubble('drop'), page.locator('.bubble.me:has(.voice)'), phone.bubble('Print these')]) {
    await wrong.click({ delay: 600, position: { x: 8, y: 8 } })
    await page.getByRole('menuitem', { name: 'Delete' }).click()
    await answer(phone, 'Delete')
    await wrong.waitFor({ state: 'detached' })
  }
  // Ends the dead line. The device connects anew and sends again what was not acknowledged, less
  // what has been deleted.
  cut()
  await expect.poll(() => sentLines(cloud)).toEqual(['hello', 'keep it'])
  expect(await phone.bubbles()).toEqual(['hello', 'keep it'])
  for (const kind of ['audio_start', 'user_file'] as const) expect(cloud.journal.frames(kind)).toEqual([])
})

test('while the question stands nothing leaves; what has arrived meanwhile is not called deleted', async ({
  cloud,
  phone,
}) => {
  cloud.script(() => {})
  await phone.open('assistant')
  await phone.connected()
  await phone.say('hello')
  await cloud.until('input_ack')
  // It arrives, and nobody hears of that.
  for (const sign of ['input_ack', 'history'] as const) cloud.faults.lose(sign, 1)
  // Both signs by which the device could learn of the arrival are lost once, so the line is in the
  // journal while the device still counts it as unconfirmed.
  await phone.say('has arrived')
  await expect.poll(() => sentLines(cloud)).toEqual(['hello', 'has arrived'])
  await phone.setOffline(true)
  // Offline, the unconfirmed line goes back to waiting, which is what makes the question about it
  // possible.
  await phone.bubble('has arrived').locator('.sendwait').waitFor()
  await phone.say('waits')

  await askToDelete(phone, 'has arrived')
  await phone.page.getByText('It may have arrived already').waitFor()
  await phone.setOffline(false)
  // The new connection has confirmed the line while the dialog is still open, so the "Delete" that
  // follows comes too late.
  await phone.bubble('has arrived').locator('.sendwait').waitFor({ state: 'detached' })
  await answer(phone, 'Delete')
  await expect.poll(phone.toast).toBe('Too late — it has been sent')
  // "waits" was held back behind the question and leaves once that is answered.
  await expect.poll(() => sentLines(cloud)).toEqual(['hello', 'has arrived', 'waits'])
  expect(await phone.bubbles()).toEqual(['hello', 'has arrived', 'waits'])

  await phone.setOffline(true)
  await isOffline(phone)
  for (const text of ['doubtful', 'last']) await phone.say(text)
  await askToDelete(phone, 'doubtful')
  await phone.setOffline(false)
  await phone.connected()
  // Connected again, and still both wait: the line in question and the one behind it. Sending the
  // second alone would break the order.
  expect(await phone.page.locator('.sendwait').count()).toBe(2)
  // Cancelling frees both, in the order in which they were said.
  await answer(phone, 'Cancel')
  await expect.poll(() => sentLines(cloud)).toEqual(['hello', 'has arrived', 'waits', 'doubtful', 'last'])
})

test('nor does a recording whose files arrive meanwhile', async ({ cloud, phone }) => {
  cloud.script(() => {})
  await phone.open('assistant')
  await phone.connected()
  await pick(phone, picture('a.png'))
  // The upload hangs until `arrive` is called, so the recording can't leave yet for want of its
  // picture.
  const arrive = cloud.faults.http('/upload', { hang: true })
  await phone.call('voice', 'record', 1)
  const spoken = phone.page.locator('.bubble.me:has(.voice)')
  await spoken.click({ delay: 600, position: { x: 8, y: 8 } })
  await phone.page.getByRole('menuitem', { name: 'Delete' }).click()
  await phone.page.getByRole('alertdialog').waitFor()
  arrive()
  // The picture is there, and nothing but the open question now holds the recording back.
  await spoken.getByText('Waiting to send').waitFor()
  expect(cloud.journal.frames('audio_start')).toEqual([])
  await answer(phone, 'Cancel')
  // Cancelled, it leaves after all, together with the picture picked before it.
  expect(await cloud.until('audio_start')).toMatchObject({ files: [{ name: 'a.png' }] })
})

test('a line that asks for a tap waits for it, and one that was given up can be deleted', async ({ cloud, device }) => {
  const phone = await device({ fakeClock: true })
  await phone.open('assistant')
  await phone.connected()
  let comeBack = cutOff(cloud)
  await isOffline(phone)
  for (const text of ['drop the old branch', 'tidy up']) await phone.say(text)
  // Five and a half minutes without a connection are enough for the lines to stop going by
  // themselves and ask for a tap.
  await phone.page.clock.fastForward(5.5 * MINUTE_MS)
  await phone.bubble('drop').getByText(RETRY).waitFor()

  // A connection, a reload and a second tab are each an occasion to send what waits. Neither line
  // may take it without a tap.
  await reconnect(comeBack, phone)
  await phone.reload()
  await phone.open('assistant')
  const other = await phone.newTab()
  await other.connected()
  await phone.connected()
  await phone.bubble('tidy up').getByText(RETRY).click()
  await expect.poll(() => sentLines(cloud)).toEqual(['tidy up'])
  // The tap counted for its own line; the other goes on asking.
  await phone.bubble('drop').getByText(RETRY).waitFor()

  await other.page.close()
  comeBack = cutOff(cloud)
  // The app is left before the clock is set, so it starts 25 hours later instead of living through
  // the jump.
  await phone.visit('about:blank')
  // 25 times 60 minutes. `Date.now()` is the test's own clock, not the false one of the page.
  await phone.page.clock.setSystemTime(Date.now() + 25 * 60 * MINUTE_MS)
  await phone.visit()
  await phone.open('assistant')
  await askToDelete(phone, 'drop')
  await answer(phone, 'Delete')
  await expect.poll(phone.bubbles).toEqual(['tidy up'])
  await reconnect(comeBack, phone)
  await phone.reload()
  await phone.open('assistant')
  await phone.connected()
  expect(await phone.bubbles()).toEqual(['tidy up'])
  expect(sentLines(cloud)).toEqual(['tidy up'])
})

test.for([
  ['the first', 0],
  ['the second', 1],
] as const)(
  'a line about which %s of two tabs asks leaves from neither, however long the answer takes',
  async ([_, which], { cloud, device }) => {
    const phone = await device({ fakeClock: true })
    await phone.open('assistant')
    await phone.say('hello')
    await cloud.until('input_ack')
    const comeBack = await loseLine(cloud, phone)
    for (const text of ['drop it', 'keep it']) await phone.say(text)
    await phone.bubble('keep it').locator('.sendwait').waitFor()
    const other = await phone.newTab()
    await other.open('assistant')
    // The index is 0 or 1. The fallback is there for the type, which allows for a missing element.
    const asking = [phone, other][which] ?? phone
    await askToDelete(asking, 'drop it')
    await reconnect(comeBack, phone, other)
    // By now a tab sends what one that is frozen has left.
    await phone.page.clock.runFor(30_000)
    await answer(asking, 'Delete')
    // Lines leave in order, so when "keep it" has arrived, a "drop it" that had slipped out would
    // already be in the journal.
    await cloud.until('text', ({ text }) => text === 'keep it')
    expect(sentLines(cloud)).toEqual(['hello', 'keep it'])
  },
)

test('nor does a recording that is older than a day, and was told to leave', async ({ cloud, device }) => {
  const phone = await device({ fakeClock: true })
  const comeBack = await loseLine(cloud, phone)
  await phone.call('voice', 'record', 1)
  const spoken = phone.page.locator('.bubble.me:has(.voice)')
  await spoken.getByText('Waiting to send').waitFor()
  // 25 hours, a day and one more, after which the recording asks for a tap too.
  await phone.page.clock.fastForward(25 * 60 * MINUTE_MS)
  // The tap tells it to leave, and without a connection it goes back to waiting. This is the state
  // in which the question is asked.
  await spoken.getByText(RETRY).click()
  await spoken.getByText('Waiting to send').waitFor()
  await spoken.click({ delay: 600, position: { x: 8, y: 8 } })
  await phone.page.getByRole('menuitem', { name: 'Delete' }).click()
  await phone.page.getByRole('alertdialog').waitFor()
  await reconnect(comeBack, phone)
  // Gives the page's timers a second, with the connection back, in which a recording that ignored
  // the question would leave.
  await phone.page.clock.runFor(1000)
  await answer(phone, 'Delete')
  await spoken.waitFor({ state: 'detached' })
  expect(cloud.journal.frames('audio_start')).toEqual([])
})
