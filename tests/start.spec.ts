/** The first load: what it asks the network for, and what the page offers while its script is still on its way. */

import { crash, type Device, expect, hold, test, textOf } from './support/journey'
import { running, untilLater } from './support/releases'

const APP_SCRIPT = /\/assets\/app-.*\.js$/

/**
 * Opens the page with the app's script held back, and returns the hold; the script goes through
 * once the caller ends it. Waiting for "commit" matters, since the load event would not come while
 * that script is pending. The route stays on the page, so a later navigation within the same test
 * is held as well.
 */
async function startWithoutApp({ page }: Device) {
  const held = hold()
  await page.route(APP_SCRIPT, (route) => held.over.then(() => route.continue()))
  await page.goto('/', { waitUntil: 'commit' })
  await page.locator('#vtoggle').waitFor()
  return held
}

test.for([
  { locale: 'en-US', files: ['app'] },
  { locale: 'ru', files: ['app', 'ru'] },
])('a start in $locale needs the page and $files, asked for together', async ({ locale, files }, { device }) => {
  const phone = await device({ locale, path: null })
  const asked: string[] = []
  const held = hold()
  await phone.page.route(/\.(js|css)$/, async (route) => {
    // Takes the word before the first dash of the file name: /assets/app-x1.js gives "app". A name
    // that does not match is noted as an empty string, which would fail the comparison below.
    const [, name = ''] = /(\w+)[\w-]*\.\w+$/.exec(route.request().url()) ?? []
    asked.push(name)
    // Nothing is delivered until the hold ends, so a file that is requested only after another has
    // arrived would be absent from the list. That is what proves "together". Files outside the
    // expected set are then aborted, and the start must survive it.
    await held.over
    await (files.includes(name) ? route.continue() : route.abort())
  })
  await phone.page.goto('/', { waitUntil: 'commit' })
  await phone.page.locator('#english').waitFor({ state: 'attached' })
  // The update checker is asked for too, but the start does without it.
  await expect.poll(() => asked.toSorted()).toEqual([...files, 'ota'].sort())

  held.end()
  await phone.row('agent:atlas').waitFor()
})

test('what is written before the app is here stays in the field, and goes out once when it is', async ({
  device,
  cloud,
}) => {
  const phone = await device({ path: null, input: 'voice' })
  const { page, composer } = phone
  cloud.script(() => {})
  const held = await startWithoutApp(phone)
  // Two quick clicks must still leave the field open, because the fill below waits for it to be
  // visible and editable.
  await page.getByRole('button', { name: 'Toggle voice' }).dblclick()
  const colourOfSend = () => page.getByLabel('Send').evaluate((key) => getComputedStyle(key).backgroundColor)
  // The button's colour is compared with its own colour on an empty field, so the test does not
  // depend on the theme's actual values.
  const whileEmpty = await colourOfSend()
  await composer.fill('Book a table')
  await expect.poll(colourOfSend).not.toBe(whileEmpty)
  await composer.press('Shift+Enter')
  await composer.pressSequentially('for two')
  // Before the app is here Enter puts a space at the end instead of a line break, and the click on
  // Send after it adds nothing: the field holds "for two " with one space. The text that goes out
  // later has lost that space.
  await composer.press('Enter')
  await page.getByLabel('Send').click()
  expect([await phone.bubbles(), await composer.inputValue()]).toEqual([[], 'Book a table\nfor two '])

  held.end()
  await phone.connected()
  await phone.bubble('Book a table').waitFor()
  expect([await phone.bubbles(), await composer.inputValue()]).toEqual([['Book a table\nfor two'], ''])
  await expect.poll(() => cloud.texts('assistant')).toEqual(['Book a table\nfor two'])
  // The app has taken over the line that the page opened.
  expect(cloud.journal.frames('ready')).toHaveLength(1)
})

test('a second tap on "Send", which meets "Stop" because the app has come meanwhile, stops nothing', async ({
  device,
  cloud,
}) => {
  const phone = await device({ fakeClock: true })
  const { page, composer } = phone
  cloud.changeAgent('atlas', { busy: true })
  await phone.open('agent:atlas')
  const held = await startWithoutApp(phone)
  await page.click('#vtoggle')
  await composer.fill('Then tidy up')
  await page.click('#send')
  // Stops the page's clock a second ahead of its present time, before the app is let in. From here
  // on its timers move just by the steps given to runFor.
  await page.clock.pauseAt((await page.evaluate(() => Date.now())) + 1000)
  held.end()
  const isSent = async () => {
    // Small steps keep the page's time close to the moment of sending, so that the next tap still
    // counts as a second one.
    await page.clock.runFor(10)
    return (await composer.inputValue()) === ''
  }
  await expect.poll(isSent).toBe(true)
  await cloud.until('text')
  await page.click('#send[data-mode="stop"]')
  // Lets 600 ms pass before looking, so a stop that was merely delayed would show as well. The
  // next tap comes after this pause and must work, which proves that the button was not simply
  // dead.
  await page.clock.runFor(600)
  expect(cloud.journal.frames('barge_in')).toEqual([])
  await page.click('#send')
  await cloud.until('barge_in')
})

test('what is written on after Enter, before the app is here, waits for another', async ({ device, cloud }) => {
  const phone = await device()
  await phone.open('assistant')
  await phone.composer.fill('For tonight')
  const held = await startWithoutApp(phone)
  await phone.page.click('#vtoggle')
  await phone.say('Book a table')
  // Typing on takes back the Enter before it: the space that Enter left joins the words to "Book a
  // table for two", and they wait in the field as a draft.
  await phone.composer.pressSequentially('for two')
  // They are this tab's, as long as it lives.
  const other = await phone.newTab('/')
  await other.connected()
  expect(await other.composer.inputValue()).toBe('')
  held.end()
  await phone.connected()
  // The older draft may return a little after the connection, so this waits for it before the
  // whole value is compared. The older text comes first, then a line break, then the new words.
  await expect.poll(() => phone.composer.inputValue()).toContain('For tonight')
  expect([cloud.texts('assistant'), await phone.composer.inputValue()]).toEqual([
    [],
    'For tonight\nBook a table for two',
  ])
})

test('Enter, before the app is here, leaves the cursor in its place and can be undone', async ({ device, cloud }) => {
  const phone = await device({ path: null, input: 'voice' })
  const { composer } = phone
  const held = await startWithoutApp(phone)
  await phone.page.click('#vtoggle')
  await phone.say('milk and bread')
  await composer.press('Home')
  // The cursor is at the start here. Enter must neither move it nor break the line, so that "Buy "
  // lands in front of "milk and bread "; the space at the end is from the first Enter and is not
  // doubled.
  await composer.press('Enter')
  await composer.pressSequentially('Buy ')
  expect(await composer.inputValue()).toBe('Buy milk and bread ')
  await composer.press('ControlOrMeta+A')
  await composer.pressSequentially('x')
  await composer.press('Enter')
  // One undo must bring back the whole text that "x" replaced, although Enter was pressed in
  // between. It also counts as a change after Enter, so nothing is sent when the app comes.
  await composer.press('ControlOrMeta+Z')
  held.end()
  await phone.connected()
  expect([cloud.texts('assistant'), await composer.inputValue()]).toEqual([[], 'Buy milk and bread '])
})

test.for([
  ['a draft', 'is there again'],
  ['a line', 'is sent once'],
] as const)(
  '%s that the app has only just taken over %s, should the page end then',
  async ([what], { device, cloud, expectedErrors }) => {
    expectedErrors.push(/^The tab crashed$/)
    const phone = await device({ path: null, input: 'voice' })
    // So the app does not get to what other tabs have left.
    await phone.page.addInitScript(() => {
      navigator.locks.query = () => new Promise(() => {})
    })
    const held = await startWithoutApp(phone)
    await phone.page.click('#vtoggle')
    await phone.composer.fill('Book a table')
    if (what === 'a line') await phone.composer.press('Enter')
    held.end()
    await phone.connected()
    // The line must have reached the cloud before the crash, or the new tab could not tell a sent
    // line from a lost one.
    if (what === 'a line') await cloud.until('text')
    // A crashed page gets no chance to run its closing handlers, so whatever the next tab finds
    // was stored before this point.
    await crash(phone)

    const next = await phone.newTab('/')
    await next.connected()
    await expect.poll(() => next.composer.inputValue()).toBe(what === 'a line' ? '' : 'Book a table')
  },
)

test('a page that ends before the app is here leaves its words as a draft, to a reload and to a new tab', async ({
  device,
  cloud,
}) => {
  const phone = await device()
  await phone.open('agent:atlas')
  await phone.composer.fill('Run the tests')
  // The second start navigates away from a page whose app never came, and the close below ends the
  // other one likewise. Each time the words must be added to the stored draft on a new line, not
  // replace it.
  for (const words of ['Twice', 'Then tidy up']) {
    await startWithoutApp(phone)
    await phone.page.click('#vtoggle')
    await phone.say(words)
  }
  await phone.page.close()

  const next = await phone.newTab('/')
  await next.connected()
  await expect.poll(() => next.composer.inputValue()).toBe('Run the tests\nTwice\nThen tidy up')
  await textOf(next, '#brainname').toBe('Atlas · site')
  // A reload must neither lose the draft nor add it a second time.
  await next.reload()
  await next.connected()
  await expect.poll(() => next.composer.inputValue()).toBe('Run the tests\nTwice\nThen tidy up')
  expect([cloud.texts('agent:atlas'), cloud.texts('assistant')]).toEqual([[], []])
})

test.for([
  ['a cut line', 'connectionreset'],
  ['a busy host', { status: 503 }],
  ['a host that was told to keep its 404', { status: 404, headers: { 'cache-control': 'max-age=31536000' } }],
  ['a notice in its place', { contentType: 'text/html', body: '<p>Back soon' }],
  ['a proxy that takes half of it for the whole', { contentType: 'text/javascript', body: 'const half = {' }],
] as const)(
  'a first visit that lost its script to %s starts by itself, with the draft',
  async ([_, loss], { device, expectedErrors }) => {
    // The half script, "const half = {", makes the browser report this syntax error.
    expectedErrors.push(/Unexpected end of input/)
    const phone = await device({ path: null, input: 'voice' })
    const { page } = phone
    let losses = 0
    await page.route(APP_SCRIPT, async (route) => {
      // The counter is read before it goes up: requests one and two see 0 and 1 and are lost, the
      // third sees 2 and gets the real script. One retry is therefore not enough.
      if (losses++ > 1) return route.continue()
      await (typeof loss === 'string' ? route.abort(loss) : route.fulfill(loss))
    })
    await page.goto('/', { waitUntil: 'commit' })
    await page.click('#vtoggle')
    await phone.composer.fill('A draft')
    await phone.connected()
    expect(losses).toBeGreaterThan(1)
    expect(await phone.composer.inputValue()).toBe('A draft')
  },
)

test('a page whose script the next release has replaced takes that one, and meanwhile says that it loads', async ({
  device,
  expectedErrors,
}) => {
  expectedErrors.push(/boot_stall/)
  const phone = await device({ path: null, fakeClock: true, locale: 'ru' })
  const { page } = phone
  let isOut = false
  await page.route(/\/$/, async (route) => {
    if (isOut) return route.continue()
    const response = await route.fetch()
    // Points the page at another script name, as a page from before the release would have. Until
    // isOut is set, loading it again brings the same outdated page.
    const body = (await response.text()).replace(/\/assets\/app-[\w-]+\.js/, '/assets/app-before.js')
    await route.fulfill({ response, body })
  })
  await page.goto('/')
  await page.clock.fastForward(10_000)
  // The Russian text has to be there without the app, whose script has not come.
  await page.getByText('Всё ещё загружается…').waitFor()
  isOut = true
  await untilLater(phone, async () => (await running(phone)) !== undefined)
  await phone.connected()
})

test('an app that runs is never started again, even where nobody was told that its script has come', async ({
  device,
}) => {
  const phone = await device({ path: null, fakeClock: true })
  const { page } = phone
  await page.addInitScript(() => {
    // Load events do not bubble, so it takes a capturing listener on the document to stop them
    // before they reach the script element's own handlers.
    document.addEventListener('load', (event) => event.stopImmediatePropagation(), true)
  })
  await phone.visit('/')
  await phone.connected()
  const asked: string[] = []
  // Listens only once the app is connected, so the first request for "/" is not in the list.
  // Another one within the next minute of page time would mean a restart.
  page.on('request', (request) => asked.push(new URL(request.url()).pathname))
  await page.clock.runFor(60_000)
  expect([await page.getByText('Still loading…').count(), asked]).toEqual([0, expect.not.arrayContaining(['/'])])
})

test("what a browser's extension adds to the page is left alone, lost or not", async ({ device }) => {
  const { page, connected } = await device({ path: null })
  const asked: string[] = []
  await page.route('https://extension.test/*', (route) => {
    const { pathname } = new URL(route.request().url())
    asked.push(pathname)
    // One file is lost and the other arrives. Had the page asked again for the lost one,
    // "/lost.js" would be listed twice.
    return pathname === '/lost.js' ? route.abort() : route.fulfill({ contentType: 'text/css', body: 'p { margin: 0 }' })
  })
  await page.addInitScript(() => {
    addEventListener('DOMContentLoaded', () => {
      const theme = { rel: 'stylesheet', href: 'https://extension.test/theme.css' }
      const script = { type: 'module', src: 'https://extension.test/lost.js' }
      document.head.append(Object.assign(document.createElement('link'), theme))
      document.head.append(Object.assign(document.createElement('script'), script))
    })
  })
  await page.goto('/')
  await connected()
  // An error in the page, or a crash report, would fail this test by itself.
  await expect.poll(() => asked.toSorted()).toEqual(['/lost.js', '/theme.css'])
})

test('before the app is here, a notification still leads to its thread', async ({ device }) => {
  const phone = await device({ path: null, input: 'voice' })
  const { page } = phone
  const held = await startWithoutApp(phone)
  // Imitates a message from the service worker. With the app held back, the page itself has to be
  // listening for it.
  await page.evaluate(() => {
    const tap = new MessageEvent('message', { data: { type: 'ew_open', url: `${location.origin}/?b=agent:atlas` } })
    navigator.serviceWorker.dispatchEvent(tap)
  })
  // The page it leads to has its script held too, so this cannot wait for more than the commit.
  await page.waitForURL('/?b=agent:atlas', { waitUntil: 'commit' })
  held.end()
  await textOf(phone, '#brainname').toBe('Atlas · site')
})

test('what one person wrote before the app is here is not sent for the next', async ({ device, cloud }) => {
  const phone = await device({ path: null, input: 'voice' })
  const { page } = phone
  const held = await startWithoutApp(phone)
  await page.click('#vtoggle')
  await phone.say('For my eyes')
  const next = cloud.account()
  const theirs = { ew_backend: JSON.stringify({ mode: 'cloud', token: cloud.token(next) }), ew_owner: next.uid }
  // Swaps the stored account while the first person's line is still waiting, so the app starts
  // under another owner than the one who wrote it.
  await page.evaluate((stored) => Object.assign(localStorage, stored), theirs)
  held.end()
  await phone.connected()
  expect(await phone.composer.inputValue()).toBe('')
  await phone.say('My own')
  await expect.poll(() => cloud.journal.frames('text').map(({ text }) => text)).toEqual(['My own'])
})

test.for([{ account: null }, { consented: false }])(
  'who will meet a gate has no field: %o',
  async (who, { device }) => {
    const { page } = await device({ path: null, input: 'voice', ...who })
    // The handler never answers, so the script stays pending and what is seen is the page's own
    // work.
    await page.route(APP_SCRIPT, () => {})
    await page.goto('/', { waitUntil: 'commit' })
    await page.locator('#english').waitFor({ state: 'attached' })
    // isVisible answers at once without waiting, so the home screen has to be there before the two
    // checks mean anything.
    await page.locator('#cosmos-home-title').waitFor()
    expect([await page.isVisible('#vtoggle'), await page.isVisible('#ta')]).toEqual([false, false])
  },
)

test("inside a shell, the bridge's runtime has run before the app, however late it comes", async ({ device }) => {
  const { page, context } = await device({ path: null })
  await context.addInitScript(() => {
    Object.assign(window, { androidBridge: {}, Capacitor: { isNativePlatform: () => true } })
  })
  const appCame = page.waitForEvent('requestfinished', (request) => APP_SCRIPT.test(request.url()))
  // Put in front of the runtime, this records whether the app's global already exists at the
  // moment the runtime starts.
  const mark = 'window.appRanFirst = "ewAppVer" in window'
  await page.route('/vendor/capacitor.js', async (route) => {
    // Holds the runtime back until the app's script has been fully received. An app that ran on
    // arrival would then come first and turn the mark to true.
    const [response] = await Promise.all([route.fetch(), appCame])
    await route.fulfill({ response, body: `${mark};${await response.text()}` })
  })
  await page.goto('/')
  await page.waitForFunction('window.ewAppVer')
  expect(await page.evaluate('[appRanFirst, typeof Capacitor.registerPlugin]')).toEqual([false, 'function'])
})
