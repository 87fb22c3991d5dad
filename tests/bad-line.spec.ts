/** The house on a bad line: code and texts that do not come, and trouble that is seen from every screen. */

import type { Page } from 'playwright-core'
import { picture } from './support/files'
import { type Device, expect, hold, test, textOf } from './support/journey'
import { stored } from './support/releases'

/**
 * The built files begin with these names. `loseScripts` and `roomsArrived` both look for the name
 * between a slash and a hyphen.
 */
const ROOMS = ['settings-page', 'gate-room', 'deletion', 'sheet', 'row', 'search']

/** As in a browser that remembers a failed import: a script that failed once fails for good. */
async function loseScripts({ page }: Device, names: string[]) {
  // `failed` takes every address that was refused, `remembered` just those asked for as a script.
  // After `mend`, an address that failed merely as a fetch ahead gets through, while one that
  // failed as a script stays refused.
  const failed = new Set<string>()
  const remembered = new Set<string>()
  let losing = true
  // The pattern has no end mark, so an address with something after `.js` is caught as well.
  // Addresses are remembered whole: a new try gets through after `mend` if its address differs in
  // any way from the one that failed.
  await page.route(new RegExp(`/assets/(${names.join('|')})-.*\\.js`), (route) => {
    const address = route.request().url()
    if (losing) failed.add(address)
    if (losing && route.request().resourceType() === 'script') remembered.add(address)
    return losing || remembered.has(address) ? route.abort() : route.continue()
  })
  return {
    // Wait for this before `mend`. A name whose request comes after `mend` is not noted as failed,
    // and the poll would run out.
    allFailed: () => expect.poll(() => names.every((name) => [...failed].join().includes(`/${name}-`))).toBe(true),
    mend: () => {
      losing = false
    },
  }
}

/**
 * Looks at what the browser has fetched, not at what has run. The status 200 leaves out answers
 * that were errors, and `.js` leaves out a stylesheet of the same name.
 */
function roomsArrived(page: Page) {
  return page.waitForFunction((rooms) => {
    const fetched = performance
      .getEntriesByType('resource')
      .filter((file) => Reflect.get(file, 'responseStatus') === 200)
    return rooms.every((room) => fetched.some(({ name }) => name.includes(`/${room}-`) && name.includes('.js')))
  }, ROOMS)
}

test.for([
  { when: 'with the first connection', lostAtFirst: false },
  { when: 'with the next connection, if they were lost', lostAtFirst: true },
])('the rooms come $when, and then open without a line', async ({ lostAtFirst }, { device, cloud }) => {
  cloud.say('assistant', 'Hello')
  // The page is opened further down by `visit`, so that the route of `loseScripts` is in place
  // before the first request.
  const phone = await device({ path: null })
  const { page } = phone
  const lost = lostAtFirst ? await loseScripts(phone, ROOMS) : undefined
  await phone.visit()
  if (lost) {
    await lost.allFailed()
    // Nobody has asked for these rooms yet, so their loss is not worth a word to the person.
    expect(await phone.toast()).toBe('')
    // Mended before the line drops, because the new connection is what sets off the next try, and
    // that one has to succeed.
    lost.mend()
    cloud.faults.drop()
  }
  await roomsArrived(page)
  // A route switches the cache off, so what was fetched is asked for once more by the import.
  await page.evaluate('Promise.allSettled(Object.values(__rooms).map((room) => room.loading)).then(() => {})')
  // From here on nothing can be fetched, so whatever opens had its code already.
  await phone.setOffline(true)

  // Escape closes what was opened, or it would cover the key that is pressed next.
  async function opens(key: string, what: string, button: 'left' | 'right' = 'left') {
    await page.click(key, { button })
    await page.locator(what).waitFor()
    await page.keyboard.press('Escape')
  }
  await opens('#cosmos-settings', '#acctSwitchAdd')
  await opens('#mycompEntry', '.cdpsheet')
  await opens('#acctDeleteBtn', '.cfmsheet')
  await page.click('#metab-back-chat')
  await phone.open('assistant')
  await opens('#histsearch', '.cdpsheet')
  await opens('#log .bubble', '.msgmenu', 'right')
})

// An iPhone raises its keyboard only for a focus that is taken while the tap is being handled.
test('a room that was fetched ahead opens within the tap', async ({ phone }) => {
  const { page } = phone
  await phone.open('assistant')
  // The build's own record of what was asked for: a file that has arrived may not have run yet.
  const fetchedAhead = "Object.entries(globalThis.__rooms ?? {}).find(([file]) => file.includes('/search-'))"
  await page.waitForFunction(fetchedAhead)
  // The entry appears when the file is asked for. Its `loading` is waited for so that the tap
  // finds code that has run.
  await page.evaluate(`${fetchedAhead}[1].loading.then(() => {})`)

  // The focused element is noted while the click is being handled. A focus taken after a wait for
  // code would come too late, and the attribute would not say `input`.
  await page.locator('#histsearch').evaluate((key) => {
    key.addEventListener('click', () => key.setAttribute('data-focused', `${document.activeElement?.localName}`))
  })
  await page.tap('#histsearch')
  expect(await page.getAttribute('#histsearch', 'data-focused')).toBe('input')
})

test('a room that does not come says so, and the next tap tries again', async ({ device }) => {
  const phone = await device({ path: null })
  const lost = await loseScripts(phone, ['search'])
  await phone.visit()
  await phone.open('assistant')
  await phone.page.click('#histsearch')
  await expect.poll(phone.toast).toBe("Couldn't reach the server")

  // The address that failed as a script stays refused even now, so the second tap succeeds by
  // asking for the file under another one.
  lost.mend()
  await phone.page.click('#histsearch')
  await phone.page.locator('.cdpsheet').waitFor()
})

test.for([false, true])(
  'notices in the place of scripts do not stay, however long they may be kept (worker: %s)',
  async (worker, { cloud, device }) => {
    // Scripts whose name starts with `app-` are spared, so the page itself starts and the notice
    // hits what it loads afterwards.
    const end = cloud.faults.http(/^\/assets\/(?!app-)/, { html: 'We will be back soon.' })
    const phone = await device({ worker })
    const { page } = phone
    // The notice must have been received and given up before it is ended. Otherwise the real file
    // might come at the first try, and nothing would be tested.
    await page.waitForFunction('Object.entries(__rooms).some(([name, room]) => /row-/.test(name) && !room.loading)')
    end()
    // The first round runs in the page that was given the notices, the second in a freshly loaded
    // one, where a notice kept by a cache would show itself.
    for (const _ of ['in this page', 'in the next']) {
      cloud.faults.drop()
      await page.click('#cosmos-settings')
      await page.locator('#metab-acct').waitFor()
      await page.click('#metab-back-chat')
      await phone.reload()
      await phone.connected()
    }
    if (worker) await expect.poll(() => stored(phone, 'echowell-v1')).toContain('/')
  },
)

test("a late block's frames outlast a load that fails, and keep their place among the others", async ({
  cloud,
  device,
}) => {
  cloud.freeze()
  // The request hangs until `failTheLoad` is called and is then answered with 503. So the test
  // decides that the frames come first and the failure after them.
  const failTheLoad = cloud.faults.http(/\/assets\/playback-/, { hang: true, status: 503 })
  // A reply whose sound is missing would add its words once more.
  cloud.faults.http('/voice/2.wav', { hang: true })
  const phone = await device({ path: null, fakeClock: true })
  const { page } = phone
  // Listened for before the visit, as the socket may open while the page is still loading.
  const opening = page.waitForEvent('websocket')
  await phone.visit()
  const socket = await opening
  await phone.open('assistant')
  await page.locator('#cosmos-msg').waitFor({ state: 'attached' })
  // With the page's clock standing still, a new try that waits for a timer cannot slip in before
  // the first check. The ten seconds keep the target ahead of the page's own time.
  await page.clock.pauseAt(Date.now() + 10_000)

  // Frames of one socket arrive in order, so once the last is here the other two are as well.
  const arrived = socket.waitForEvent('framereceived', ({ payload }) => payload.includes('Third.'))
  cloud.faults.send({ type: 'cctext', brain: 'assistant', text: 'First.' })
  cloud.faults.send({ type: 'voice', brain: 'assistant', text: 'Second.', url: '/voice/2.wav' })
  cloud.faults.send({ type: 'cctext', brain: 'assistant', text: 'Third.' })
  await arrived
  failTheLoad()
  // Every block has come, or failed a first time.
  await phone.connected()
  // 'Second.' waits for the block that failed. 'Third.' does not need it, yet must not overtake.
  await expect.poll(phone.bubbles).toEqual(['First.'])

  // This second lets the new try come due, and the frames that were kept are drawn in the order
  // they were sent.
  await page.clock.runFor(1000)
  await expect.poll(phone.bubbles).toEqual(['First.', 'Second.', 'Third.'])
})

test('a key that is tapped before its code is here says that it loads, and then does what it should', async ({
  device,
}) => {
  const phone = await device({ path: null })
  const { page } = phone
  // A gate: the route lets the request go on when `code.end()` is called, so the tap surely comes
  // before the code.
  const code = hold()
  await page.route(/\/assets\/voice-settings-/, (route) => code.over.then(() => route.continue()))
  await phone.visit()
  await phone.open('assistant')
  await page.click('#speaktoggle')
  await textOf(phone, '#toast').toBe('Loading…')
  code.end()
  // There is no second tap, so the first one was kept and carried out.
  await page.locator('#speaktoggle[aria-pressed="false"]').waitFor()
})

test('a picture that is held before its menu is here gets the menu, and does not open too', async ({
  cloud,
  device,
}) => {
  cloud.show('assistant', picture('late'))
  const phone = await device({ path: null })
  const { page } = phone
  const code = hold()
  await page.route(/\/assets\/viewers-/, (route) => code.over.then(() => route.continue()))
  await phone.visit()
  await phone.open('assistant')
  await page.hover('#log img.media')
  await page.mouse.down()
  // The toast shows that the hold was recognised. Releasing the button earlier would make it an
  // ordinary click.
  await textOf(phone, '#toast').toBe('Loading…')
  await page.mouse.up()
  code.end()
  await page.locator('.msgmenu').waitFor()
  // Counted after the menu has appeared, because a count does not wait and would be 0 too early.
  expect(await page.locator('#viewer').count()).toBe(0)
})

test('settings that do not come say so, and come by themselves once they can', async ({ device }) => {
  const phone = await device({ path: null })
  const lost = await loseScripts(phone, ['settings-page'])
  await phone.visit()
  await phone.page.click('#cosmos-settings')
  await phone.page.locator('.setpg-failed').waitFor()

  // Nothing is pressed after this; the page has to try again of its own accord.
  lost.mend()
  await phone.page.locator('#setpg').waitFor()
  expect(await phone.page.locator('.setpg-failed').count()).toBe(0)
})

test('settings that neither come nor fail say so, and do not wait for the list of accounts', async ({ device }) => {
  const phone = await device({ path: null, fakeClock: true })
  const { page } = phone
  const code = hold()
  await page.route(/\/assets\/settings-page-/, (route) => code.over.then(() => route.continue()))
  // A route that does nothing leaves its request pending to the end of the test, so the settings
  // must open without this file.
  await page.route(/\/assets\/gate-room-/, () => {})
  await phone.visit()
  await phone.row('agent:atlas').waitFor()
  await page.click('#cosmos-settings')
  await textOf(phone, '#toast').toBe('Loading…')
  // The file is still on its way, with neither an answer nor an error. Time alone has to turn the
  // waiting into a failure that is told.
  await page.clock.fastForward(15_000)
  await page.locator('.setpg-failed').waitFor()

  code.end()
  // The clock moves on at each look, since the timer of the next try may be set only after the
  // previous jump. One jump could come before it.
  await expect
    .poll(async () => {
      await page.clock.fastForward(15_000)
      return page.isVisible('#setpg')
    })
    .toBe(true)
  expect(await page.locator('.setpg-failed').count()).toBe(0)
})

test('settings whose file a release took away offer the reload', async ({ device }) => {
  const phone = await device({ path: null })
  // Without `mend` the file stays lost, and the reload is the way out that is left.
  await loseScripts(phone, ['settings-page'])
  await phone.visit()
  await phone.page.click('#cosmos-settings')
  // The load is awaited from before the click, or a quick reload could be missed.
  await Promise.all([phone.page.waitForEvent('load'), phone.page.click('.setpg-failed button')])
})

test('texts that were lost at the start come by themselves once they can', async ({ device }) => {
  const phone = await device({ locale: 'es', path: null })
  const lost = await loseScripts(phone, ['es'])
  await phone.visit()
  await phone.row('agent:atlas').waitFor()
  // Until its own language arrives the page falls back to English. The title can be read although
  // the settings are not open.
  expect(await phone.page.textContent('#setpg-title')).toBe('Settings')

  lost.mend()
  await expect.poll(() => phone.page.textContent('#setpg-title')).toBe('Ajustes')
})

test.for([
  { place: 'home', line: '#chatlist' },
  { place: 'settings', line: '#setpg-head' },
])('an error and a lost line are seen from the $place screen', async ({ place, line }, { phone, cloud }) => {
  const { page } = phone
  if (place === 'settings') await page.click('#cosmos-settings')
  const firstRow = page.locator(place === 'settings' ? '#metab-acct' : '.chatrow').first()
  // Measured before any trouble, to show below that neither the error nor the notice of the lost
  // line pushes the content down.
  const before = await firstRow.boundingBox()

  cloud.faults.send({ type: 'error', where: 'test', msg: 'out of tea' })
  await page.locator('#status-error', { hasText: 'out of tea' }).waitFor()

  // Refusing starts before the drop. The other way round the page could be connected again before
  // 'Connecting' is seen.
  const comeBack = cloud.faults.refuse()
  cloud.faults.drop()
  const saysSo = page.locator(line).getByText('Connecting')
  await saysSo.waitFor()
  expect((await firstRow.boundingBox())?.y).toBe(before?.y)
  comeBack()
  await saysSo.waitFor({ state: 'hidden' })
})

test('what a dead line took is told: feedback keeps its words, a permission was not changed', async ({
  cloud,
  phone,
}) => {
  const { page } = phone
  const field = page.locator('#feedback textarea')
  const submit = page.getByRole('button', { name: 'Submit' })
  const isBack = () => cloud.until('ready').then(phone.connected)
  await isBack()
  await page.click('#cosmos-settings')
  await page.click('#metab-feedback')
  await field.fill('More stars')
  // The line looks open but is dead, so the form sends and waits. `cut` is called once the fields
  // are disabled, when the words are surely under way.
  const cut = cloud.faults.halfOpen()
  await submit.click()
  await page.locator('#feedback :disabled').waitFor()
  cut()
  await expect.poll(phone.toast).toBe("Your feedback didn't send.")
  await isBack()
  expect(await field.inputValue()).toBe('More stars')
  // A disabled button loses the focus, so it has to be given back for whoever works with the
  // keyboard.
  expect(await submit.evaluate((key) => key === document.activeElement)).toBe(true)

  // Whoever has closed the sheet meanwhile finds the words in the next one.
  const cutAgain = cloud.faults.halfOpen()
  await submit.click()
  // The sheet is closed before the loss is known, so the words must be kept outside of it.
  await page.keyboard.press('Escape')
  cutAgain()
  await expect.poll(phone.toast).toBe("Your feedback didn't send.")
  await isBack()
  await page.click('#metab-feedback')
  expect(await field.inputValue()).toBe('More stars')
  // This time the line holds, and the cloud has to receive the very words that were typed once at
  // the beginning.
  await submit.click()
  expect(await cloud.until('user_feedback')).toMatchObject({ text: 'More stars' })
  await expect.poll(phone.toast).toContain('thanks for your feedback')

  await page.click('#metab-back-chat')
  await phone.open('agent:iris')
  await page.click('#chat-head-settings')
  await page.click('#permbtn')
  const cutOnceMore = cloud.faults.halfOpen()
  await page.getByRole('button', { name: 'Read-only' }).click()
  // The change must be waiting for its answer before the line is cut, or there would be nothing to
  // lose.
  await expect.poll(phone.toast).toContain('waiting for')
  cutOnceMore()
  // The locator looks anew at each use, so it also serves for the last loss below.
  const lost = page.locator('#status-error.show', { hasText: 'this didn’t send' })
  await lost.waitFor()
  await isBack()
  // The notice goes once the line is back. Were it to stay, the last check could be met by this
  // old one.
  await lost.waitFor({ state: 'detached' })

  const cutForGood = cloud.faults.halfOpen()
  await page.click('#mode')
  await page.locator('#modemenu .mdlrow').last().click()
  await expect.poll(phone.toast).toMatch(/^Thinking depth/)
  cutForGood()
  await lost.waitFor()
})

test('a release whose script throws shows the error and reports it', async ({ device, cloud, expectedErrors }) => {
  // Announced before the page opens, since the release throws as soon as its script runs.
  expectedErrors.push(/A broken release/)
  cloud.faults.release('', { broken: true })
  const { page, visit } = await device({ path: null })
  await visit()
  await page.locator('#errbar', { hasText: 'A broken release' }).waitFor()
  // The list has to match in length too, so the error is reported exactly once.
  await expect.poll(() => cloud.journal.of('crash')).toMatchObject([{ report: { version: 'unknown' } }])
})
