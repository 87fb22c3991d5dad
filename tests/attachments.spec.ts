/** Sending files, and the composer's menus. */

import { fileURLToPath } from 'node:url'
import type { Locator } from 'playwright-core'
import { UPLOAD_MAX_BYTES } from '@/util/upload-rules'
import { ASSISTANT_SKILLS } from '../cloud/demo/skills'
import { uploadNamed } from '../cloud/files'
import { openSettings, submitGate, tracesOf } from './support/account'
import { caller } from './support/call'
import { endSession, file, pick, picture, watchAddresses } from './support/files'
import { type Cloud, type Device, expect, hold, stopClock, test, textOf } from './support/journey'
import { busyThread, clearConversation, echo, press, queue } from './support/queue'

/**
 * Sends files from the composer and follows them to where they end up: in the thread and with the
 * service, or back in the tray when something stops them. Many tests hold the answer to /upload,
 * change something meanwhile, such as the chat, the consent or the person, and then let the answer
 * go. A user_file frame is what tells the service about uploaded files, so an upload without that
 * frame has not become a message. Routes, faults and waits for events have to stand before the
 * step that sets them off.
 */
const tray = ({ page }: Device) => page.locator('.attachcell').evaluateAll((all) => all.map((el) => el.ariaLabel))
/**
 * naturalWidth is the width of the image data and not of the box on the screen, which tells a
 * small copy from the original. It is 0 until the image has loaded, so callers poll.
 */
const widthOf = (picture: Locator) => picture.evaluate((img) => Reflect.get(img, 'naturalWidth'))
const errorLine = ({ page }: Device) => page.locator('#status-error').textContent()
/**
 * The anchors in the patterns matter: ^/upload$ finds files being sent, ^/uploads/ finds files
 * being fetched back.
 */
const requests = (cloud: Cloud, path: RegExp) => cloud.journal.of('request').filter((one) => path.test(one.path))

test('photos go out with a line, to the thread in which they were picked', async ({ cloud, device }) => {
  const phone = await device()
  const { page } = phone
  const held = await watchAddresses(page)
  await phone.open('assistant')
  await page.click('#compose-plus')
  // The wait and the click start together, because a chooser that opens before anybody listens is
  // missed.
  const [chooser] = await Promise.all([page.waitForEvent('filechooser'), page.click('[data-action="file"]')])
  expect(chooser.isMultiple()).toBe(true)
  // Buffer.concat fills up to the given length with zeros, so the file has 1,100,000 bytes while
  // the picture in it stays 1800 by 600.
  const large = file('b.png', 'image/png', Buffer.concat([picture('', 1800, 600).bytes], 1_100_000))
  await pick(phone, picture('a.png'), picture('unwanted.png'), large, file('notes.txt', 'text/plain'))
  // nth(1) is the second cell, the unwanted picture. Four were picked and one goes, which leaves 3
  // of 6 places taken.
  await page.locator('.attachcell .rm').nth(1).press('Enter')
  expect(await page.textContent('.attachcount')).toBe('3/6')

  await phone.open('agent:nova')
  expect(await tray(phone)).toEqual([])
  await pick(phone, file('for-nova.txt', 'text/plain'))
  await phone.open('assistant')
  const goOn = cloud.faults.http('/upload', { hang: true })
  await phone.say('Which one?')
  await phone.bubble('Which one?').getByRole('progressbar').waitFor()
  // Picked after the send but before its upload is through, this file belongs to the next message
  // and has to stay in the tray.
  await pick(phone, file('later.txt', 'text/plain'))
  goOn()

  const files = [{ name: 'a.png' }, { name: 'b.png' }, { name: 'notes.txt' }]
  expect(await cloud.until('user_file')).toMatchObject({ files, caption: 'Which one?', brain: 'assistant' })
  await expect.poll(() => phone.stored('tamsel_hist')).toMatch(/"seq":4/)
  // Each file has a bubble of its own, and the caption stands on the last: two pictures without
  // text, then the notes with the words, then the reply.
  await expect.poll(() => phone.bubbles()).toEqual(['', '', '📄 notes.txtWhich one?', expect.stringContaining('I got')])
  expect(await tray(phone)).toEqual(['later.txt'])
  // A large one shows as a small copy, and whole in the viewer. Neither comes from the service.
  await expect.poll(() => widthOf(page.getByAltText('b.png'))).toBe(900)
  await page.getByAltText('b.png').click()
  await expect.poll(() => widthOf(page.locator('#viewerImg'))).toBe(1800)
  await page.click('#viewerClose')
  // Two addresses are held for the two pictures on show, and nothing was requested under
  // /uploads/, so both the small copy and the whole picture came from the phone itself.
  expect([await held(), requests(cloud, /^\/uploads/)]).toEqual([2, []])

  await phone.open('agent:nova')
  // The other thread shows no picture, so the addresses have to be given back on leaving; its own
  // file has waited in its tray.
  expect([await tray(phone), await held()]).toEqual([['for-nova.txt'], 0])
  const desktop = await device({ size: 'desktop' })
  await desktop.open('assistant')
  // This device has no copy of its own and shows the picture at its full width.
  await expect.poll(() => widthOf(desktop.page.getByAltText('b.png'))).toBe(1800)
})

test('a file that is dropped goes into the tray, and never takes the place of the app', async ({ device }) => {
  const desktop = await device({ size: 'desktop', path: null })
  const { page, context } = desktop
  const code = hold()
  // Holds back the code for attachments, so that the first drop comes before anything can handle
  // the file.
  await page.route(/\/assets\/attach-/, (route) => code.over.then(() => route.continue()))
  await desktop.visit()
  // Drag events from the DevTools protocol are real input to the browser. If the app left a file
  // drop unhandled, the browser would open the file, which an event made by a script would not
  // bring about.
  const protocol = await context.newCDPSession(page)
  async function drop(name: string): Promise<void> {
    // The folder of these tests is dropped along with the file: it has to be refused with a toast,
    // while the file beside it is kept.
    const files = [fileURLToPath(new URL(`support/${name}`, import.meta.url)), import.meta.dirname]
    const data = { items: [], files, dragOperationsMask: 1 }
    // The moment the pointer reaches another element.
    await protocol.send('Input.dispatchDragEvent', { type: 'dragEnter', x: 600, y: 300, data })
    await protocol.send('Input.dispatchDragEvent', { type: 'drop', x: 600, y: 30, data })
  }
  await desktop.open('assistant')
  await drop('film.webm')
  await textOf(desktop, '#toast').toBe('Loading…')
  // The drop is not repeated. The file has to be kept until the code is here and then appear in
  // the tray.
  code.end()
  await expect.poll(() => tray(desktop)).toEqual(['film.webm'])
  await drop('speech.wav')
  await expect.poll(() => tray(desktop)).toEqual(['film.webm', 'speech.wav'])
  await expect.poll(() => desktop.toast()).toMatch(/^Folders can't be attached/)

  // A link comes as text and not as a file, so it belongs in the composer and must not lead the
  // page away.
  const link = ['text/uri-list', 'text/plain'].map((mimeType) => ({ mimeType, data: 'https://example.com/a' }))
  for (const type of ['dragEnter', 'drop'] as const) {
    const data = { items: link, dragOperationsMask: 1 }
    await protocol.send('Input.dispatchDragEvent', { type, x: 600, y: 300, data })
  }
  await expect.poll(() => desktop.composer.inputValue()).toBe('https://example.com/a')
  await page.click('#backtolist')
  await page.click('.tabnav-btn[data-tab="me"]')
  await drop('speech.wav')
  await page.click('.tabnav-btn[data-tab="chat"]')
  await desktop.open('assistant')
  // There is still just one speech.wav, so the drop outside the chat added nothing, and the
  // context still has its one page, so no file opened in a new one.
  expect([await tray(desktop), context.pages()]).toEqual([['film.webm', 'speech.wav'], [page]])
})

test('files go with the words that were held to talk, also when another chat is opened meanwhile', async ({
  cloud,
  device,
}) => {
  // The empty script sends no reply, so the bubbles counted below are the person's own.
  cloud.script(() => {})
  cloud.hear('what is this?')
  const desktop = await caller(device, { size: 'desktop' })
  await pick(desktop, file('plan.txt', 'text/plain'))
  // With the focus in the composer, the space bar would type a blank instead of starting the
  // recording.
  await desktop.composer.blur()
  await desktop.page.keyboard.down('Space')
  await expect.poll(desktop.mic.open).toBe(1)
  await desktop.mic.speak()
  // The chat changes while the key is still down. Recording and file belong to the chat in which
  // the key was pressed.
  await desktop.open('agent:nova')
  await pick(desktop, file('for-nova.txt', 'text/plain'))
  await desktop.page.keyboard.up('Space')
  expect(await cloud.until('audio_start')).toMatchObject({ brain: 'assistant', files: [{ name: 'plan.txt' }] })
  expect([await tray(desktop), await desktop.bubbles()]).toEqual([['for-nova.txt'], []])
  await desktop.open('assistant')
  await expect.poll(desktop.bubbles).toEqual([expect.stringContaining('plan.txt'), 'what is this?'])
  expect(await tray(desktop)).toEqual([])
})

test('a photo and the words that were spoken with it wait together, through a reload', async ({ cloud, device }) => {
  const phone = await device({ fakeClock: true })
  cloud.script(() => {})
  cloud.hear('hello', 'what is this?')
  await phone.open('assistant')
  await phone.call('voice', 'record', 1)
  await phone.bubble('hello').waitFor()
  // Refusing comes before the drop, or the app could be connected again at once. comeBack() ends
  // it.
  const comeBack = cloud.faults.refuse()
  cloud.faults.drop()
  await phone.page.locator('#condot:not(.connected)').waitFor({ state: 'attached' })
  // With the clock standing still, the time that the words wait for a line cannot run out before
  // the stored state is checked.
  await stopClock(phone)
  await pick(phone, picture('a.png'))
  await phone.call('voice', 'record', 2)
  // The photo is there, and the words still hope for a line.
  await expect.poll(() => phone.stored('ew_outbox_v1')).toContain('a.png')
  await phone.page.clock.resume()
  // The reload discards what was only in memory, so photo and recording have to come back from
  // storage.
  await phone.reload()
  await phone.open('assistant')
  await phone.bubble('Waiting to send').waitFor()
  // A width of 600 shows that the image data survived and not just the name.
  await expect.poll(() => widthOf(phone.page.getByAltText('a.png'))).toBe(600)

  comeBack()
  // The first audio_start belongs to the recording that went out before the drop, the next one to
  // the recording that had to wait.
  await cloud.until('audio_start')
  expect(await cloud.until('audio_start')).toMatchObject({ files: [{ name: 'a.png' }] })
  await expect.poll(phone.bubbles).toEqual(['hello', '', 'what is this?'])
  // The phone's own copy and the message as the service knows it have to be one picture, not two.
  expect(await phone.page.getByAltText('a.png').count()).toBe(1)
})

test('a send that fails says why, and loses neither files nor caption', async ({ cloud, device }) => {
  const phone = await device({ fakeClock: true })
  await phone.open('assistant')
  await stopClock(phone)
  // Picked once for the whole loop: each further round also depends on the file having returned to
  // the tray after the last.
  await pick(phone, file('a.bin', '', Buffer.alloc(200_000)))
  const failed = "Upload didn't go through"
  // Each entry starts a fault and returns the function that ends it, so one loop serves them all.
  // tries is left out where the number of requests is not checked.
  const troubles: [start: () => () => void, told: string, tries?: number][] = [
    [() => cloud.faults.http('/upload', { status: 401 }), "Upload failed: couldn't confirm your session", 2],
    [() => cloud.faults.http('/upload', { status: 413 }), failed, 1],
    [() => cloud.faults.http('/upload', { status: 503 }), failed, 1],
    [() => cloud.faults.http('/upload', { status: 200, body: { ok: false } }), failed, 1],
    [() => cloud.faults.media({ cut: true }), failed],
  ]
  for (const [start, told, tries] of troubles) {
    const before = requests(cloud, /^\/upload$/).length
    const end = start()
    // Two rounds can end in the same words, so the old message is cleared first; otherwise it
    // would pass for the new one.
    await phone.page.evaluate(() => document.getElementById('status-error')?.replaceChildren())
    await phone.say('my words')
    await expect.poll(() => errorLine(phone)).toBe(told)
    await expect.poll(() => phone.composer.inputValue()).toBe('my words')
    // The journal keeps earlier rounds, so the count before is taken off. A 401 is worth a second
    // try, while a 413, a 503 or a 200 with ok: false ends the matter at once.
    if (tries) expect(requests(cloud, /^\/upload$/).length - before).toBe(tries)
    end()
  }

  // Words that are too long for a message are a file themselves, and here the only one that does not get through.
  const long = 'word '.repeat(2000)
  // Breaks off one upload whose name begins with word and lets a.bin through. One part that fails
  // has to bring back the whole message.
  const refuseThem = () => phone.page.route(/\/upload\?name=word/, (route) => route.abort(), { times: 1 })
  await refuseThem()
  await phone.say(long)
  await expect.poll(() => phone.composer.inputValue()).toBe(long)
  expect([await errorLine(phone), await tray(phone)]).toEqual([failed, ['a.bin']])
  await refuseThem()
  // Pasted this time: the long text becomes a file in the tray, apart from the words typed next,
  // and has to be there again after the failure.
  await phone.composer.evaluate((field, text) => {
    const clipboardData = new DataTransfer()
    clipboardData.setData('text/plain', text)
    field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, cancelable: true }))
  }, long)
  await phone.say('my words')
  await expect.poll(() => phone.composer.inputValue()).toBe('my words')
  expect(await tray(phone)).toEqual(['a.bin', expect.stringMatching(/^word.*txt$/)])
  await phone.page.locator('.attachcell .rm').last().click()

  // The file gets through, but the line is gone when it is to be named.
  await phone.page.evaluate(() => {
    // New sockets now lead nowhere while uploads still work. The patch has to come before the
    // drop, since it changes the sockets opened later and not the present one.
    globalThis.WebSocket = class extends WebSocket {
      constructor() {
        super('/nowhere')
      }
    }
  })
  cloud.faults.drop()
  await phone.page.locator('#condot:not(.connected)').waitFor()
  await phone.say('my words')
  await expect.poll(() => errorLine(phone)).toContain('Not connected yet')
  await expect.poll(() => phone.composer.inputValue()).toBe('my words')
  // The file is back in the tray, and no bubble or time is left in the log for a message that did
  // not go out.
  expect([await tray(phone), await phone.page.locator('#log :is(.bubble, .time)').count()]).toEqual([['a.bin'], 0])
  expect(cloud.journal.frames('user_file')).toEqual([])
})

test('what is written behind files waits for them, and holds up no other chat', async ({ cloud, phone }) => {
  echo(cloud)
  const isInput = ({ type }: { type?: unknown }) => type === 'user_file' || type === 'text'
  // Puts captions and texts into one list in the order in which they went up, so that files and
  // plain lines can be compared; other frames fall out as empty lists.
  const sent = () =>
    cloud.journal.of('up').flatMap(({ frame }) => (isInput(frame) ? (frame.caption ?? frame.text) : []))
  await phone.open('agent:atlas')
  await pick(phone, picture('a.png'))
  // One upload is held, so the file in the other chat can pass while this one is stuck.
  const arrive = cloud.faults.http('/upload', { hang: true, times: 1 })
  await phone.say('What is this?')
  await phone.bubble('What is this?').getByRole('progressbar').waitFor()
  await phone.say('In one word')
  await phone.bubble('Waiting to send').waitFor()
  await pick(phone, file('notes.txt', 'text/plain'))
  await phone.say('And this?')
  await expect.poll(phone.bubbles).toHaveLength(3)

  await phone.open('agent:nova')
  await pick(phone, file('plan.txt', 'text/plain'))
  await phone.say('the plan')
  await phone.bubble('re: the plan').waitFor()
  await phone.say('a line')
  await phone.bubble('re: a line').waitFor()
  // Both lines of the second chat are through, and nothing of the first has overtaken its own
  // files.
  expect(sent()).toEqual(['the plan', 'a line'])

  await phone.open('agent:atlas')
  arrive()
  // slice(2) passes over the two lines of the other chat. The three held ones have to leave in the
  // order they were written, although the second had no file to wait for.
  await expect.poll(() => sent().slice(2)).toEqual(['What is this?', 'In one word', 'And this?'])
  const own = () => phone.page.locator('#log .bubble.me').allTextContents()
  await expect.poll(own).toEqual(['What is this?', 'In one word', '📄 notes.txtAnd this?'])
})

test('a file on its way can be called off, and never arrives', async ({ cloud, phone }) => {
  echo(cloud)
  await phone.open('assistant')
  await pick(phone, picture('wrong.png'))
  const arrive = cloud.faults.http('/upload', { hang: true, times: 1 })
  await phone.say('Print this')
  const uploading = phone.bubble('Print this')
  await uploading.getByRole('progressbar').waitFor()
  await phone.say('sorry, wrong picture')
  await phone.bubble('Waiting to send').waitFor()
  await uploading.getByRole('button', { name: 'Cancel' }).click()
  await phone.bubble('re: sorry, wrong picture').waitFor()
  // The answer is let go after the cancel, because an upload that ends late must not revive the
  // message.
  arrive()
  // Calling off drops the picture but gives the words back to the composer.
  expect([await tray(phone), await phone.composer.inputValue()]).toEqual([[], 'Print this'])
  // A later exchange marks the time: had the cancelled message still been sent, its frame would be
  // in the journal by now.
  await phone.say('Never mind')
  await phone.bubble('re: Never mind').waitFor()
  // A picture without words shows as an empty text, so no '' among the bubbles means that none is
  // left behind.
  expect([cloud.journal.frames('user_file'), await phone.bubbles()]).toEqual([[], expect.not.arrayContaining([''])])
})

test('files that go with spoken words can be called off, and the words go without them', async ({ cloud, phone }) => {
  cloud.script(() => {})
  cloud.hear('what is this?')
  await phone.open('assistant')
  await pick(phone, picture('wrong.png'), file('wrong.txt', 'text/plain'))
  cloud.faults.http('/upload', { hang: true })
  // Not awaited yet: the recording waits for its files, and the cancel has to come in between.
  const recording = phone.call('voice', 'record', 1)
  await phone.page.locator('#log .upbar').getByRole('button', { name: 'Cancel' }).click()
  await recording
  expect(await cloud.until('audio_start')).not.toHaveProperty('files')
  await expect.poll(phone.bubbles).toEqual(['what is this?'])
  // Two files were picked but one request was made, so after the cancel the second is not even
  // tried.
  expect([await tray(phone), requests(cloud, /^\/upload$/)]).toEqual([[], [expect.anything()]])
})

test('files on their way stay when consent is withdrawn, and can be sent once it is given again', async ({
  cloud,
  phone,
}) => {
  const { page } = phone
  echo(cloud)
  await phone.open('assistant')
  await pick(phone, file('contract.txt', 'text/plain'))
  const arrive = cloud.faults.http('/upload', { hang: true, times: 1 })
  await phone.say('Is this fair?')
  await phone.bubble('Is this fair?').getByRole('progressbar').waitFor()
  await openSettings(phone)
  await page.click('#metab-consent')
  await page.click('#consent_withdraw')
  // The upload ends only after the consent is gone. Its success must not be followed by the frame
  // that would make it a message.
  arrive()
  await phone.open('assistant')
  expect([await tray(phone), await phone.composer.inputValue()]).toEqual([['contract.txt'], 'Is this fair?'])
  // Enter leads to the question and not to the service; the file goes out with its words once the
  // person agrees.
  await phone.composer.press('Enter')
  await page.locator('#consentgate.open').waitFor()
  expect(cloud.journal.frames('user_file')).toEqual([])
  await page.click('#consent_agree')
  expect(await cloud.until('user_file')).toMatchObject({ name: 'contract.txt', caption: 'Is this fair?' })
})

test('an upload that is stuck ends after a minute, and what was written behind it leaves', async ({
  cloud,
  device,
}) => {
  const phone = await device({ fakeClock: true })
  await phone.open('assistant')
  await stopClock(phone)
  cloud.freeze()
  cloud.faults.slow(1000)
  await pick(phone, file('a.txt', 'text/plain'))
  await phone.say('first')
  await expect.poll(phone.toast).toBe('Uploading…')
  // The bytes are gone but no answer follows, so the minute below is spent waiting for the
  // service.
  await phone.page.locator('.bubble[data-up-pct="100"]').waitFor()
  await phone.say('second')
  await phone.composer.fill('third')
  // At 59 seconds the second line still has to wait, and the one second more makes it 60, where
  // the upload is given up and the line leaves.
  await phone.page.clock.runFor(59_000)
  expect([await phone.composer.inputValue(), cloud.journal.frames('text')]).toEqual(['third', []])
  await phone.page.clock.runFor(1000)
  expect(await cloud.until('text')).toMatchObject({ text: 'second' })
  // The failed words go in front of what is being typed, on a line of their own, so that neither
  // replaces the other.
  await expect.poll(() => phone.composer.inputValue()).toBe('first\nthird')
  expect([await errorLine(phone), await tray(phone)]).toEqual(["Upload didn't go through", ['a.txt']])
})

test('limits are told; odd files break nothing; of a batch, what got through is sent', async ({ cloud, device }) => {
  const phone = await device({ fakeClock: true })
  const { page } = phone
  await phone.open('assistant')
  await stopClock(phone)
  // Made in the page: so many bytes would take the driver half a minute.
  await page.locator('#file').evaluate((chooser: HTMLInputElement, size) => {
    // A chooser's list cannot be filled piece by piece but takes over that of a DataTransfer.
    // Setting it fires no event, hence the change by hand. At one byte over the limit, this is the
    // smallest file that has to be refused.
    const picked = new DataTransfer()
    picked.items.add(new File([new Uint8Array(size)], 'big.mp4', { type: 'video/mp4' }))
    chooser.files = picked.files
    chooser.dispatchEvent(new Event('change'))
  }, UPLOAD_MAX_BYTES + 1)
  await pick(phone, file('second.mp4', 'video/mp4'))
  await expect.poll(phone.toast).toBe('Only 1 video at a time')
  await phone.say('')
  await expect.poll(() => errorLine(phone)).toMatch(/^File too large \(over 25MB\)/)
  // The size is checked before anything is sent, so not a single request may show up.
  expect(requests(cloud, /^\/upload$/)).toEqual([])
  await page.locator('.attachcell .rm').press('Enter')

  // Each file is odd in its own way: no bytes, a picture cut off after 300 bytes, a name of 4 × 74
  // + 4 = 300 characters, a name with a right-to-left override, and one with characters that have
  // a meaning in a URL.
  const odd = [
    file('empty.png', 'image/png', ''),
    file('cut.png', 'image/png', picture('').bytes.subarray(0, 300)),
    file(`${'long'.repeat(74)}.txt`, 'text/plain'),
    file('photo\u202egnp.exe', 'application/x-msdownload'),
    file('a&b=c #1?.txt', 'text/plain'),
  ]
  // With the pictures before and after, 1 + 5 + 1 makes seven, one more than fits, so the last is
  // left out.
  await pick(phone, picture('refused.png'), ...odd, picture('seventh.png'))
  await expect.poll(phone.toast).toBe('Up to 6 attachments at a time')
  // The one refusal falls on the first picture; the five odd files still go out as one message,
  // under their exact names.
  cloud.faults.http('/upload', { status: 413, times: 1 })
  await phone.say('')
  expect(await cloud.until('user_file')).toMatchObject({ files: odd.map(({ name }) => ({ name })), caption: '' })
  await expect.poll(() => phone.toast()).toBe('1 failed to upload')
  expect([await tray(phone), await page.locator('#log .bubble.me').count()]).toEqual([[], 5])
  expect(await page.getByAltText('refused.png').count()).toBe(0)
  // The override is taken out for display. Left in, it would turn round what follows, and the name
  // would read photoexe.png.
  expect(await phone.bubbles()).toContain('📎 photognp.exe')
  // A name of 300 characters without a break must not make the log wider than its box.
  expect(await page.locator('#log').evaluate((log) => log.scrollWidth - log.clientWidth)).toBe(0)
})

test('a text that is too long for a message arrives whole, as a file', async ({ cloud, device }) => {
  const desktop = await device({ size: 'desktop' })
  const { page, composer } = desktop
  // The first line gives the file its name, with colon and slash taken out. Letters beyond ASCII
  // show whether the text survives as bytes.
  const contract = `Rental agreement: flat 4/5\n${'§ words, Wörter, 词语\n'.repeat(1000)}`
  // Looks up the stored file by the path in the frame, so the text itself is compared and not just
  // its announcement. Each call waits for a further user_file.
  const arrived = async () => {
    const { path, name, caption } = await cloud.until('user_file')
    return [name, uploadNamed(cloud.me, path)?.bytes.toString(), caption]
  }
  cloud.say('assistant', 'Is this fair?')
  await busyThread(cloud, desktop)
  await desktop.say(contract)
  expect(await arrived()).toEqual(['Rental agreement flat 4 5.txt', contract.trim(), ''])
  await expect.poll(() => composer.inputValue()).toBe('')

  await desktop.bubble('Is this fair?').click({ button: 'right' })
  await page.click('[data-mm="quote"]')
  const goOn = cloud.faults.http('/upload', { hang: true })
  // Waiting for the request makes sure that the upload has begun before the chat is changed.
  await Promise.all([page.waitForRequest(/\/upload\?/), desktop.say(contract)])
  await desktop.open('agent:nova')
  goOn()
  // A message with files carries no quote, so the quoted line is written at the top of the text
  // file, with a blank line after it.
  expect(await arrived()).toEqual([expect.any(String), `> Is this fair?\n\n${contract.trim()}`, ''])
  await desktop.open('assistant')
  await page.locator('.hqbar').waitFor({ state: 'detached' })

  await queue(desktop, 'a short line')
  await press(desktop, 'a short line', 'Edit')
  // An edit replaces a queued line and cannot become a file, so here the length is refused, the
  // text stays in the composer and no queue_edit goes out.
  await desktop.say(contract)
  await expect.poll(() => errorLine(desktop)).toContain('Too long for one message')
  expect([await composer.inputValue(), cloud.journal.frames('queue_edit')]).toEqual([contract, []])

  const phone = await device()
  await phone.open('assistant')
  // Another device opens the file through its link, which shows that the text can be read there
  // with its letters intact.
  await phone.bubble('Rental agreement flat 4 5.txt').first().getByRole('link').click()
  await phone.page.getByText('§ words, Wörter, 词语').first().waitFor()
})

test('nothing of an upload outlasts its person', async ({ cloud, phone }) => {
  const held = await watchAddresses(phone.page)
  await phone.open('agent:nova')
  // A file parked in another chat's tray has to go as well, not just those on their way in the
  // open one.
  await pick(phone, picture('secret-parked.png'))
  await phone.open('assistant')
  await pick(phone, picture('secret-1.png'), picture('secret-2.png'))
  cloud.faults.http('/upload', { hang: true })
  await Promise.all([phone.page.waitForRequest(/\/upload\?/), phone.say('secret words')])
  // The upload has to be broken off, not just ignored, so the wait for its failure begins before
  // the session ends.
  const aborted = phone.page.waitForEvent('requestfailed', (request) => request.url().includes('/upload?'))
  await endSession(cloud, phone)
  await aborted
  expect([await held(), await tracesOf(phone, ['secret-', 'secret words'])]).toEqual([0, []])
  expect(cloud.journal.frames('user_file')).toEqual([])
})

test('a message with files quotes nothing, and its key sends while a reply runs', async ({ cloud, desktop }) => {
  const { page } = desktop
  cloud.say('assistant', 'Quote me')
  // A script that does not end keeps the reply running, which turns the send key into a stop key
  // until a file is in the tray.
  cloud.script(() => new Promise(() => {}))
  await desktop.open('assistant')
  await desktop.say('Take your time')
  await page.locator('#send[data-mode="stop"]').waitFor()
  await pick(desktop, file('a.txt', 'text/plain'))
  await desktop.bubble('Quote me').click({ button: 'right' })
  await page.click('[data-mm="quote"]')
  expect(await page.locator('.hqbar').count()).toBe(0)
  await page.click('#send[data-mode="send"]')
  expect(await cloud.until('user_file')).toMatchObject({ name: 'a.txt', path: expect.any(String) })
})

test('a slash offers what the thread can do, and Enter is the menu’s only while it has a row', async ({
  cloud,
  desktop,
}) => {
  const { page, composer } = desktop
  const rows = () => page.locator('.slashrow .mdlname').allTextContents()
  const marked = () => page.locator('.slashrow.on .mdlname').textContent()
  // The icon is given as markup. It must not become an element, which the count of img elements in
  // the menu checks below.
  const skills = [...ASSISTANT_SKILLS, { name: 'deploy', source: 'plugin', icon: '<img src=x>' }]
  const master = { id: 'assistant', skills, connectors: [{ name: 'Wiki' }] }
  await desktop.open('assistant')
  // Typed before the skills are known: the open menu says so, and fills in place when the list
  // arrives, without another key.
  await composer.pressSequentially('/pa')
  await page.getByText('skill list is not available yet').waitFor()
  cloud.change(({ dashboardExtras }) => Object.assign(dashboardExtras, { master }))
  await expect.poll(rows).toEqual(['/picture', '/page'])

  await composer.press('ArrowUp')
  // An update that changes nothing, followed by a line that shows when it has arrived. The mark
  // has to stay on /page and not jump back to the first row.
  cloud.change(() => {})
  cloud.say('assistant', 'After the dashboard')
  await desktop.bubble('After the dashboard').waitFor()
  expect(await marked()).toBe('/page')
  await composer.press('Enter')
  expect([await composer.inputValue(), await rows()]).toEqual(['/page ', []])
  // No row fits this text, so Enter has to send it instead of serving the menu.
  await desktop.say('/nothing-like-it')
  expect(await cloud.until('text')).toMatchObject({ text: '/nothing-like-it' })
  await page.locator('#slashmenu').waitFor({ state: 'hidden' })

  await page.locator('#compose-plus').press('Enter')
  await page.keyboard.press('ArrowUp')
  await page.keyboard.press('Enter')
  expect(await rows()).toEqual(['/deploy', 'Wiki'])
  expect(await page.locator('#slashmenu img').count()).toBe(0)
  await page.keyboard.type('wi')
  // A connector is no command: Enter on it writes nothing into the composer and leaves the menu
  // open.
  await page.keyboard.press('Enter')
  expect([await rows(), await composer.inputValue()]).toEqual([['Wiki'], ''])
  await page.keyboard.press('Escape')

  await desktop.open('agent:nova')
  // r and v stand in review in this order but not side by side, and capitals make no difference.
  await composer.pressSequentially('/RV')
  await page.click('.slashrow[data-cmd="review"]')
  expect(await composer.inputValue()).toBe('/review ')

  await composer.fill('the checkout')
  await page.click('#compose-plus')
  await page.getByRole('menuitem', { name: 'Use a skill' }).click()
  // A skill chosen from the menu goes in front of the words already written and does not replace
  // them.
  await page.click('.slashrow[data-cmd="review"]')
  expect(await composer.inputValue()).toBe('/review the checkout')
})

test.for([
  ['its files arrive', ['spoken', 'typed']],
  ['these are called off', ['spoken', 'typed']],
  ['it is deleted', ['typed']],
] as const)('what is typed behind a recording waits until %s', async ([end, expected], { cloud, phone }) => {
  const { page } = phone
  cloud.script(() => {})
  cloud.hear('What is this?')
  await phone.open('assistant')
  await pick(phone, picture('a.png'))
  // The recording has to wait for its picture, so what is typed next has something ahead of it
  // when the test ends that wait in one of three ways.
  const arrive = cloud.faults.http('/upload', { hang: true })
  await phone.call('voice', 'record', 1)
  const callOff = page.locator('#log .upbar').getByRole('button', { name: 'Cancel' })
  await callOff.waitFor()
  await phone.say('typed')
  await phone.open('agent:nova')
  await phone.say('elsewhere')
  // The other chat is not held up: its line arrives while the recording and the typed line still
  // wait.
  await cloud.until('text', ({ text }) => text === 'elsewhere')

  await phone.open('assistant')
  if (end === 'its files arrive') arrive()
  else if (end === 'these are called off') await callOff.click()
  else {
    // Held down for 600 ms, this is a long press, which opens the menu of the message.
    await page.locator('.bubble.me:has(.voice)').click({ delay: 600, position: { x: 8, y: 8 } })
    await page.getByRole('menuitem', { name: 'Delete' }).click()
    await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click()
  }
  await cloud.until('text', ({ text }) => text === 'typed')
  // A recording has no text of its own here, so it enters the list as 'spoken'; a deleted one must
  // not appear at all.
  const sent = cloud.journal.of('up').flatMap(({ frame: { type, text } }) => {
    return type === 'audio_start' ? 'spoken' : type === 'text' ? text : []
  })
  expect(sent).toEqual(['elsewhere', ...expected])
})

test.for([
  { how: 'is late', comes: true },
  { how: 'never comes', comes: false },
  { how: 'comes to another person', comes: true, next: true },
])(
  'what was sent before the code of attachments was here stays with its chat and person: the code $how',
  async ({ comes, next }, { cloud, device }) => {
    const desktop = await device({ size: 'desktop', path: null })
    const { page, composer } = desktop
    const code = hold()
    // The promise settles when code.end() is called, and its value then decides whether the script
    // is delivered or broken off.
    const isThere = code.over.then(() => comes)
    await page.route(/\/assets\/attach-/, async (route) => ((await isThere) ? route.continue() : route.abort()))
    await desktop.visit()
    await desktop.open('agent:atlas')
    // 500 times 19 characters, less the last blank, makes 9499: too long for a message, so it
    // needs the code that is held back.
    const contract = 'A secret contract. '.repeat(500).trim()
    await desktop.say(contract)
    await expect.poll(() => composer.inputValue()).toBe('')
    // A short line needs no such code, but must not overtake the contract that was sent before it.
    await desktop.say('Is it fair?')
    await desktop.open('agent:nova')

    if (next) {
      await endSession(cloud, desktop)
      await page.locator('.acct-row:visible').getByText('Forget').click()
      await submitGate(desktop, cloud.account().email)
      await page.locator('#authgate').waitFor({ state: 'hidden' })
      // Released only once the next person is signed in, so that anything still waiting would now
      // go out under the wrong account.
      code.end()
      await desktop.connected()
      expect(await tracesOf(desktop, ['secret contract', 'Is it fair?'])).toEqual([])
      expect([...cloud.journal.frames('user_file'), ...cloud.journal.frames('text')]).toEqual([])
      return
    }
    // Leaves the chats before the code arrives. What is sent late must not pull the person back
    // into one, which the check of data-screen below confirms.
    await page.locator('#backtolist').click()
    code.end()
    if (comes) {
      const { brain, path } = await cloud.until('user_file')
      expect([brain, uploadNamed(cloud.me, path)?.bytes.toString()]).toEqual(['agent:atlas', contract])
    } else await expect.poll(desktop.toast).toBe("Couldn't reach the server")
    expect(await cloud.until('text')).toMatchObject({ text: 'Is it fair?', brain: 'agent:atlas' })
    expect(await page.getAttribute('body', 'data-screen')).toBe('list')
    await desktop.open('agent:nova')
    expect(await composer.inputValue()).toBe('')
    await desktop.open('agent:atlas')
    // If the code does not come, the contract returns to the composer of its own chat, and the
    // chat opened in between stays empty.
    expect(await composer.inputValue()).toBe(comes ? '' : contract)
  },
)

test('a file that is pasted before its code is here goes along with its words, or waits in its chat', async ({
  cloud,
  device,
}) => {
  const desktop = await device({ size: 'desktop', path: null })
  const { page, composer } = desktop
  const code = hold()
  await page.route(/\/assets\/attach-/, (route) => code.over.then(() => route.continue()))
  await desktop.visit()
  const paste = (name: string) =>
    composer.evaluate((field, name) => {
      // The file exists only in this event, so the app has to take hold of it now, before the code
      // that handles it is here.
      const clipboardData = new DataTransfer()
      clipboardData.items.add(new File(['x'], name, { type: 'text/plain' }))
      field.dispatchEvent(new ClipboardEvent('paste', { clipboardData, cancelable: true, bubbles: true }))
    }, name)
  await desktop.open('agent:nova')
  await paste('for-nova.txt')
  await desktop.open('agent:atlas')
  await paste('for-atlas.txt')
  // The first line takes the file with it, and the second has to wait behind that message.
  for (const words of ['What is this?', 'In one word']) await desktop.say(words)
  await desktop.open('agent:nova')
  code.end()
  const sent = { name: 'for-atlas.txt', caption: 'What is this?', brain: 'agent:atlas' }
  expect(await cloud.until('user_file')).toMatchObject(sent)
  expect(await cloud.until('text')).toMatchObject({ text: 'In one word', brain: 'agent:atlas' })
  // No words were sent in this chat, so its file goes into the tray and is not sent along with the
  // other.
  await expect.poll(() => tray(desktop)).toEqual(['for-nova.txt'])
})

const type = (phone: Device) => phone.say('What are these?')
const speak = (phone: Device) => phone.call('voice', 'record', 1)
/**
 * The end of the sentence is not awaited, because the tests break off the upload it depends on;
 * the catch keeps a rejection from that from failing the run.
 */
async function speakInCall(phone: Device): Promise<void> {
  await phone.call('voice', 'beginSentence')
  phone.call('voice', 'endSentence').catch(() => {})
}

/**
 * Works on the tab it is given, so one helper covers consent that ends here and consent that ends
 * in another tab.
 */
async function withdrawConsent(phone: Device): Promise<void> {
  await openSettings(phone)
  await phone.page.click('#metab-consent')
  await phone.page.click('#consent_withdraw')
}

/**
 * Expects a single spoken message in the thread, since a click that finds several elements fails.
 * The long press opens the menu, and the deletion is then confirmed.
 */
async function deleteSpoken({ page }: Device): Promise<void> {
  await page.locator('.bubble.me:has(.voice)').click({ delay: 600, position: { x: 8, y: 8 } })
  await page.getByRole('menuitem', { name: 'Delete' }).click()
  await page.getByRole('alertdialog').getByRole('button', { name: 'Delete' }).click()
}

// left is the number of bubbles that remain to be resent: a recording stays when consent ends, but
// goes with its thread or when it is deleted itself. A typed line leaves none, hence the default
// of 0.
test.for([
  {
    send: type,
    end: async (phone: Device) => withdrawConsent(await phone.newTab()),
    when: 'consent ends in another tab',
  },
  {
    send: speak,
    end: async (phone: Device) => withdrawConsent(await phone.newTab()),
    when: 'consent ends there',
    left: 1,
  },
  { send: speak, end: withdrawConsent, when: 'consent ends here', left: 1 },
  { send: speak, end: clearConversation, when: 'a new topic begins' },
  { send: speakInCall, end: clearConversation, when: 'a new topic begins in a call' },
  { send: speak, end: deleteSpoken, when: 'the message is deleted' },
  { send: speakInCall, end: deleteSpoken, when: 'a sentence of a call is deleted' },
])('of three files the others stay when $when during the first', async ({ send, end, left = 0 }, { cloud, phone }) => {
  await phone.open('assistant')
  await pick(phone, ...['a.txt', 'b.txt', 'c.txt'].map((name) => file(name, 'text/plain')))
  const goOn = cloud.faults.http('/upload', { hang: true })
  const brokenOff = phone.page.waitForEvent('requestfailed', (request) => request.url().includes('/upload?'))
  await send(phone)
  // The files go up one after the other. Ending matters at the first must keep the other two from
  // starting, so the count is still 1 at the end.
  await expect.poll(() => requests(cloud, /^\/upload$/)).toHaveLength(1)
  await end(phone)
  await brokenOff
  goOn()
  await phone.open('assistant')
  // The first file was already on its way and still has to return, in its old place before the
  // others.
  await expect.poll(() => tray(phone)).toEqual(['a.txt', 'b.txt', 'c.txt'])
  await expect.poll(() => phone.page.getByRole('button', { name: 'Not sent · tap to resend' }).count()).toBe(left)
  expect([await phone.page.locator('#log .bubble').count(), requests(cloud, /^\/upload$/).length]).toEqual([left, 1])
  expect([cloud.journal.frames('user_file'), cloud.journal.frames('audio_start')]).toEqual([[], []])
})

test('files whose thread another tab clears meanwhile stay, and so do their words', async ({ cloud, phone }) => {
  await phone.open('assistant')
  await pick(phone, ...['a.txt', 'b.txt'].map((name) => file(name, 'text/plain')))
  const arrive = cloud.faults.http('/upload', { hang: true, times: 1 })
  await type(phone)
  await expect.poll(() => requests(cloud, /^\/upload$/)).toHaveLength(1)
  const other = await phone.newTab()
  await other.open('assistant')
  await other.connected()
  await clearConversation(other)
  await expect.poll(other.toast).toBe('New topic started. The previous chat was cleared.')
  // The first tab hears of it a moment later.
  await expect.poll(() => phone.stored('ew_outbox_back')).toBeTruthy()
  arrive()
  await expect.poll(() => tray(phone)).toEqual(['a.txt', 'b.txt'])
  // The upload that had begun is not followed by the second file, nor by a frame that would put
  // the files into the cleared thread.
  expect([requests(cloud, /^\/upload$/).length, cloud.journal.frames('user_file')]).toEqual([1, []])
})
