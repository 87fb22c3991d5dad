/** The three places and the ways between them: keys, the back swipe, notification links; and a start without blemish. */

import type { Page } from 'playwright-core'
import { type Device, expect, test } from './support/journey'

/**
 * The keys are the words that places() returns and the tests compare with, and their order here is
 * the order in that text: under a swipe it reads "list chat", never "chat list".
 */
const PLACES = { list: '#chatlist', chat: '#logwrap', me: '#tabpane-me' }
/**
 * The Arabic test finds its edge from this, 390 - 6 = 384, and the width of the document is held
 * against it during a swipe.
 */
const PHONE_WIDTH = 390

/** The places that can be seen: one at rest, two under a swipe. */
async function places(page: Page): Promise<string> {
  // Promise.all keeps the order of the entries, whichever check is done first. A hidden place
  // gives false and is filtered out, so with nothing in sight the result is an empty string.
  const seen = await Promise.all(Object.entries(PLACES).map(async ([name, el]) => (await page.isVisible(el)) && name))
  return seen.filter(Boolean).join(' ')
}

/** A real finger: the browser decides, as on a phone, whether a touch scrolls or stays with the page. */
async function touch({ context, page }: Device, x: number, y: number) {
  // Raw touch input goes through the DevTools protocol, which ties this helper to Chromium.
  const protocol = await context.newCDPSession(page)
  // The position and the clock are shared by move() and lift(). Each move starts where the last
  // one ended: 200 and then -50 leave the finger 150 from its start.
  let at = { x, y }
  // The events carry their own times, so a slow machine never turns a fling into a rest.
  let seconds = Date.now() / 1000
  await protocol.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints: [at], timestamp: seconds })

  return {
    // Sends five equal steps. A move of 200 in 400 ms becomes five points 40 px and 80 ms apart,
    // but nothing waits: the time exists in the timestamps alone.
    async move(dx: number, dy = 0, ms = 400) {
      const steps = 5
      for (let step = 0; step < steps; step++) {
        at = { x: at.x + dx / steps, y: at.y + dy / steps }
        seconds += ms / steps / 1000
        await protocol.send('Input.dispatchTouchEvent', { type: 'touchMove', touchPoints: [at], timestamp: seconds })
      }
    },
    // The pause before the finger leaves counts towards its speed: a long one makes a rest of it,
    // a few milliseconds keep it a fling.
    async lift(afterMs = 200) {
      await protocol.send('Input.dispatchTouchEvent', {
        type: 'touchEnd',
        touchPoints: [],
        timestamp: seconds + afterMs / 1000,
      })
      // Waits until the swipe has settled, so that a caller can read the places straight away.
      // Where no swipe began, the selector matches at once.
      await page.locator('body:not([data-swipe])').waitFor()
    },
  }
}

/** Runs in the page. */
function warnOfShifts(): void {
  // With `buffered`, shifts from before the observer was set up are reported too. The warnings
  // reach the test through its console listener and count there as blemishes.
  new PerformanceObserver((shifts) => {
    for (const shift of shifts.getEntries()) {
      for (const { node, previousRect, currentRect } of Reflect.get(shift, 'sources'))
        console.warn('Shifted:', node?.id || node?.className, JSON.stringify([previousRect, currentRect]))
    }
  }).observe({ type: 'layout-shift', buffered: true })
}

/**
 * An element without a box gives NaN, which equals no expected number, so a poll goes on and a
 * plain check fails. Rounding takes away fractions of a pixel.
 */
const offset = async (page: Page, el: string) => Math.round((await page.locator(el).boundingBox())?.x ?? Number.NaN)

test.for([
  { size: 'phone', toMe: '#cosmos-settings' },
  { size: 'desktop', toMe: '.tabnav-btn[data-tab="me"]' },
] as const)('on a $size every back key leads home, and no history piles up', async ({ size, toMe }, { device }) => {
  const { page, open } = await device({ size })
  // The length counts entries ahead as well as behind, so a push followed by a step back would
  // still leave it one higher. Equal numbers at the end mean that the app moved between its places
  // without adding an entry.
  const entries = await page.evaluate(() => history.length)
  expect(await places(page)).toBe('list')
  expect(await page.isVisible('#tabnav')).toBe(size === 'desktop')

  await open('agent:atlas')
  expect([await places(page), await page.isVisible('#tabnav')]).toEqual(['chat', false])
  await page.click('#backtolist')
  expect([await places(page), await page.textContent('#cosmos-home-title')]).toEqual(['list', 'UVRA'])

  await page.click(toMe)
  expect([await places(page), await page.isVisible('#ta')]).toEqual(['me', false])
  await page.click('#metab-back-chat')
  expect(await places(page)).toBe('list')
  expect(await page.evaluate(() => history.length)).toBe(entries)
})

// `forward` is the direction of the back swipe, and every distance is multiplied by it. In Arabic
// the finger starts at 384 and moves to 184, the mirror image of 6 to 206.
test.for([
  { locale: 'en-US', edge: 6, forward: 1 },
  { locale: 'ar', edge: PHONE_WIDTH - 6, forward: -1 },
])(
  'in $locale the chat and the settings follow a finger from the edge',
  async ({ locale, edge, forward }, { device, cloud }) => {
    for (let line = 1; line <= 30; line++) cloud.say('assistant', `Line ${line}`)
    const phone = await device({ locale })
    const { page } = phone
    // Returns the places after the click, so that a poll can repeat the click itself until the
    // settings are open.
    const tapSettings = () => page.click('#cosmos-settings').then(() => places(page))

    // Each round ends at the list, which is where the next one has to start.
    for (const [place, enter] of [
      ['chat', () => phone.open('assistant')],
      // The first click right after a swipe is taken for part of it.
      ['me', () => expect.poll(tapSettings).toBe('me')],
    ] as const) {
      await enter()
      const finger = await touch(phone, edge, 400)
      await finger.move(forward * 200)
      await expect.poll(() => offset(page, PLACES[place])).toBe(forward * 200)
      // Both places show while the finger is down. With 200 of 390 px done, 190 are left, and
      // three tenths of that put the list 57 px beyond the edge.
      expect(await places(page)).toBe(`list ${place}`)
      // The list waits behind, three tenths of what is left of the way.
      expect(await offset(page, PLACES.list)).toBe(forward * -57)
      // The place that is pushed aside must not widen the document, or the page could be scrolled
      // sideways.
      expect(await page.evaluate(() => document.documentElement.scrollWidth)).toBe(PHONE_WIDTH)
      await finger.move(forward * -50)
      await expect.poll(() => offset(page, PLACES[place])).toBe(forward * 150)
      // Let go at 150 px after a rest, the swipe still completes, although its last movement went
      // backwards. The slow pull of 80 px in the next test does not.
      await finger.lift()
      expect([await places(page), await offset(page, PLACES.list)]).toEqual(['list', 0])
    }
  },
)

// The first two cases cover the same 80 px and differ in speed: 0.2 px per ms against about 1.3.
// The third goes far enough to leave, but starts 60 px in, away from the edge.
test.for([
  { pull: 'a short slow pull', from: 6, dx: 80, ms: 400, rest: 200, ends: 'chat' },
  { pull: 'a short fling', from: 6, dx: 80, ms: 60, rest: 5, ends: 'list' },
  { pull: 'a pull from inside the page', from: 60, dx: 250, ms: 400, rest: 200, ends: 'chat' },
])('$pull ends on the $ends', async ({ from, dx, ms, rest, ends }, { phone }) => {
  await phone.open('assistant')
  const finger = await touch(phone, from, 400)
  await finger.move(dx, 0, ms)
  await finger.lift(rest)
  expect(await places(phone.page)).toBe(ends)
  // Being visible is not enough: a swipe that is given up has to bring the chat all the way back.
  if (ends === 'chat') expect(await offset(phone.page, PLACES.chat)).toBe(0)
})

test("a swipe at the composer's height is ours too, and one over the search is nobody's", async ({ phone }) => {
  const { page } = phone
  await phone.open('assistant')
  await page.click('#histsearch')
  // Without this wait the first pull could land on the bare chat and count as a way back.
  await page.getByRole('searchbox').waitFor()
  const overSearch = await touch(phone, 6, 700)
  await overSearch.move(300)
  await overSearch.lift()
  await page.keyboard.press('Escape')

  const atComposer = await touch(phone, 6, 800)
  await atComposer.move(300)
  await atComposer.lift()
  expect(await places(page)).toBe('list')
})

test('a menu that a press at the edge has opened stays with the chat', async ({ phone, cloud }) => {
  cloud.say('assistant', 'Press here')
  await phone.open('assistant')
  // The press aims at the middle of the bubble, wherever the layout has put it.
  const { y, height } = (await phone.bubble('Press here').boundingBox()) ?? { y: 0, height: 0 }
  const finger = await touch(phone, 18, y + height / 2)
  // The finger is down and still until the menu is there. Moved earlier, it would make a plain
  // swipe and no press.
  await phone.page.locator('.msgmenu').waitFor()
  await finger.move(250)
  await finger.lift()
  expect([await places(phone.page), await phone.page.locator('.msgmenu').count()]).toEqual(['list', 0])
})

test('a finger that goes down the edge scrolls the conversation', async ({ phone, cloud }) => {
  for (let line = 1; line <= 30; line++) cloud.say('assistant', `Line ${line}`)
  await phone.open('assistant')
  await phone.bubble('Line 30').waitFor()
  // The distance still to scroll, 0 at the newest line.
  const fromEnd = () =>
    phone.page.locator('#log').evaluate((log) => log.scrollHeight - log.clientHeight - log.scrollTop)
  // The log has to rest at its end first, or the distance measured after the drag would prove
  // nothing. The margin allows for fractions of a pixel.
  await expect.poll(fromEnd).toBeLessThan(2)

  const finger = await touch(phone, 6, 300)
  // It starts at the edge and drifts 20 px across, but goes 250 down, so the browser must take it
  // for a scroll and the chat must stay.
  await finger.move(20, 250)
  await finger.lift()
  await expect.poll(fromEnd).toBeGreaterThan(150)
  expect(await places(phone.page)).toBe('chat')
})

test('a notification link opens its thread, with every message once', async ({ phone, cloud }) => {
  cloud.say('assistant', 'Not this one')
  cloud.say('agent:nova', 'The tests pass')
  // The same is asked again after a reload, when a message could be shown twice. Comparing the
  // whole array catches a double as well as the line from the other thread.
  for (const visit of [() => phone.visit('/?b=agent%3Anova'), phone.reload]) {
    await visit()
    await phone.connected()
    await expect.poll(phone.bubbles).toEqual(['The tests pass'])
    expect(await places(phone.page)).toBe('chat')
    await expect.poll(() => phone.page.textContent('#brainname')).toContain('Nova')
  }
})

test('a link to an agent that does not exist ends at the list, and one to a new agent in its chat', async ({
  device,
  cloud,
}) => {
  const phone = await device({ path: '/?b=agent:nobody' })
  const title = () => phone.page.textContent('#brainname')
  await expect.poll(async () => [await places(phone.page), await title()]).toEqual(['list', 'Cloud Assistant'])

  // The next link has to start inside a chat, since at the list its outcome would already be true.
  await phone.open('agent:nova')
  const follow = (thread: string) =>
    phone.page.evaluate((thread) => {
      const data = { type: 'ew_open', url: `/?b=${thread}` }
      // Stands in for the message that the service worker sends, so no real notification is
      // needed.
      navigator.serviceWorker.dispatchEvent(new MessageEvent('message', { data }))
    }, thread)
  await follow('agent:nobody')
  await expect.poll(() => places(phone.page)).toBe('list')

  // Its notice was quicker than the roster.
  const goOn = cloud.faults.hold('dashboard')
  // The new agent is a copy of the first one on the first computer, with an id and name of its
  // own.
  cloud.change(({ computers: [computer] }) => {
    const [agent] = computer?.agents ?? []
    if (agent) computer?.agents.push({ ...agent, agentId: 'fresh', name: 'Fresh' })
  })
  await follow('agent:fresh')
  // Let go after the link was followed: the other way round, the page could know the agent
  // already.
  goOn()
  await expect.poll(title).toContain('Fresh')
  expect(await places(phone.page)).toBe('chat')
})

test('a link that names no real thread opens the chat that was active', async ({ device, cloud }) => {
  cloud.say('assistant', 'Hello')
  // The value decodes to "<script>", which has not even the form of a thread id. Unlike
  // agent:nobody, it leads to a chat and not to the list.
  const phone = await device({ path: '/?b=%3Cscript%3E' })
  await expect.poll(phone.bubbles).toEqual(['Hello'])
  expect(await places(phone.page)).toBe('chat')
})

test('a welcome chip asks its question once, after consent, past what is being written', async ({ device, cloud }) => {
  const phone = await device({ consented: false })
  await phone.open('assistant')
  await phone.composer.fill('half a thou')
  await phone.page.getByRole('button', { name: 'Tell a joke' }).click()
  await phone.page.locator('#consent_agree').waitFor()
  expect(cloud.texts('assistant')).toEqual([])

  await phone.page.click('#consent_agree')
  // The second text may be anything, but there must be exactly two, so a question sent twice
  // fails.
  await expect.poll(() => cloud.texts('assistant')).toEqual(['Tell me a one-liner joke', expect.any(String)])
  expect([await phone.page.isVisible('#welcome'), await phone.composer.inputValue()]).toEqual([false, 'half a thou'])
})

test.for([
  { who: 'a returning phone', options: {} },
  { who: 'a returning desktop in Arabic', options: { size: 'desktop', locale: 'ar' } },
  { who: 'a stranger', options: { account: null } },
] as const)(
  'the start of $who warns of nothing, loses no request and shifts nothing',
  async ({ options }, { device }) => {
    const { context, newTab } = await device({ ...options, path: null })
    const blemishes: string[] = []
    context.on('console', (line) => /warning|error/.test(line.type()) && blemishes.push(line.text()))
    context.on('requestfailed', (request) => blemishes.push(`failed: ${request.url()}`))
    context.on('response', (response) => response.status() >= 400 && blemishes.push(`refused: ${response.url()}`))
    // Listeners and script are on the context before a tab exists, so they see the first load from
    // its beginning.
    await context.addInitScript(warnOfShifts)

    // Each in a tab of its own: leaving a page would cut off what it fetches in the background.
    for (const _visit of ['first', 'second']) {
      const lastRoom = 'account' in options ? 'gate-room' : 'settings-page'
      // Listening starts before the tab opens, or the request could be over too soon and the wait
      // would hang.
      const fetched = context.waitForEvent('requestfinished', (request) => request.url().includes(lastRoom))
      const { page, connected } = await newTab()
      await fetched
      await ('account' in options ? page.locator('#authEmail').waitFor() : connected())
      await page.waitForLoadState('networkidle')
      expect(await page.textContent('#ver')).toMatch(/✓$/)
    }
    expect(blemishes).toEqual([])
  },
)

test('the focus follows the keyboard into a chat and back to its row; a tap leaves the field alone', async ({
  phone,
}) => {
  const { page } = phone
  // A row is known by its data-k, other elements by their id.
  const focused = () =>
    page.evaluate(() => document.activeElement?.getAttribute('data-k') ?? document.activeElement?.id)
  const press = (key: string) => page.locator(key).press('Enter').then(focused)
  await page.keyboard.press('Tab')
  expect(await press('[data-k="agent:atlas"]')).toBe('ta')
  expect(await press('#backtolist')).toBe('agent:atlas')
  expect(await press('#cosmos-settings')).toBe('metab-back-chat')
  expect(await press('#metab-back-chat')).toBe('cosmos-settings')

  // The row has the focus before the tap, so an opening by touch must be told from one by key even
  // then.
  await phone.row('agent:atlas').focus()
  await phone.row('agent:atlas').tap()
  await page.locator('#backtolist').waitFor()
  expect(await focused()).not.toBe('ta')
})
