/** The conversation is just there, whole and in order, on every device; and reading it back is never disturbed. */

import { readFileSync } from 'node:fs'
import type { Locator, Route } from 'playwright-core'
import { announceEntries } from '../cloud/history'
import { addEntry, entriesOf } from '../cloud/store'
import { chip, file, picture } from './support/files'
import { type Cloud, type Device, expect, test, textOf } from './support/journey'

declare global {
  interface Window {
    /** What has left the log. */
    gone: string[]
  }
}

/**
 * The rows that speak of history instead of showing it: that it loads, that there is none earlier,
 * or that some is missing.
 */
const row = ({ page }: Device) => page.locator('#log .histrow')
/**
 * Not drawn gives NaN, with which every comparison is false, so a check on a missing bubble fails
 * instead of passing by chance.
 */
const topOf = async (bubble: Locator) => (await bubble.boundingBox())?.y ?? Number.NaN
const exactly = (device: Device, text: string) => device.bubble(new RegExp(`^${text}$`))
/**
 * Both ends are included: 71 to 80 gives ten lines.
 */
const numbered = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, at) => `line ${from + at}`)
const count = ({ page }: Device) => page.locator('#log .bubble').count()

/** A past of "line 1" to "line `length`", of which the last `window` come with the connection. */
function past(cloud: Cloud, length: number, window = 600): void {
  // Applies to connections made from now on, so a test sets up its past before it opens a device.
  // The window counts over all threads, not for each.
  cloud.me.historyWindow = window
  // Odd lines are the user's, even ones the assistant's. A second call numbers from 1 again, after
  // what is already there.
  for (let n = 1; n <= length; n++) cloud.say('assistant', { r: n % 2 ? 'me' : 'cc', text: `line ${n}` })
}

/**
 * Waiting for `last` makes sure that the history is drawn before the test looks at it. A test that
 * needs the older pages too passes the oldest line.
 */
async function openChat(device: Device, last: string): Promise<Device> {
  await device.open('assistant')
  await exactly(device, last).waitFor()
  return device
}

/** Scrolls the log, and says where its first message stood at that moment. */
function scrollTo({ page }: Device, top: number) {
  return page.locator('#log').evaluate(async (log, top) => {
    // Scrolling and measuring happen in one task, before the page can react to the scroll and draw
    // older lines above. What is returned is therefore the place from which nothing may move.
    log.scrollTop = top
    const first = log.querySelector('.bubble')
    const seen = { text: first?.textContent ?? '', top: first?.getBoundingClientRect().top ?? 0 }
    // Lets a frame pass, with which the page gets its scroll event.
    await new Promise(requestAnimationFrame)
    return seen
  }, top)
}

/** For what takes several steps: each begins at the top. */
async function atTop<Seen>(phone: Device, look: (phone: Device) => Promise<Seen>): Promise<Seen> {
  // Meant to be polled: each older batch is drawn above and pushes the top away, so every try has
  // to scroll there again.
  await scrollTo(phone, 0)
  return look(phone)
}

/** Scroll positions are whole pixels, heights are not. */
async function expectStillAt(bubble: Locator, top: number): Promise<void> {
  // One pixel of leeway, either way. A bubble that is gone gives NaN and fails.
  expect(Math.abs((await topOf(bubble)) - top)).toBeLessThanOrEqual(1)
}

/** The line is cut, and the next brings its history. */
async function comeBack(cloud: Cloud, phone: Device): Promise<void> {
  // Counted before the cut. Without this, `connected` could still be satisfied by the old
  // connection, and the test would run on before the new history was sent.
  const histories = cloud.journal.frames('history').length
  cloud.faults.drop()
  await expect.poll(() => cloud.journal.frames('history').length).toBeGreaterThan(histories)
  await phone.connected()
}

/** Runs in the page. */
function storeNoHistory(): void {
  // The real method is kept for the other keys and called with the storage it was meant for, hence
  // a `function` with its own `this`. The change lasts until the page is reloaded.
  const { setItem } = Storage.prototype
  // What was stored earlier goes too, or a reload would still find the old copy.
  localStorage.removeItem('tamsel_hist')
  Storage.prototype.setItem = function (key, value) {
    if (key === 'tamsel_hist') throw new Error('full')
    setItem.call(this, key, value)
  }
}

async function choose(device: Device, text: string, action: string): Promise<void> {
  // Such an id is given once the history has confirmed a bubble. Waiting for it keeps the menu
  // from being opened on a bubble that the service can't yet name.
  await device.bubble(text).and(device.page.locator('[data-hid^="s"]')).first().click({ button: 'right' })
  await device.page.getByRole('menuitem', { name: action }).click()
}

async function search({ page }: Device, words: string): Promise<void> {
  await page.getByRole('button', { name: 'Search this chat' }).click()
  // The keys go to whatever has the focus, so typing has to wait until the field has it.
  await page.locator('.hsearch input:focus').waitFor()
  await page.keyboard.type(words)
}

test('two devices of one account read the same, also when one was away', async ({ cloud, phone, desktop }) => {
  cloud.script((turn) => void turn.say('Noted.'))
  await Promise.all([phone.open('assistant'), desktop.open('assistant')])
  const expectBoth = async (lines: string[]) => {
    for (const device of [phone, desktop]) await expect.poll(device.bubbles).toEqual(lines)
  }
  await phone.say('ok')
  await expectBoth(['ok', 'Noted.'])

  await phone.setOffline(true)
  await phone.page.locator('#condot.connecting').waitFor({ state: 'attached' })
  // The same word as before, and on both devices: whoever matched lines by their text would take
  // these for copies and drop some.
  await phone.say('ok')
  await desktop.say('ok')
  // Four are the first pair and the desktop's. The phone's "ok" is not among them while it is
  // offline, and so comes last on both devices.
  await expect.poll(() => cloud.texts('assistant')).toHaveLength(4)
  await phone.setOffline(false)
  await expectBoth(['ok', 'Noted.', 'ok', 'Noted.', 'ok', 'Noted.'])

  cloud.say('agent:atlas', 'The build is green.')
  await expect.poll(phone.toast).toMatch(/^Atlas.* replied$/)
  await phone.open('agent:atlas')
  expect(await phone.bubbles()).toEqual(['The build is green.'])
  expect(cloud.journal.of('up').filter(({ frame }) => frame.type === 'client_view_gap')).toEqual([])
})

test('live bubbles stay when the history confirms them, and take its numbers and times', async ({ cloud, phone }) => {
  let endTurn = () => {}
  cloud.script(async (turn) => {
    // Neither `say` is awaited, so `endTurn` is set in the same go in which both replies are sent,
    // before the test can see the second.
    turn.say('First.')
    turn.say('Second.')
    await new Promise<void>((end) => (endTurn = end))
  })
  await phone.open('assistant')
  await phone.say('Go')
  await phone.bubble('Second.').waitFor()
  // Handles hold on to the nodes themselves. A bubble that was drawn anew with the same text would
  // be caught, where a locator would find the new one.
  const live = await phone.page.locator('#log :is(.bubble, .time)').elementHandles()
  endTurn()
  // The three are "Go", "First." and "Second.", each with its id from the history.
  await expect.poll(() => phone.page.locator('#log [data-hid^="s"]').count()).toBe(3)

  expect(await phone.bubbles()).toEqual(['Go', 'First.', 'Second.'])
  // False for a node that was replaced, otherwise the id of a bubble or the time of a time mark.
  const marks = live.map((node) =>
    node.evaluate((el: HTMLElement) => el.isConnected && (el.dataset.hid ?? el.dataset.ts)),
  )
  const stored = entriesOf(cloud.me, 'assistant')
  // Each entry stands for two nodes, its bubble and then its time: number 3 at time 1700 gives
  // "s3.1700" and "1700".
  expect(await Promise.all(marks)).toEqual(stored.flatMap(({ seq, ts }) => [`s${seq}.${ts}`, String(ts)]))
})

test('a reply that came and was deleted behind the list is gone when the chat opens', async ({ cloud, device }) => {
  past(cloud, 2)
  cloud.script((turn) => void turn.say('Regretted.'))
  const phone = await openChat(await device(), 'line 2')
  const desktop = await openChat(await device({ size: 'desktop' }), 'line 2')
  await phone.backToList()
  await desktop.say('Ask')
  // The chat lies behind the list, so the bubble is in the page without being visible.
  await exactly(phone, 'Regretted.').waitFor({ state: 'attached' })
  for (const text of ['Regretted.', 'Ask']) {
    await choose(desktop, text, 'Delete')
    await desktop.page.click('.uicfm .cfmok')
  }
  // Checked while the chat is still closed: the deletion has to reach the storage by itself, not
  // when the chat opens.
  await expect.poll(() => phone.stored('tamsel_hist')).not.toMatch(/Regretted|Ask/)
  await phone.open('assistant')
  await expect.poll(() => phone.bubbles()).toEqual(['line 1', 'line 2'])
})

test('news comes a few to a frame, all of it, and the log stays short and at its end', async ({ cloud, device }) => {
  past(cloud, 70)
  const phone = await openChat(await device(), 'line 70')
  // Of the 70 lines that came, the log draws the newest 60.
  await expect.poll(() => count(phone)).toBe(60)
  // The array stays in the page and the handle reaches it later. The observer is called once for
  // what changed together, so each number says how many bubbles were added in one go.
  const steps = await phone.page.locator('#log').evaluateHandle((log) => {
    const added: number[] = []
    const isNewBubble = ({ addedNodes: [node] }: MutationRecord) => node instanceof Element && node.matches('.bubble')
    new MutationObserver((changes) => added.push(changes.filter(isNewBubble).length)).observe(log, { childList: true })
    return added
  })
  for (const last of [80, 90, 100]) {
    // The ten are first stored quietly and then announced together, so that they reach the device
    // as one batch.
    const news = numbered(last - 9, last).map((text) => addEntry(cloud.me, 'assistant', { text }))
    announceEntries(cloud.me, 'assistant', news)
    await exactly(phone, `line ${last}`).waitFor()
  }

  // Ten that arrive together are spread out, with three at most at a time.
  expect(Math.max(...(await steps.jsonValue()))).toBe(3)
  const shown = await phone.bubbles()
  expect(shown).toEqual(numbered(101 - shown.length, 100))
  // 30 lines were added to 60, so a log of 80 or fewer has let go of some at its top.
  expect(shown.length).toSatisfy((length: number) => length >= 60 && length <= 80)
  // The last line stands above the input field, so the log has followed the news to its end.
  await expect.poll(() => topOf(exactly(phone, 'line 100'))).toBeLessThan(await topOf(phone.composer))
})

test('a reload in the middle of a reply ends with the reply whole, once', async ({ cloud, phone }) => {
  let finish = () => {}
  cloud.script(async (turn) => {
    await turn.say('The first half.')
    // Holds the turn open over the reload until the test calls `finish`.
    await new Promise<void>((go) => {
      finish = go
    })
    await turn.say('The second half.')
  })
  await phone.open('assistant')
  await phone.say('tell me')
  await phone.bubble('The first half.').waitFor()
  await phone.reload()
  await phone.connected()
  await phone.open('assistant')
  // The first half has come by history and the second comes live, or also by history. Either way
  // each has to stand there once.
  finish()
  await expect.poll(phone.bubbles).toEqual(['tell me', 'The first half.', 'The second half.'])
})

test('what the device remembers is there before the cloud answers, and one bad entry stops nothing', async ({
  cloud,
  device,
}) => {
  const stored = cloud.say('assistant', 'from yesterday')
  // While the cloud's history is held back, what the chat shows first can come from the storage.
  const release = cloud.faults.hold('history')
  // A null before the good entry: reading must not stop at it.
  const phone = await device({ storage: { tamsel_hist: JSON.stringify([null, stored]) } })
  await openChat(phone, 'from yesterday')
  release()
  cloud.faults.send({
    type: 'history',
    reconcile: true,
    brain: 'assistant',
    entries: [null, { r: 'cc', seq: 9, ts: Date.now(), text: 'new' }],
  })
  await expect.poll(phone.bubbles).toEqual(['from yesterday', 'new'])
})

test('a device without room for all stores the newest, and shows a line that waits even without any', async ({
  cloud,
  phone,
}) => {
  // 60 times 90,000 are 5.4 million characters, more than browsers usually grant to
  // `localStorage`. The entries are added quietly; the drop below makes the device fetch them.
  for (let n = 1; n <= 60; n++) addEntry(cloud.me, 'assistant', { text: 'x'.repeat(90_000) })
  addEntry(cloud.me, 'agent:nova', { text: 'The newest.' })
  cloud.faults.drop()
  await phone.open('agent:nova')
  await phone.bubble('The newest.').waitFor()
  // Refused over the reload, so that no new connection brings the text and the stored copy has to.
  const comeBack = cloud.faults.refuse()
  cloud.faults.drop()
  await phone.page.locator('#condot:not(.connected)').waitFor()
  await phone.reload()
  await phone.open('agent:nova')
  await phone.bubble('The newest.').waitFor()

  // From here the history can't be stored at all, so the waiting line must survive the reload
  // without it.
  await phone.page.evaluate(storeNoHistory)
  await phone.say('waits')
  await phone.reload()
  await phone.open('agent:nova')
  await phone.bubble('waits').locator('.sendwait').waitFor()
  comeBack()
  await expect.poll(() => cloud.texts('agent:nova').includes('waits')).toBe(true)
})

test('paging back to the very beginning never moves what is being read', async ({ cloud, device }) => {
  past(cloud, 240, 100)
  const phone = await openChat(await device(), 'line 240')
  expect(await count(phone)).toBe(60)

  // Steps of 40 at most: 60 and 40 make the 100 that came with the connection, then 40, 40 and 20
  // reach 200, and another 40 the beginning.
  for (const drawn of [100, 140, 180, 200, 240]) {
    const reading = await scrollTo(phone, 100)
    await expect.poll(() => count(phone)).toBe(drawn)
    // The line that was on top when the scroll began has to stand where it stood, although up to
    // 40 were added above it.
    await expectStillAt(exactly(phone, reading.text), reading.top)
  }
  await expect.poll(() => row(phone).allTextContents()).toEqual(['No earlier messages'])
  expect(await phone.bubbles()).toEqual(cloud.texts('assistant'))
})

test('pictures that load late above the reader move nothing', async ({ cloud, device }) => {
  // Said before the lines, so the pictures stand above them and come in when the reader scrolls
  // up.
  for (const name of ['a', 'b']) cloud.say('assistant', { kind: 'image', url: `/uploads/${name}.svg` })
  past(cloud, 70)
  const phone = await device()
  const asked: Route[] = []
  // The requests are kept and not answered, so the pictures have no size of their own yet.
  await phone.page.route('**/uploads/*', (route) => void asked.push(route))
  await openChat(phone, 'line 70')
  // Measured while the pictures are still missing. Later they grow to 200 pixels each, above this
  // line.
  const reading = await scrollTo(phone, 100)
  await expect.poll(() => asked).toHaveLength(2)

  const body = '<svg xmlns="http://www.w3.org/2000/svg" width="300" height="200"/>'
  await Promise.all(asked.map((route) => route.fulfill({ contentType: 'image/svg+xml', body })))
  for (const picture of await phone.page.locator('img.media').all()) {
    // Waits until each has its full height, or the position would be compared before anything had
    // pushed.
    await expect.poll(async () => (await picture.boundingBox())?.height).toBe(200)
  }
  await expect.poll(async () => Math.abs((await topOf(exactly(phone, reading.text))) - reading.top)).toBeLessThan(2)
})

test('a page that does not come says so, and a tap fetches it', async ({ cloud, device }) => {
  past(cloud, 6, 2)
  // The connection brings two of the six lines. The first request for the others fails, and the
  // one set off by the tap gets through.
  cloud.faults.http('/me/history', { status: 503, times: 1 })
  const phone = await openChat(await device(), 'line 6')
  await phone.page.getByRole('button', { name: "Couldn't load. Try again" }).click()
  await expect.poll(phone.bubbles).toEqual(cloud.texts('assistant'))
})

test('a reader who scrolled up stays put through news, a deletion above and a reconnect', async ({ cloud, device }) => {
  past(cloud, 70)
  const [phone, desktop] = [await openChat(await device(), 'line 70'), await device({ size: 'desktop' })]
  await scrollTo(phone, 1000)
  const reading = exactly(phone, 'line 28')
  // The place and the node: a bubble that was drawn anew at the same height would pass the first
  // check and fail the second.
  const [top, element] = [await topOf(reading), await reading.elementHandle()]

  for (const text of ['news 1', 'news 2', 'news 3']) cloud.say('assistant', text)
  await openChat(desktop, 'news 3')
  await choose(desktop, 'line 16', 'Delete')
  await desktop.page.getByRole('button', { name: 'Delete' }).click()
  await exactly(phone, 'line 16').waitFor({ state: 'detached' })
  cloud.faults.restart()
  // Said right at the restart, so the phone may get it by the new connection's history and not
  // live.
  cloud.say('assistant', 'news 4')
  await exactly(phone, 'news 4').waitFor({ state: 'attached' })

  await expectStillAt(reading, top)
  expect(await element?.evaluate((bubble) => bubble.isConnected)).toBe(true)
  // Four, with the one around the restart counted once, and the deletion not at all.
  await phone.page.getByRole('button', { name: 'Jump to latest, 4 new messages' }).click()
  await expect.poll(() => topOf(exactly(phone, 'news 4'))).toBeLessThan(844)
  await expect.poll(() => phone.page.locator('#jumpbtm.show').count()).toBe(0)
})

// There are 91 entries. A window of 30 or 60 covers part of what is drawn, so a return has to join
// its history to older lines; 600 covers everything.
test.for([30, 60, 600])(
  'with histories of %i a return moves and redraws nothing',
  async (length, { cloud, device }) => {
    const film = readFileSync(new URL('support/film.webm', import.meta.url))
    // Shown first, so the film is the oldest entry and lies outside the shorter windows.
    cloud.show('assistant', file('film.webm', 'video/webm', film))
    past(cloud, 90, length)
    const laptop = await openChat(await device({ size: 'desktop' }), 'line 90')
    await expect.poll(() => atTop(laptop, count)).toBe(91)
    await laptop.page.evaluate(() => {
      const log = document.getElementById('log')
      const line = [...document.querySelectorAll('#log .bubble')].find(({ textContent }) => textContent === 'line 2')
      const film = document.querySelector('video')
      if (!log || !line || !film) throw new Error('Not all is drawn')
      // A selection and a playing film are state that a node loses when it is taken out and put
      // back, even if it looks the same afterwards.
      getSelection()?.selectAllChildren(line)
      // Muted, because browsers may refuse to play sound without a gesture; looped, so that it
      // does not stop by itself at its end.
      Object.assign(film, { muted: true, loop: true })
      void film.play()
      window.gone = []
      // Keeps the text of whatever is removed from the log. An empty text is noted as well, so a
      // removed film without words would show up too.
      const note = ({ removedNodes }: MutationRecord) =>
        window.gone.push(...[...removedNodes].flatMap(({ textContent }) => textContent ?? []))
      new MutationObserver((changes) => changes.forEach(note)).observe(log, { childList: true })
    })

    // Twice, since the second return meets a log to which the first has already added something.
    for (const news of ['news 1', 'news 2']) {
      await comeBack(cloud, laptop)
      cloud.say('assistant', news)
      await exactly(laptop, news).waitFor()
    }
    expect(await laptop.page.evaluate(() => [window.gone, getSelection()?.toString()])).toEqual([[], 'line 2'])
    expect(await laptop.page.locator('video').evaluate((film: HTMLVideoElement) => film.paused)).toBe(false)
  },
)

test('a long absence leaves a gap in sight, where it is, until a tap has filled it', async ({ cloud, device }) => {
  past(cloud, 100, 60)
  const phone = await openChat(await device(), 'line 100')
  await phone.setOffline(true)
  // Added quietly, 700 lines while the phone is away, far more than the 60 that a connection
  // brings.
  for (let n = 101; n <= 800; n++) addEntry(cloud.me, 'assistant', { text: `line ${n}` })
  await phone.setOffline(false)
  await exactly(phone, 'line 800').waitFor()

  const gap = phone.page.getByRole('button', { name: 'Load earlier messages' })
  await expect.poll(() => atTop(phone, () => gap.count())).toBe(1)
  // The neighbours among bubbles and history rows. Time marks are left out, as they may stand in
  // between.
  const beside = () =>
    gap.evaluate((row) => {
      const all = [...document.querySelectorAll('#log > :is(.bubble, .histrow)')]
      return [-1, 1].map((side) => all[all.indexOf(row) + side]?.textContent)
    })
  // Of the 800 lines the newest 560 are there, 241 to 800. The gap stands for the 140 between, 101
  // to 240.
  expect(await beside()).toEqual(['line 100', 'line 241'])

  const pages = () => cloud.journal.of('request').filter(({ path }) => path === '/me/history').length
  const before = pages()
  await comeBack(cloud, phone)
  cloud.say('assistant', 'news')
  await exactly(phone, 'news').waitFor({ state: 'attached' })
  // A further return neither fetches what is missing nor moves the gap: it waits for the tap.
  expect([pages(), await beside()]).toEqual([before, ['line 100', 'line 241']])
  await gap.click()
  await gap.waitFor({ state: 'detached' })
  await expect.poll(() => atTop(phone, phone.bubbles)).toEqual(cloud.texts('assistant'))
})

test('old answers that reach a device late are no news', async ({ cloud, device }) => {
  cloud.say('agent:nova', 'From last month.')
  cloud.say('agent:iris', 'From last month, too.')
  // Ten lines in the busy chat leave room for one of the two old answers in a window of 11. The
  // other comes with a later history.
  past(cloud, 10, 11)
  // Held back, so the phone is already in use when the first old answer reaches it and could take
  // it for something new.
  const showHistory = cloud.faults.hold('history')
  const phone = await device({ path: null })
  await phone.visit()
  await phone.open('assistant')
  await phone.say('first things first')
  showHistory()
  await exactly(phone, 'line 10').waitFor()
  // With the busy chat gone, the next history reaches further back.
  await phone.page.locator('#newsession').click()
  await phone.page.locator('.uicfm .cfmok').click()
  await expect.poll(phone.bubbles).toEqual([])
  // This history brings the old answer for which there was no room before.
  await comeBack(cloud, phone)
  cloud.say('agent:juno', 'News.')
  await expect.poll(phone.toast).toMatch(/^Juno.* replied$/)
  // The one mark is Juno's. Nova's and Iris's old answers have set none.
  expect(await phone.page.getByLabel('New reply').count()).toBe(1)
})

test('a line deleted elsewhere before its turn had ended is gone on the device that sent it', async ({
  cloud,
  phone,
  desktop,
}) => {
  cloud.script(async (turn) => {
    await turn.say('Let me see.')
    // The turn never ends, so the line is deleted while its reply is still under way.
    await new Promise(() => {})
  })
  await phone.open('assistant')
  await phone.say('my secret')
  await phone.bubble('Let me see.').waitFor()
  await phone.setOffline(true)
  await desktop.open('assistant')
  // Deleted while the phone is offline. It hears of it with its return, where it must not put its
  // own copy back.
  await choose(desktop, 'my secret', 'Delete')
  await desktop.page.click('.uicfm .cfmok')
  await desktop.bubble('my secret').waitFor({ state: 'detached' })
  await phone.setOffline(false)
  await phone.bubble('my secret').waitFor({ state: 'detached' })
  // The stored copy has to go too, or the next start would show the line again.
  await expect.poll(() => phone.stored('tamsel_hist')).not.toContain('my secret')
})

test('what is said while an empty chat asks for its history stands there once', async ({ cloud, device }) => {
  cloud.script((turn) => turn.say('Hello.'))
  const phone = await device()
  // The text can reach the phone in three ways: by the page it asked for, by the live reply, and
  // by the history. All three are held back here, to be let go one at a time.
  const page = cloud.faults.http('/me/history', { hang: true, times: 1 })
  const words = cloud.faults.hold('cctext')
  const copies = cloud.faults.hold('history')
  await phone.open('agent:nova')
  await phone.say('Hi')
  // Both lines are stored before the page is let go, so its answer can hold them as well.
  await expect.poll(() => entriesOf(cloud.me, 'agent:nova').map(({ text }) => text)).toEqual(['Hi', 'Hello.'])

  page()
  await expect.poll(() => row(phone).allTextContents()).toEqual(['No earlier messages'])
  words()
  // `first` lets this pass even with two such bubbles, so that a double shows in the comparison
  // below.
  await phone.bubble('Hello.').first().waitFor()
  expect(await phone.bubbles()).toEqual(['Hi', 'Hello.'])
  copies()
})

test('a quiet chat behind a busy one says that it loads, and is stored through short histories', async ({
  cloud,
  device,
}) => {
  cloud.say('agent:nova', 'Quiet.')
  // The 30 newest are all from the busy chat, so the quiet one has to ask for its own.
  past(cloud, 40, 30)
  const phone = await device()
  const answer = cloud.faults.http('/me/history', { hang: true })
  await phone.open('agent:nova')
  // While the answer hangs, the chat must not pass for empty.
  await expect.poll(() => row(phone).allTextContents()).toEqual(['Loading…'])
  answer()
  await phone.bubble('Quiet.').waitFor()

  const reloadWithoutLine = async () => {
    // Refused before the drop, so the reloaded page has no connection that could bring its
    // history. The caller gets the function that ends this.
    const comeBack = cloud.faults.refuse()
    cloud.faults.drop()
    await phone.reload()
    await phone.open('agent:nova')
    await phone.bubble('Quiet.').waitFor()
    return comeBack
  }
  const giveLineBack = await reloadWithoutLine()
  giveLineBack()
  await phone.connected()

  await phone.setOffline(true)
  // 40 lines were missed and 30 come, so this history neither reaches the quiet chat nor joins on
  // to the busy one.
  for (let n = 41; n <= 80; n++) addEntry(cloud.me, 'assistant', { text: `line ${n}` })
  await phone.setOffline(false)
  // The quiet chat is still stored, next to the newest line of the busy one. A short history adds
  // to the storage and does not replace it.
  await expect.poll(() => phone.stored('tamsel_hist')).toMatch(/Quiet.*line 80/)
  await reloadWithoutLine()
})

test('what is cleared or deleted in a quiet chat leaves the storage of every device', async ({ cloud, device }) => {
  cloud.say('agent:nova', 'Cleared.')
  cloud.say('agent:iris', 'Deleted.')
  past(cloud, 40, 30)
  const [phone, desktop] = [await device(), await device({ size: 'desktop' })]
  // Both chats lie outside the window, so each device has to open them before it has anything to
  // store. The desktop ends in Nova's chat, the one that is cleared below.
  for (const [thread, text] of Object.entries({ 'agent:iris': 'Deleted.', 'agent:nova': 'Cleared.' })) {
    for (const one of [phone, desktop]) {
      await one.open(thread)
      await one.bubble(text).waitFor()
    }
  }
  // The phone stands in a third chat, so what it removes from its storage is not what it has on
  // screen.
  await phone.open('assistant')
  const stored = () => phone.stored('tamsel_hist')
  await expect.poll(stored).toMatch(/Cleared.*Deleted/)

  await desktop.page.locator('#newsession').click()
  await desktop.page.locator('.uicfm .cfmok').click()
  await expect.poll(stored).not.toContain('Cleared')
  await desktop.open('agent:iris')
  await choose(desktop, 'Deleted.', 'Delete')
  await desktop.page.click('.uicfm .cfmok')
  await expect.poll(stored).not.toContain('Deleted')
})

test('a search jumps into old pages, and shows the gap that is left', async ({ cloud, device }) => {
  cloud.say('assistant', 'The key is under the mat.')
  // The sentence lies 640 lines back, and 60 come with the connection. The jump needs an old page
  // that does not join on to what is drawn.
  past(cloud, 640, 60)
  const desktop = await openChat(await device({ size: 'desktop' }), 'line 640')
  const { page } = desktop

  await search(desktop, 'nothing like it')
  await page.getByText('No results').waitFor()
  await page.getByRole('searchbox').fill('under the')
  // Only the words that match are marked, not the whole sentence.
  await expect.poll(() => page.locator('.hs-hit mark').allTextContents()).toEqual(['under the'])
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  // The bubble flashes and has the focus, so the keyboard can go on from there.
  await page.locator('.bubble.hflash:focus', { hasText: 'under the mat' }).waitFor()

  const gap = page.getByRole('button', { name: 'Load earlier messages' })
  await gap.waitFor()
  // Below the upper edge: the jump has not scrolled past its goal.
  expect(await topOf(desktop.bubble('under the mat'))).toBeGreaterThan(0)
  await gap.click()
  // After the tap the log holds the conversation whole and in order, with no line doubled where
  // the pieces meet.
  await expect.poll(desktop.bubbles).toEqual(cloud.texts('assistant'))
  await gap.waitFor({ state: 'detached' })
})

test('a search shows its failure and its newest hits, however far it was scrolled', async ({ cloud, device }) => {
  past(cloud, 70)
  const phone = await openChat(await device(), 'line 70')
  const { page } = phone
  await search(phone, 'line')
  await page.locator('.hs-hit').first().waitFor()
  const hits = await page.locator('.hs-hit').count()
  // The first hits are there. The next request fails, while the list is scrolled down to its
  // button.
  cloud.faults.http('/me/history/search', { status: 500, times: 1 })
  await page.getByRole('button', { name: 'Earlier results' }).click()
  // The failure has to be in sight, and not somewhere above the scrolled list.
  expect(await topOf(page.getByText('Search failed'))).toBeGreaterThan(0)
  await page.getByText('Search failed').click()
  // The tap on the message tries again, and adds to the hits that were there.
  await expect.poll(() => page.locator('.hs-hit').count()).toBeGreaterThan(hits)

  // Also found in every line, so the list is as long as before and could keep its scroll position.
  // The new hits have to start at the top.
  await page.getByRole('searchbox').fill('ine')
  await expect.poll(() => page.locator('.hs-hit mark').first().textContent()).toBe('ine')
  expect(await topOf(page.locator('.hs-hit').first())).toBeGreaterThan(0)
})

test('the latest jump wins, and finds a notice too', async ({ cloud, device }) => {
  cloud.say('assistant', 'The key is under the mat.')
  past(cloud, 40)
  cloud.say('assistant', { kind: 'notice', text: 'Plan renewed.' })
  // Of the 112 entries the newest 90 come with the connection: these 70 lines, the notice, and 19
  // of the lines before it. The sentence about the key is not among them.
  past(cloud, 70, 90)
  const phone = await openChat(await device(), 'line 70')
  // The first jump needs a page that hangs; the second finds its goal at hand and arrives first.
  const answer = cloud.faults.http('/me/history', { hang: true, times: 1 })
  for (const words of ['under the mat', 'renewed']) {
    await search(phone, words)
    await phone.page.locator('.hs-hit').click()
  }
  const notice = phone.page.locator('#log').getByText('Plan renewed.')
  const top = await topOf(notice)
  expect(top > 0 && top < 844).toBe(true)

  // Listened for before the held answer is let go, or the response could pass unseen.
  const newerPage = phone.page.waitForResponse(/after=/)
  answer()
  await newerPage
  // The first jump's answer came too late and must not pull the reader away from the notice.
  await expectStillAt(notice, top)
})

test('the keyboard deletes a message and stays in the log', async ({ cloud, device }) => {
  past(cloud, 3)
  const desktop = await openChat(await device({ size: 'desktop' }), 'line 3')
  const { page } = desktop
  // Whoever listens hears whose message it is, and which.
  await page.getByRole('log', { name: 'Cloud Assistant', exact: true }).waitFor()
  await page.getByRole('group', { name: 'Me line 3', exact: true }).waitFor()
  // One step back from the button leads into the log, where Enter opens the menu of the message
  // that has the focus.
  await page.locator('#newsession').press('Shift+Tab')
  await page.keyboard.press('Enter')
  // The arrow moves within the menu to its "Delete", and the dialog that follows is answered by
  // keyboard as well.
  await page.locator('.mm-item:focus').press('ArrowLeft')
  await page.keyboard.press('Enter')
  await page.getByRole('button', { name: 'Delete' }).press('Enter')
  // The focused bubble is gone, so the focus has to move to one that is left. Otherwise the
  // keyboard would start over at the top of the page.
  await expect.poll(() => page.locator('.bubble:focus').allTextContents()).toEqual(['line 2'])
})

test('behind the list, a screen reader tells of a line that was lost', async ({ cloud, device }) => {
  past(cloud, 2)
  const phone = await openChat(await device(), 'line 2')
  // The frame is lost on its way, so the line is drawn as sent and the cloud knows nothing of it.
  cloud.faults.lose('text')
  await phone.say('lost')
  await phone.backToList()
  // Begun before the reconnect and awaited after it, because the announcement may be gone by the
  // time that `comeBack` returns.
  const told = phone.page.locator('#announcer:visible', { hasText: 'Not sent' }).waitFor()
  // The new history lacks the line, which is how the device learns that it was lost.
  await comeBack(cloud, phone)
  await told
})

test('a quote travels with its line and leads back to what it quotes', async ({ cloud, phone, desktop }) => {
  cloud.script(() => {})
  // 301 characters, one more than a quote holds. Each of these faces takes two units in a
  // JavaScript string, so the text is 600 units long.
  cloud.say('assistant', `${'😀'.repeat(299)}ab`)
  await desktop.open('assistant')
  await choose(desktop, '😀', 'Quote')
  await desktop.say('why so happy?')
  await desktop.page.locator('.hqbar').waitFor({ state: 'detached' })

  await phone.open('assistant')
  const quote = phone.bubble('why so happy?').getByRole('button')
  // Cut after 300 characters, 299 faces and the "a". A cut after 300 units would have left 150
  // faces.
  expect(await quote.locator('span').textContent()).toBe(`${'😀'.repeat(299)}a`)
  await quote.click()
  // The tap on the quote leads to the quoted message, which flashes.
  await phone.page.locator('.bubble.cc.hflash').waitFor()
})

test('a quote goes when a file is attached or its conversation is cleared, and waits for its chat, also through a reload', async ({
  cloud,
  desktop,
}) => {
  const { page } = desktop
  const quote = async (text: string) => {
    cloud.say('assistant', text)
    await choose(desktop, text, 'Quote')
    await page.locator('.hqbar').waitFor()
  }
  const quoteGoes = () => page.locator('.hqbar').waitFor({ state: 'detached' })
  await desktop.open('assistant')

  await quote('One.')
  // A file takes the place of the quote.
  await page.locator('#file').setInputFiles({ name: 'a.txt', mimeType: 'text/plain', buffer: Buffer.from('a') })
  await quoteGoes()
  // The attachment is removed again, so that it does not stand in the way of the next quote.
  await page.locator('#attachPrev button').click()

  await quote('Two.')
  await page.locator('#newsession').click()
  await page.locator('.uicfm .cfmok').click()
  await quoteGoes()

  await quote('Three.')
  // Left behind with its chat: gone from view here, but not given up.
  await desktop.open('agent:nova')
  await quoteGoes()
  await desktop.say('elsewhere')
  // The first line that this test sends. It was said in another chat and must not carry the quote
  // along.
  expect(await cloud.until('text')).not.toHaveProperty('quote')
  // Reloaded while the other chat is open, so the quote has to come from what is stored for its
  // own chat.
  await desktop.reload()
  await desktop.open('assistant')
  await page.locator('.hqbar', { hasText: 'Three.' }).waitFor()
  await desktop.say('back again')
  await quoteGoes()
  // Sent with the line, and used up by it: the bar above goes.
  await expect.poll(() => cloud.journal.frames('text').at(-1)).toMatchObject({ quote: { text: 'Three.' } })
})

test('a notification leads out of whatever lies over another thread', async ({ cloud, phone }) => {
  const { page } = phone
  // Each function lays one thing over the chat; its key is the selector by which that is found.
  const coverings = {
    '.hsearch': () => search(phone, 'under'),
    '#viewer': () => page.getByAltText('mat').click(),
    '#filepreview': () => chip(phone, 'note.txt').click(),
  }
  cloud.say('assistant', 'The key is under the mat.')
  cloud.show('assistant', picture('mat'))
  cloud.show('assistant', file('note.txt', 'text/plain'))
  for (const [covering, lay] of Object.entries(coverings)) {
    await phone.open('assistant')
    await lay()
    await page.locator(covering).waitFor()
    // Stands in for the service worker, which sends such a message when a notification is tapped.
    // No real notification is needed.
    await page.evaluate(() => {
      const data = { type: 'ew_open', url: '/?b=agent:nova' }
      navigator.serviceWorker.dispatchEvent(new MessageEvent('message', { data }))
    })
    // The covering has to go as well, or the right thread would open underneath it unseen.
    await page.locator(covering).waitFor({ state: 'hidden' })
    expect(await page.textContent('#brainname')).toContain('Nova')
  }
})

test('a jump says that it is on its way, and still arrives when a reconnect overtakes it', async ({
  cloud,
  device,
}) => {
  cloud.say('assistant', 'The key is under the mat.')
  past(cloud, 640, 60)
  const phone = await openChat(await device(), 'line 640')
  await search(phone, 'under the')
  // The page that the jump needs hangs once, which leaves time for a reconnect in between.
  const answer = cloud.faults.http('/me/history', { hang: true, times: 1 })
  // Listened for before the click, so that the request can't be missed.
  const asked = phone.page.waitForRequest(/around=/)
  await phone.page.locator('.hs-hit').click()
  await asked
  await textOf(phone, '#toast').toBe('Loading…')
  const histories = cloud.journal.frames('history').length
  cloud.faults.restart()
  // The new connection's history has been sent before the old answer is let go, so the jump really
  // is overtaken.
  await expect.poll(() => cloud.journal.frames('history').length).toBeGreaterThan(histories)
  answer()
  await phone.page.locator('.bubble.hflash', { hasText: 'under the mat' }).waitFor()
  // The notice of loading goes when the jump has arrived, and does not stay behind.
  await phone.page.locator('#toast').waitFor({ state: 'hidden' })
})

test('deleted on one device, gone on the other; a deletion that failed says so', async ({ cloud, phone, desktop }) => {
  past(cloud, 3)
  await Promise.all([openChat(phone, 'line 3'), openChat(desktop, 'line 3')])
  const remove = async (text: string) => {
    await choose(desktop, text, 'Delete')
    await desktop.page.getByRole('button', { name: 'Delete' }).click()
  }
  cloud.faults.http('/me/history/delete', { status: 500, times: 1 })
  // Refused by the service, so the line stays, as the comparison further down shows.
  await remove('line 1')
  await expect.poll(desktop.toast).toBe("Couldn't delete — it's still there")

  const menu = phone.page.locator('.msgmenu')
  // The menu is open on the very message that is about to be deleted elsewhere. It has to close
  // with it, or it would offer actions on something that is gone.
  await exactly(phone, 'line 2').click({ button: 'right' })
  await menu.waitFor()
  await remove('line 2')
  await expect.poll(phone.bubbles).toEqual(['line 1', 'line 3'])
  expect(await menu.count()).toBe(0)
  await phone.setOffline(true)
  // Deleted while the phone is away, so it has to learn of it on its return.
  await remove('line 3')
  await expect.poll(desktop.bubbles).toEqual(['line 1'])
  await phone.setOffline(false)
  await expect.poll(phone.bubbles).toEqual(['line 1'])
  await expect.poll(() => phone.stored('tamsel_hist')).not.toContain('line 3')
})

test('offline nothing is cleared; a clear reaches the older pages and the device that was away', async ({
  cloud,
  device,
}) => {
  past(cloud, 6, 2)
  cloud.script((turn) => void turn.say('A fresh start.'))
  // Waiting for the oldest line brings in the pages beyond the two lines of the connection, so
  // there is something older for a clear to miss.
  const phone = await openChat(await device({ fakeClock: true }), 'line 1')
  const desktop = await openChat(await device({ size: 'desktop' }), 'line 1')
  const clear = async ({ page }: Device) => {
    await page.locator('#newsession').click()
    await page.locator('.uicfm .cfmok').click()
  }

  await phone.setOffline(true)
  await phone.page.locator('#condot.connecting').waitFor({ state: 'attached' })
  // Asked for without a connection: the device has to report the failure and keep what it shows.
  await clear(phone)
  await phone.page.locator('#status-error.show').waitFor()
  // The red line comes with the first of three tries.
  await phone.page.clock.runFor(2000)
  expect(await phone.bubbles()).toHaveLength(6)

  await clear(desktop)
  await expect.poll(desktop.bubbles).toEqual([])
  await desktop.say('again')
  // The new line and its answer. What was stored before, older pages included, is gone from the
  // cloud.
  await expect.poll(() => cloud.texts('assistant')).toHaveLength(2)
  await phone.setOffline(false)
  // The phone still held all six lines, and has to let go of them and not merge them with the new
  // ones.
  for (const one of [phone, desktop]) await expect.poll(one.bubbles).toEqual(['again', 'A fresh start.'])
})

test('every kind of entry is shown in words', async ({ cloud, phone }) => {
  // The picture's address answers that it is gone, so its entry has to be told in words.
  cloud.faults.http('/uploads/gone.png', { status: 410 })
  cloud.say('assistant', { kind: 'voice', text: 'Spoken words.', urls: ['/voice/1.wav'] })
  cloud.say('assistant', { kind: 'file', name: 'report.pdf', url: '/uploads/report.pdf', text: 'A caption.' })
  cloud.say('assistant', { kind: 'image', name: 'gone.png', url: '/uploads/gone.png' })
  cloud.say('assistant', { kind: 'compact', text: 'Compacted.' })
  cloud.say('assistant', { kind: 'notice', text: 'A notice.' })
  // No text, just work: it is shown as a fold that counts its steps.
  cloud.say('assistant', { text: '', work: { steps: [{ t: 'Read', a: 'cart.ts' }] } })
  await phone.open('assistant')
  // The direct children of the log other than time marks and history rows, since not every kind is
  // a bubble.
  const shown = () => phone.page.locator('#log > :not(.time, .histrow)').allTextContents()
  await expect
    .poll(shown)
    .toEqual([
      '…Spoken words.',
      '📕 report.pdfA caption.',
      '📄 gone.png · This one is no longer available.',
      'Compacted.',
      'AppA notice.',
      'Read files (1)›',
    ])
})

test('whoever reads the thoughts behind the newest answer is not pulled on by the next message', async ({
  cloud,
  phone,
}) => {
  // 60 lines, so that the opened fold pushes the end of the log well out of sight.
  const thoughts = Array.from({ length: 60 }, (_, n) => `Thought ${n}.`).join('\n')
  cloud.say('assistant', { text: 'An answer.', thinking: { text: thoughts } })
  await phone.open('assistant')
  const fold = phone.page.getByRole('button', { name: 'Thinking' })
  await fold.click()
  const { y } = (await fold.boundingBox()) ?? {}
  cloud.say('assistant', 'The next message.')
  await phone.bubble('The next message.').waitFor()
  // The new message is counted on the button instead of being scrolled to.
  await phone.page.locator('#jumpbtm.show', { hasText: '1' }).waitFor()
  // Exactly the same height: the fold being read has not moved at all.
  expect((await fold.boundingBox())?.y).toBe(y)

  // Folded up again, the newest message is back in view, so the log follows the next one and needs
  // no button.
  await fold.click()
  cloud.say('assistant', 'And one more.')
  await phone.bubble('And one more.').waitFor()
  await expect.poll(() => phone.page.locator('#jumpbtm.show').count()).toBe(0)
})
